import { countDiffLines, type LineCounts } from "../../app/diff/diffText.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import type { AgentSession, RestingSession } from "../types.ts";
import { incrementalFold } from "./incremental.ts";

type FileLines = [path: string, lines: LineCounts];

const countLines = incrementalFold(
  () => ({ live: new Map<string, LineCounts>(), undone: [] as FileLines[] }),
  ({ live, undone }, event) => {
    if ((event.type !== "diff" && event.type !== "changes_undone") || !event.path) return;
    const { path } = event;
    const known = live.get(path);
    const put = ({ add, del }: LineCounts) =>
      live.set(path, { add: (known?.add ?? 0) + add, del: (known?.del ?? 0) + del });
    if (event.type === "diff") put(countDiffLines(event.unified ?? ""));
    else if (event.isTakenBack) {
      const last = undone.findLastIndex(([file]) => file === path);
      if (last >= 0) for (const [, lines] of undone.splice(last, 1)) put(lines);
    } else if (known) {
      undone.push([path, known]);
      live.set(path, { add: 0, del: 0 });
    }
  },
);

/** What tells the changes of any session. */
export type WithChanges = Pick<AgentSession, "events"> | Pick<RestingSession, "events" | "changes">;

/** The files that a session's diffs have changed, each with how many lines; those that the user has undone don't count. */
export const changedFilesOf = (session: WithChanges): FileLines[] =>
  session.events ? [...countLines(session.events).live] : session.changes;

/** What was undone of them, a file once for each time. */
export const undoneLinesOf = (events: readonly SessionEvent[]): readonly FileLines[] =>
  countLines(events).undone;
