/*
 * Checks when hooks, permission rules and tasks from a project's own .tarnwick folder may take
 * effect. Each test trusts a folder first and changes its files afterwards, so that the content is
 * none that the trust was given for. notifyWorkspaceChanged alone stands for files that came from
 * elsewhere, while notifyFileSaved tells that the user saved them. Whether something acted shows
 * in the files that its commands touch or in the result of a hook, and what the user is asked is
 * read from the shared list of questions. Much of this happens in the background, hence the
 * polling.
 */
import { existsSync } from "node:fs";
import path from "node:path";
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test } from "vitest";
import { questions } from "../app/notices/notices.ts";
import { registerRoot } from "../services/orchestrator/workspace.ts";
import { writeFiles } from "../services/testing/localService.ts";
import { notifyFileSaved, notifyWorkspaceChanged } from "../services/workspace/changes.ts";
import { trustRoot } from "../services/workspace/folderTrust.ts";
import { checkPrompt } from "./hooks/checkPrompt.ts";
import { hookSwitch, turnHook } from "./hooks/hookSwitches.ts";
import { enumerateHooks, type HookEntry } from "./hooks/hooksFile.ts";
import { runHooks } from "./hooks/runHooks.ts";
import { watchSavedFiles } from "./hooks/savedFiles.ts";
import { watchOpenedFolders } from "./hooks/workspaceOpen.ts";
import { loadPermissionRules } from "./permissions/rules.ts";
import { runOnCreateTasks } from "./savedTasks.ts";
import { testProject } from "./testing/testProject.ts";

const project = testProject({ "a.txt": "" });

/**
 * The name runs through all three files: "theirs" leads to theirs-hook, theirs-task and a rule
 * that allows "theirs". So acting can tell whose version took effect.
 */
const bring = (name: string) => {
  writeFiles(project.root, {
    ".tarnwick/hooks.json": JSON.stringify({ hooks: { stop: [{ command: `touch ${name}-hook` }] } }),
    ".tarnwick/permissions.json": JSON.stringify({ terminal: { allow: [name] }, defaultLevel: "full-auto" }),
    ".tarnwick/tasks.json": JSON.stringify([{ command: `touch ${name}-task`, runOnCreate: true }]),
  });
  notifyWorkspaceChanged();
};

/** What acts by itself in the folder now. */
async function acting(name: string) {
  await runHooks("stop", {}, { cwd: project.root });
  await runOnCreateTasks(project.root);
  // The touched files are never removed, so what ran once stays in the answer for that name. Polls
  // may therefore see hook and task arrive in different rounds, and an absent one hasn't run at
  // all so far.
  const ran = ["hook", "task"].filter((kind) => existsSync(path.join(project.root, `${name}-${kind}`)));
  return [...ran, await loadPermissionRules({ root: project.root, force: true })];
}

test("what a branch brings into a trusted folder acts only once the user has seen it", async () => {
  const stops = [watchOpenedFolders(), watchSavedFiles()];
  trustRoot(project.root);
  // Waits until the content at the time of trust is noted, whichever kind comes first. Files
  // brought earlier might be counted as part of it.
  await expect.poll(() => localStorage.getItem("tarnwick.agreedContent")).toMatch(/hook.*task|task.*hook/);
  bring("theirs");
  // Only the rules are left in the list, and they are empty: neither command ran, and the level
  // "full-auto" doesn't hold either.
  expect(await acting("theirs")).toEqual([{ allow: [], deny: [] }]);
  // One question covers all three files.
  await expect.poll(() => questions.get().length).toBe(1);
  const [question] = questions.get();
  const shown = renderToStaticMarkup(question?.message);
  for (const part of ["stop: touch theirs-hook", "theirs\n", "Full Auto", "touch theirs-task"])
    expect(shown).toContain(part);
  question?.answer(true);
  const all = (...allow: string[]) => ({ allow, deny: [], defaultLevel: "full-auto" });
  await expect.poll(() => acting("theirs")).toEqual(["hook", "task", all("theirs")]);

  bring("own");
  // bring has reported a change of unknown origin; these calls tell that the user saved the files,
  // which makes the same content count as agreed.
  for (const name of ["hooks", "permissions", "tasks"])
    notifyFileSaved({ root: project.root, path: `.tarnwick/${name}.json` });
  await expect.poll(() => acting("own")).toEqual(["hook", "task", all("own")]);
  expect(questions.get()).toEqual([]);
  for (const stop of stops) stop();
});

