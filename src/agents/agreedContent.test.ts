// @vitest-environment jsdom
import { existsSync, readFileSync, rmSync, symlinkSync } from "node:fs";
import path from "node:path";
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test } from "vitest";
import { questions } from "../app/notices/notices.ts";
import { registerRoot } from "../services/orchestrator/workspace.ts";
import { git, writeFiles } from "../services/testing/localService.ts";
import { notifyFileSaved, notifyWorkspaceChanged } from "../services/workspace/changes.ts";
import { trustRoot } from "../services/workspace/folderTrust.ts";
import { checkPrompt } from "./hooks/checkPrompt.ts";
import { hookSwitch, turnHook } from "./hooks/hookSwitches.ts";
import { enumerateHooks, type HookEntry } from "./hooks/hooksFile.ts";
import { runHooks } from "./hooks/runHooks.ts";
import { watchSavedFiles } from "./hooks/savedFiles.ts";
import { watchOpenedFolders } from "./hooks/workspaceOpen.ts";
import { loadPermissionRules } from "./permissions/rules.ts";
import { addSavedTask, deleteSavedTask, runOnCreateTasks } from "./savedTasks.ts";
import { testProject } from "./testing/testProject.ts";

const project = testProject({ "a.txt": "" });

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
  const ran = ["hook", "task"].filter((kind) => existsSync(path.join(project.root, `${name}-${kind}`)));
  return [...ran, await loadPermissionRules({ root: project.root, force: true })];
}

test("what a branch brings into a trusted folder acts only once the user has seen it", async () => {
  const stops = [watchOpenedFolders(), watchSavedFiles()];
  trustRoot(project.root);
  await expect.poll(() => localStorage.getItem("tarnwick.agreedContent")).toMatch(/hook.*task|task.*hook/);
  bring("theirs");
  expect(await acting("theirs")).toEqual([{ allow: [], deny: [] }]);
  await expect.poll(() => questions.get().length).toBe(1);
  const [question] = questions.get();
  const shown = renderToStaticMarkup(question?.message);
  for (const part of ["stop: touch theirs-hook", "theirs\n", "Full Auto", "touch theirs-task"])
    expect(shown).toContain(part);
  question?.answer(true);
  const all = { allow: ["theirs"], deny: [], defaultLevel: "full-auto" };
  await expect.poll(() => acting("theirs")).toEqual(["hook", "task", all]);

  bring("own");
  for (const name of ["hooks", "permissions", "tasks"])
    notifyFileSaved({ root: project.root, path: `.tarnwick/${name}.json` });
  await expect.poll(() => acting("own")).toEqual(["hook", "task", { ...all, allow: ["own"] }]);
  expect(questions.get()).toEqual([]);
  for (const stop of stops) stop();
});

const answerQuestion = async (yes: boolean): Promise<string> => {
  await expect.poll(() => questions.get().length, { timeout: 5000 }).toBe(1);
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
  const hooks = [{ command: "touch theirs-hook" }, { command: "touch own-hook" }];
  writeFiles(root, { ".tarnwick/hooks.json": JSON.stringify({ hooks: { stop: hooks } }) });
  for (const name of ["hooks", "tasks"]) notifyFileSaved({ root, path: `.tarnwick/${name}.json` });
  notifyWorkspaceChanged();
  await expect.poll(() => acting("own")).toEqual(["hook", { allow: [], deny: [] }]);
  expect(await acting("theirs")).toEqual([{ allow: [], deny: [] }]);
  stop();
});

/** As it comes in with a pull: git hasn't made it here. */
function commitOfOthers(root: string, message: string): void {
  git(root, "commit", "-qam", message);
  git(root, "reflog", "expire", "--expire=all", "--all");
}

