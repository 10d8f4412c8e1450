/*
 * Runs a shell command for real while a `ChangeRecorder` watches the folder, and turns the diffs
 * it reports into session events.
 */
import { execFileSync } from "node:child_process";
import path from "node:path";
import { ChangeRecorder } from "../../../../tarnwick-orchestrator/changes/changeRecorder.ts";
import { KeptFiles } from "../../../../tarnwick-orchestrator/changes/keptFiles.ts";
import type { SessionEvent } from "../../../lib/sessionEvents.ts";

/** Runs an agent's command beside the test workspace's service, and answers what a session is told of it. */
export async function eventsOfCommand(
  workspace: { folder: string },
  root: string,
  command: string,
): Promise<SessionEvent[]> {
  const home = path.join(workspace.folder, "home");
  const events: SessionEvent[] = [];
  const recorder = new ChangeRecorder(new KeptFiles(`${home}/kept-files`), `${home}/indexes`);
  // Only diffs become events; ended conflicts and unclear changes are dropped here.
  const listener = {
    nameOf: (place: string) => path.relative(root, place),
    onDiff: (diff: object) => void events.push({ type: "diff", ...diff } as SessionEvent),
    onConflictEnded() {},
    onUnclear() {},
  };
  await recorder.during(root, {}, listener, async () => {
    // A non-zero exit throws. Between commands joined by `;` only the last one's status counts, so
    // an earlier `git merge` may stop at conflicts.
    execFileSync("sh", ["-c", command], { cwd: root });
  });
  return events;
}