/**
 * Waits for exactly one question, answers it and returns its text as markup, for tests that check
 * what was asked.
 */
const answerQuestion = async (yes: boolean): Promise<string> => {
  await expect.poll(() => questions.get().length).toBe(1);
  const [question] = questions.get();
  question?.answer(yes);
  return renderToStaticMarkup(question?.message);
};

test("what the user has kept off stays off when they save such files of their own", async () => {
  const { root } = project;
  const stop = watchSavedFiles();
  trustRoot(root);
  await acting("theirs");
  bring("theirs");
  await acting("theirs");
  await answerQuestion(false);
  // The saved file holds the refused hook beside a new one, and only the new one may run.
  const hooks = [{ command: "touch theirs-hook" }, { command: "touch own-hook" }];
  writeFiles(root, { ".tarnwick/hooks.json": JSON.stringify({ hooks: { stop: hooks } }) });
  for (const name of ["hooks", "tasks"]) notifyFileSaved({ root, path: `.tarnwick/${name}.json` });
  notifyWorkspaceChanged();
  // No task is expected, as the tasks file still names only the refused one. The permissions
  // weren't saved, so their rules stay empty.
  await expect.poll(() => acting("own")).toEqual(["hook", { allow: [], deny: [] }]);
  // Saving the files again didn't bring back what was refused.
  expect(await acting("theirs")).toEqual([{ allow: [], deny: [] }]);
  stop();
});

test("trust in the folder of all projects lets nothing act that came there later", async () => {
  const clone = path.join(project.root, "clone");
  trustRoot(project.root);
  writeFiles(clone, {
    ".tarnwick/hooks.json": JSON.stringify({ hooks: { workspaceOpen: [{ command: "touch ran" }] } }),
  });
  // The clone becomes a root of its own inside the trusted folder, yet its hook is held back until
  // the question is answered.
  await registerRoot(clone);
  await runHooks("workspaceOpen", {}, { cwd: clone });
  expect(existsSync(path.join(clone, "ran"))).toBe(false);
  expect(await answerQuestion(true)).toContain("workspaceOpen: touch ran");
  await runHooks("workspaceOpen", {}, { cwd: clone });
  expect(existsSync(path.join(clone, "ran"))).toBe(true);
});

test("a prompt waits until the user has decided about a guard that came in", async () => {
  trustRoot(project.root);
  await runHooks("stop", {}, { cwd: project.root });
  // grep -qv succeeds if some line lacks the word. Input of a single line that contains "secret"
  // makes it fail, and the exit code 2 then blocks the prompt.
  const guard = { beforeSubmitPrompt: [{ command: "grep -qv secret || exit 2" }] };
  writeFiles(project.root, { ".tarnwick/hooks.json": JSON.stringify({ hooks: guard }) });
  notifyWorkspaceChanged();
  // Not awaited yet, since the prompt can't go on before the question below is answered. The catch
  // turns the refusal into its message.
  const sent = checkPrompt("a secret", "build", project.root).catch((error: Error) => error.message);
  await answerQuestion(true);
  expect(await sent).toBe("Blocked by hook (beforeSubmitPrompt).");
});

test("the switch of a hook that was kept off tells so, and lets it run", async () => {
  trustRoot(project.root);
  await runHooks("stop", {}, { cwd: project.root });
  const guard = { beforeSubmitPrompt: [{ command: "echo kept off; exit 2" }] };
  writeFiles(project.root, { ".tarnwick/hooks.json": JSON.stringify({ hooks: guard }) });
  notifyWorkspaceChanged();
  const allows = async () => (await runHooks("beforeSubmitPrompt", {}, { cwd: project.root })).allow;
  // As long as nothing is decided, runHooks passes over the hook and allows, whereas checkPrompt
  // in the test before waits for the answer.
  expect(await allows()).toBe(true);
  await answerQuestion(false);
  const [hook] = (await enumerateHooks(false, project.root)) as [HookEntry];
  expect(hookSwitch(hook, project.root)).toMatchObject({ isOn: false, note: expect.stringContaining("off") });
  turnHook(hook, true, project.root);
  expect(hookSwitch(hook, project.root)).toEqual({ isOn: true });
  // The hook runs now, and its exit code 2 forbids what was allowed above.
  expect(await allows()).toBe(false);
});