test("a script that a branch has changed under an agreed hook waits for the user", async () => {
  const { root } = project;
  const script = ".cursor/hooks/check.sh";
  const write = (text: string) => writeFiles(root, { [script]: `echo ${text} >>ran\n` });
  const run = async () => {
    notifyWorkspaceChanged();
    await runHooks("stop", {}, { cwd: root });
    return readFileSync(path.join(root, "ran"), "utf8").trim().split("\n").join();
  };
  writeFiles(root, {
    ".cursor/hooks.json": JSON.stringify({ hooks: { stop: [{ command: `sh ${script}` }] } }),
    ".gitignore": "ran\n",
  });
  write("own");
  git(root, "init", "-q");
  trustRoot(root);
  expect(await run()).toBe("own");
  git(root, "add", "-A");
  git(root, "commit", "-qm", "start");
  git(root, "checkout", "-qb", "theirs");
  write("theirs");
  commitOfOthers(root, "Mend a typo");
  expect(await run()).toBe("own");
  expect(await answerQuestion(false)).toContain(`with a changed ${script}`);

  git(root, "checkout", "-q", "main");
  expect(await run()).toBe("own,own");
  // What the user writes here runs at once, and goes on when it is committed.
  write("mine");
  expect(await run()).toBe("own,own,mine");
  git(root, "commit", "-qam", "Say more");
  expect(await run()).toBe("own,own,mine,mine");
  write("unseen");
  git(root, "commit", "-qam", "Say less");
  write("unseen too");
  git(root, "commit", "-qa", "--amend", "--no-edit");
  const ran = await run();
  expect(ran).toBe("own,own,mine,mine,unseen too");
  expect(questions.get()).toEqual([]);

  git(root, "checkout", "-q", "theirs");
  write("more of theirs");
  commitOfOthers(root, "Mend it again");
  expect(await run()).toBe(ran);
  await answerQuestion(true);
  await expect.poll(run).toMatch(/more of theirs$/);
});

test("an older branch brings nothing new", async () => {
  const { root } = project;
  const write = (text: string) => writeFiles(root, { "note.sh": `echo ${text} >>ran\n` });
  const run = async () => {
    notifyWorkspaceChanged();
    await runHooks("stop", {}, { cwd: root });
    return readFileSync(path.join(root, "ran"), "utf8").trim().split("\n").join();
  };
  writeFiles(root, {
    ".tarnwick/hooks.json": JSON.stringify({ hooks: { stop: [{ command: "sh note.sh" }] } }),
    ".gitignore": "ran\n",
  });
  git(root, "init", "-q");
  write("first");
  git(root, "add", "-A");
  commitOfOthers(root, "Start");
  git(root, "branch", "older");
  write("second");
  commitOfOthers(root, "Go on");
  trustRoot(root);
  expect(await run()).toBe("second");
  git(root, "checkout", "-q", "older");
  expect(await run()).toBe("second,first");
  expect(questions.get()).toEqual([]);

  // Not committed yet, as while a merge has conflicts.
  write("theirs");
  git(root, "add", "-A");
  expect(await run()).toBe("second,first");
  await answerQuestion(false);
  commitOfOthers(root, "Go another way");
  expect(await run()).toBe("second,first");
});

test("what was kept off in somebody's branch is asked about again once it is merged", async () => {
  const { root } = project;
  const writeHook = (command: string) =>
    writeFiles(root, { ".tarnwick/hooks.json": JSON.stringify({ hooks: { stop: [{ command }] } }) });
  const run = async () => {
    notifyWorkspaceChanged();
    await runHooks("stop", {}, { cwd: root });
    return existsSync(path.join(root, "theirs"));
  };
  writeHook("true");
  git(root, "init", "-q");
  git(root, "add", "-A");
  git(root, "commit", "-qm", "start");
  trustRoot(root);
  await run();
  git(root, "checkout", "-qb", "colleague");
  writeHook("touch theirs");
  commitOfOthers(root, "Add a hook");
  expect(await run()).toBe(false);
  await answerQuestion(false);
  git(root, "checkout", "-q", "main");
  git(root, "merge", "-q", "colleague");
  expect(await run()).toBe(false);
  await answerQuestion(true);
  await expect.poll(run).toBe(true);
});

