import { useMemo } from "react";
import { unclearFiles } from "../../agents/undo/agentEdits.ts";
import { findOthersFiles } from "../../agents/undo/ownWork.ts";
import { useAnswer } from "../../app/useAnswer.ts";
import type { ChangesOfFile } from "../../lib/fileChanges.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import type { NextCommit } from "./useNextCommit.ts";

interface Edits {
  events: readonly SessionEvent[];
  edited: readonly ChangesOfFile[];
}

/** Those of the changed files that the agent has changed; null where that isn't known. */
function namesOf({ events, edited }: Edits, changed: readonly string[]): string[] | null {
  const names = new Set(changed);
  const own = edited.filter(({ path }) => names.has(path));
  const isKnown = own.every(({ changes }) => changes.every((change) => "after" in change));
  return (edited.length > 0 || unclearFiles(events).length > 0) && isKnown
    ? own.map(({ path }) => path)
    : null;
}

/** As `namesOf`, without those in which others alone have written since the agent's work was committed. */
export function useOwnFiles(folder: string | null | undefined, edits: Edits, next: NextCommit | null) {
  const { events, edited } = edits;
  const names = useMemo(() => namesOf({ events, edited }, next?.files ?? []), [events, edited, next]);
  // Before the first commit there are none.
  const isBegun = names !== null && names.length < edited.length;
  const others = useAnswer(
    [folder],
    [next, isBegun],
    async (): Promise<string[]> => (folder && isBegun ? findOthersFiles(events, folder, names) : []),
  );
  return names?.filter((path) => !others?.includes(path)) ?? null;
}
