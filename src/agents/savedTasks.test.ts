/*
 * Checks saved tasks against real files: where they are stored, which ones a root sees, and which
 * run by themselves in a new worktree. The tests share one trusted workspace and its
 * `.tarnwick/tasks.json`, so they lean on their order: the first one clears up after itself, and
 * later ones write the file anew before they use it. Commands leave a trace in a file, which shows
 * both that they ran and in which folder.
 */
import { existsSync, readFileSync, rmSync } from "node:fs";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { registerRoot } from "../services/orchestrator/index.ts";
import { writeFiles } from "../services/testing/localService.ts";
import { openTestWorkspace } from "../services/testing/workspace.ts";
import { trustRoot } from "../services/workspace/folderTrust.ts";
import { agreeTo } from "./agreedContent.ts";
import { addSavedTask, deleteSavedTask, listSavedTasks, runOnCreateTasks } from "./savedTasks.ts";

const workspace = await openTestWorkspace();
trustRoot(workspace.folder);

const file = () => path.join(workspace.folder, ".tarnwick/tasks.json");
/**
 * `runOnCreate` is set on each task made here, so a task that doesn't run was held back by
 * something else.
 */
const task = (name: string, command: string, scope: "workspace" | "user" = "workspace") => ({
  name,
  command,
  scope,
  runOnCreate: true,
});

test("tasks of the project lie in its file, the user's own beside them", async () => {
  const { folder } = workspace;
  const added = await addSavedTask(task("Test", "true"), folder);
  const own = await addSavedTask(task("Mine", "true", "user"), folder);
  // The user's own task must be missing from the file, though it was added before this look at it.
  expect(readFileSync(file(), "utf8")).toBe(`${JSON.stringify([added], null, 2)}\n`);
  expect(await listSavedTasks(folder)).toEqual([added, own]);
  // User tasks don't depend on the folder, so one left over would turn up in the empty list that
  // the next test expects.
  for (const saved of [added, own]) await deleteSavedTask(saved, folder);
  expect(await listSavedTasks(folder)).toEqual([]);
});

test("a file that is no list of tasks is not written over", async () => {
  writeFiles(workspace.folder, { ".tarnwick/tasks.json": '[{"command": "make"},' });
  // Listing turns the unreadable file into an empty list, whereas adding passes the error on. The
  // error is thrown before any new text exists, so the file keeps its content.
  expect(await listSavedTasks(workspace.folder)).toEqual([]);
  await expect(addSavedTask(task("Test", "true"), workspace.folder)).rejects.toThrow("left as it is");
  expect(readFileSync(file(), "utf8")).toBe('[{"command": "make"},');
});

test("an agent's own copy has the project's tasks as they stand now", async () => {
  const copy = path.join(workspace.folder, ".tarnwick/worktrees/one");
  // The copy's own list is empty. Were it read in place of the project's, nothing would run and
  // `log` would be missing.
  writeFiles(workspace.folder, {
    ".tarnwick/tasks.json": JSON.stringify([task("Note", "echo ran >> log")]),
    ".tarnwick/worktrees/one/.tarnwick/tasks.json": "[]",
  });
  await registerRoot(copy);
  await runOnCreateTasks(copy);
  // The task comes from the project's file but runs in the copy, so its output lies there.
  expect(readFileSync(path.join(copy, "log"), "utf8")).toBe("ran\n");
  // Adding by way of the copy writes to the project's file, which is why the project's folder
  // lists both.
  await addSavedTask(task("Second", "true"), copy);
  expect((await listSavedTasks(workspace.folder)).map(({ name }) => name)).toEqual(["Note", "Second"]);
});

test("a new worktree's tasks run in order, past one that fails", async () => {
  const tasks = ["echo 1 >> log", "exit 3", "echo 3 >> log"].map((command) => task(command, command));
  // Neither extra entry may run: the object lacks `runOnCreate`, which then counts as false, and
  // the string has no command and is dropped on reading.
  writeFiles(workspace.folder, {
    ".tarnwick/tasks.json": JSON.stringify([...tasks, { command: "echo no >> log" }, "odd"]),
  });
  agreeTo(
    "task",
    workspace.folder,
    tasks.map(({ command }) => command),
  );
  await runOnCreateTasks(workspace.folder);
  expect(readFileSync(path.join(workspace.folder, "log"), "utf8")).toBe("1\n3\n");
});

test("a project that the user doesn't trust runs none of its tasks", async () => {
  const stranger = `${workspace.folder}-stranger`;
  writeFiles(stranger, { ".tarnwick/tasks.json": JSON.stringify([task("Setup", "touch ran")]) });
  // The folder lies beside the workspace, not in it, so the test removes it itself, even when an
  // expectation fails.
  onTestFinished(() => rmSync(stranger, { recursive: true }));
  await registerRoot(stranger);
  // The task is found and listed, so the missing `ran` below can't come from an empty list.
  expect(await listSavedTasks(stranger)).toHaveLength(1);
  await runOnCreateTasks(stranger);
  expect(existsSync(path.join(stranger, "ran"))).toBe(false);
});