test.each([
  ["npx check", ".npmrc"],
  ["npx check", "node_modules/.bin/check"],
  ["python3 -m tools.check", "tools/check.py"],
  ["npm run check", "package.json"],
  ["make check", "Makefile"],
  ["npx eslint .", "eslint.config.js"],
  ["sh tools/check.sh", "tools/lib.sh"],
  ["node tools/check.mjs", "tools/rules/index.mjs"],
  ["sh linked/check.sh", "tools/check.sh", "linked/check.sh"],
])("a hook with %s waits where a branch brings %s", async (command, file, shown = file) => {
  const { root } = project;
  writeFiles(root, {
    "tools/check.sh": '. "$(dirname "$0")/lib.sh"',
    "tools/check.mjs": 'import "./rules/index.mjs"',
    ".tarnwick/hooks.json": JSON.stringify({ hooks: { stop: [{ command: `echo ${command} >>ran` }] } }),
  });
  symlinkSync("tools", path.join(root, "linked"));
  git(root, "init", "-q");
  git(root, "add", "-A");
  git(root, "commit", "-qm", "start");
  trustRoot(root);
  const run = async () => {
    notifyWorkspaceChanged();
    await runHooks("stop", {}, { cwd: root });
    return readFileSync(path.join(root, "ran"), "utf8");
  };
  const once = await run();
  writeFiles(root, { [file]: "theirs" });
  git(root, "add", "-f", file);
  commitOfOthers(root, "theirs");
  expect(await run()).toBe(once);
  expect(await answerQuestion(false)).toContain(`with a changed ${shown}`);
});

test("so do the user's own hook and task, which they have for all projects", async () => {
  const { root } = project;
  const hooks = {
    stop: [{ command: "sh tools/note.sh hook" }],
    beforeSubmitPrompt: [{ command: "sh tools/note.sh guard; exit 2" }],
  };
  writeFiles(project.shell.home, { ".tarnwick/hooks.json": JSON.stringify({ hooks }) });
  const command = "sh tools/note.sh task";
  const task = await addSavedTask({ name: "Note", command, runOnCreate: true, scope: "user" });
  writeFiles(root, { "tools/note.sh": "echo $1 >>ran" });
  git(root, "init", "-q");
  git(root, "add", "-A");
  git(root, "commit", "-qm", "start");
  trustRoot(root);
  const run = async () => {
    notifyWorkspaceChanged();
    await runHooks("stop", {}, { cwd: root });
    await runOnCreateTasks(root);
    return readFileSync(path.join(root, "ran"), "utf8").split("\n").filter(Boolean);
  };
  expect(await run()).toEqual(["hook", "task"]);
  writeFiles(root, { "tools/note.sh": "echo theirs >>ran" });
  commitOfOthers(root, "Mend a typo");
  expect(await run()).toEqual(["hook", "task"]);
  expect(await answerQuestion(false)).toContain("with a changed tools/note.sh");
  const [hook] = (await enumerateHooks(false, root)) as [HookEntry];
  expect(hookSwitch(hook, root)).toMatchObject({ isOn: false, note: expect.stringContaining("changed") });
  expect(await runHooks("beforeSubmitPrompt", {}, { cwd: root }), "the user's own guard").toMatchObject({
    allow: false,
  });
  turnHook(hook, true, root);
  expect(await run()).toEqual(["hook", "task", "theirs", "theirs"]);
  rmSync(path.join(project.shell.home, ".tarnwick/hooks.json"));
  await deleteSavedTask(task);
});

test("trust in the folder of all projects lets nothing act that came there later", async () => {
  const clone = path.join(project.root, "clone");
  trustRoot(project.root);
  writeFiles(clone, {
    ".tarnwick/hooks.json": JSON.stringify({ hooks: { workspaceOpen: [{ command: "touch ran" }] } }),
  });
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
  const guard = { beforeSubmitPrompt: [{ command: "grep -qv secret || exit 2" }] };
  writeFiles(project.root, { ".tarnwick/hooks.json": JSON.stringify({ hooks: guard }) });
  notifyWorkspaceChanged();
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
  expect(await allows()).toBe(true);
  await answerQuestion(false);
  const [hook] = (await enumerateHooks(false, project.root)) as [HookEntry];
  expect(hookSwitch(hook, project.root)).toMatchObject({ isOn: false, note: expect.stringContaining("off") });
  turnHook(hook, true, project.root);
  expect(hookSwitch(hook, project.root)).toEqual({ isOn: true });
  expect(await allows()).toBe(false);
});
