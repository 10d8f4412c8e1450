/*
 * Starts saved tasks and finds their runs among all command runs. Nothing is recorded here: a run
 * is matched to its task by the source string and to its folder by the root. runTask waits for the
 * end, then looks the run up again to learn whether it was stopped before it shows a notice.
 */
import { runSavedTask, type SavedTask, taskSource } from "../../agents/savedTasks.ts";
import { showToast } from "../../app/notices/notices.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { type CommandRun, getCommandRuns } from "../../services/userCommands.ts";
import { getWorkspaceRoot } from "../../services/workspace/root.ts";

/**
 * Runs are compared by a real folder path, so "" is first replaced by the root of the open
 * workspace.
 */
const runsIn = (root: string): CommandRun[] =>
  getCommandRuns().filter((run) => run.root === (root || getWorkspaceRoot()));

/** The task's latest run in the folder. */
export const runOfTask = (task: SavedTask, root: string): CommandRun | undefined =>
  runsIn(root).findLast(({ source }) => source === taskSource(task));
/**
 * With an empty id, taskSource gives the beginning that the sources of tasks share. This holds
 * only as long as the id comes last in that string.
 */
export const isAnyTaskRunning = (root: string): boolean =>
  runsIn(root).some(({ source, done }) => !done && source.startsWith(taskSource({ id: "" })));

/**
 * Trimming comes first, or output that ends in a line break would give "": "built\nready\n" gives
 * "ready".
 */
const lastLine = (text: string) => text.trim().split("\n").at(-1) ?? "";

/** Tells the end, since nobody may be looking. */
export async function runTask(task: SavedTask, root: string, onShow: () => void): Promise<void> {
  const action = { label: "Show output", run: onShow };
  try {
    const { code, stdout, stderr } = await runSavedTask(task, root);
    // Must come before the exit code is looked at, or a run that was stopped would be announced as
    // done or failed.
    if (runOfTask(task, root)?.stopped) return;
    if (code === 0) showToast({ text: `“${task.name}” is done. ${lastLine(stdout)}`, action });
    else {
      // An empty last line of stderr is falsy, so a command that prints its errors to stdout is
      // still quoted.
      const said = lastLine(stderr) || lastLine(stdout);
      showToast({ kind: "error", text: `“${task.name}” ended with exit code ${code}. ${said}`, action });
    }
  } catch (error) {
    showToast({ kind: "error", text: `“${task.name}” could not be run: ${messageOf(error)}` });
  }
}
