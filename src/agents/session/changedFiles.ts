import { countDiffLines, type LineCounts } from "../../app/diff/diffText.ts";
import type { AgentSession, RestingSession } from "../types.ts";
import { incrementalFold } from "./incremental.ts";

const countsByPath = incrementalFold(
  () => new Map<string, LineCounts>(),
  (files, event) => {
    if (event.type !== "diff" || !event.path) return;
    const { add, del } = countDiffLines(event.unified ?? "");
    const before = files.get(event.path);
    files.set(event.path, { add: (before?.add ?? 0) + add, del: (before?.del ?? 0) + del });
  },
);

/** What tells the changes of any session. */
export type WithChanges = Pick<AgentSession, "events"> | Pick<RestingSession, "events" | "changes">;

/** The files that a session's diffs have changed, each with how many lines. */
export const changedFilesOf = (session: WithChanges): [path: string, lines: LineCounts][] =>
  session.events ? [...countsByPath(session.events)] : session.changes;
