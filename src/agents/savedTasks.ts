/**
 * Shell commands that the user keeps at hand: those of a project in a file that travels with it, the user's
 * own in the page's storage.
 */
import { projectOf } from "../lib/agentWorktrees.ts";
import { createListeners } from "../lib/listeners.ts";
import type { CommandResult } from "../lib/orchestratorApi.ts";
import { createLocalStore } from "../services/localStore.ts";
import { changeFile, readFileIfExists } from "../services/orchestrator/index.ts";
import { runUserCommand } from "../services/userCommands.ts";
import { getWorkspaceRoot } from "../services/workspace/root.ts";
import { agreedAmong, agreeTo } from "./agreedContent.ts";

export type TaskScope = "workspace" | "user";
export interface SavedTask {
  id: string;
  name: string;
  command: string;
  /** Runs by itself in each worktree that is made for an agent. */
  runOnCreate: boolean;
  scope: TaskScope;
}
export type NewTask = Omit<SavedTask, "id">;

const WORKSPACE_TASKS_FILE = ".tarnwick/tasks.json";

/** An entry's scope is the place where it was found, whatever it says itself. */
const readTasks = (stored: unknown[], scope: TaskScope): SavedTask[] =>
  (stored as (Partial<SavedTask> | null)[]).flatMap((entry) =>
    typeof entry?.command === "string"
      ? [
          {
            id: String(entry.id ?? entry.command),
            name: String(entry.name ?? entry.command),
            command: entry.command,
            runOnCreate: entry.runOnCreate === true,
            scope,
          },
        ]
      : [],
  );

const userTasks = createLocalStore<SavedTask[]>({
  key: "tarnwick.tasks.user",
  read: (stored) => (Array.isArray(stored) ? readTasks(stored, "user") : []),
});
const fileChanges = createListeners();

export function subscribeSavedTasks(listener: () => void): () => void {
  const stops = [userTasks.subscribe(listener), fileChanges.add(listener)];
  return () => {
    for (const stop of stops) stop();
  };
}

/** Throws for a file that is there but holds something else: writing would replace what the user has in it. */
function workspaceTasksIn(text: string | null): SavedTask[] {
  if (text === null) return [];
  let stored: unknown;
  try {
    stored = JSON.parse(text);
  } catch {
    stored = null;
  }
  if (Array.isArray(stored)) return readTasks(stored, "workspace");
  throw new Error(`${WORKSPACE_TASKS_FILE} is not a list of tasks, so it was left as it is. Mend it first.`);
}

async function changeWorkspaceTasks(
  root = getWorkspaceRoot(),
  change: (tasks: SavedTask[]) => SavedTask[],
): Promise<void> {
  await changeFile(
    WORKSPACE_TASKS_FILE,
    projectOf(root),
    (text) => `${JSON.stringify(change(workspaceTasksIn(text)), null, 2)}\n`,
  );
  fileChanges.notify();
}

/** In an agent's own copy those of the project hold as they stand now. */
export async function listSavedTasks(root = getWorkspaceRoot()): Promise<SavedTask[]> {
  return [
    ...(await readFileIfExists(WORKSPACE_TASKS_FILE, projectOf(root))
      .then(workspaceTasksIn)
      .catch(() => [])),
    ...userTasks.get(),
  ];
}

const newSavedTaskId = () =>
  `task_${Date.now().toString(36)}_${Math.random().toString(36).slice(2, 6).padEnd(4, "0")}`;

export async function addSavedTask(task: NewTask, root?: string): Promise<SavedTask> {
  const { name, command, runOnCreate, scope } = task;
  const added = { id: newSavedTaskId(), name, command, runOnCreate, scope };
  const append = (tasks: SavedTask[]) => [...tasks, added];
  agreeTo("task", root ?? getWorkspaceRoot(), [command]);
  if (scope === "user") userTasks.set(append);
  else await changeWorkspaceTasks(root, append);
  return added;
}

export async function deleteSavedTask({ id, scope }: SavedTask, root?: string): Promise<void> {
  const remove = (tasks: SavedTask[]) => tasks.filter((task) => task.id !== id);
  if (scope === "user") userTasks.set(remove);
  else await changeWorkspaceTasks(root, remove);
}

/** Where its runs come from, in the list of all commands that the user has started. */
export const taskSource = ({ id }: Pick<SavedTask, "id">): string => `task ${id}`;

/** Settles at the command's end. */
export async function runSavedTask(task: SavedTask, root?: string, cwd = ""): Promise<CommandResult> {
  const source = taskSource(task);
  const { finished } = await runUserCommand({
    cmd: task.command,
    root: root || getWorkspaceRoot(),
    cwd,
    source,
  });
  return finished;
}

/** Of a folder that the user trusts. */
export async function listOnCreateTasks(root: string): Promise<SavedTask[]> {
  const tasks = (await listSavedTasks(root)).filter(({ runOnCreate }) => runOnCreate);
  const own = tasks.filter(({ scope }) => scope === "workspace");
  const agreed = await agreedAmong("task", root, own, ({ command }) => command);
  return tasks.filter((task) => task.scope === "user" || agreed.includes(task));
}

/** For a worktree that was just made. */
export async function runOnCreateTasks(root: string): Promise<void> {
  // What can't run leaves the others their turn.
  for (const task of await listOnCreateTasks(root)) await runSavedTask(task, root).catch(() => undefined);
}
