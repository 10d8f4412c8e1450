import { runSavedTask, type SavedTask } from "../../agents/savedTasks.ts";
import { showToast } from "../../app/notices/notices.ts";
import { createListeners } from "../../lib/listeners.ts";

/** Commands go on while other sessions are shown: the menu that comes back must know of them. */
const running = new Set<string>();
const listeners = createListeners();
export const onRunningTasksChanged = (listener: () => void): (() => void) => listeners.add(listener);

const keyOf = (task: SavedTask, root: string) => `${root}\n${task.id}`;
export const isTaskRunning = (task: SavedTask, root: string): boolean => running.has(keyOf(task, root));
export const countRunningTasks = (): number => running.size;
export const isAnyTaskRunning = (root: string): boolean =>
  [...running].some((key) => key.startsWith(`${root}\n`));

const lastLine = (text: string) => text.trim().split("\n").at(-1) ?? "";

/** Answers whether the command ran, however it ended. */
export async function runTask(task: SavedTask, root: string): Promise<boolean> {
  const key = keyOf(task, root);
  if (running.has(key)) return false;
  running.add(key);
  listeners.notify();
  try {
    const { code, stdout, stderr } = await runSavedTask(task, root || undefined);
    if (code === 0) showToast(`“${task.name}” is done. ${lastLine(stdout)}`);
    else {
      const said = lastLine(stderr) || lastLine(stdout);
      showToast({ kind: "error", text: `“${task.name}” ended with exit code ${code}. ${said}` });
    }
    return true;
  } catch {
    showToast({ kind: "error", text: `“${task.name}” could not be run: the local service didn't answer.` });
    return false;
  } finally {
    running.delete(key);
    listeners.notify();
  }
}
