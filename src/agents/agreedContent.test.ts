// @vitest-environment jsdom
import { existsSync } from "node:fs";
import path from "node:path";
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test } from "vitest";
import { questions } from "../app/notices/notices.ts";
import { writeFiles } from "../services/testing/localService.ts";
import { notifyFileSaved, notifyWorkspaceChanged } from "../services/workspace/changes.ts";
import { trustRoot } from "../services/workspace/folderTrust.ts";
import { runHooks } from "./hooks/runHooks.ts";
import { watchSavedFiles } from "./hooks/savedFiles.ts";
import { watchOpenedFolders } from "./hooks/workspaceOpen.ts";
import { loadPermissionRules } from "./permissions/rules.ts";
import { runOnCreateTasks } from "./savedTasks.ts";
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
  notifyFileSaved({ root: project.root, path: ".tarnwick/hooks.json" });
  await expect.poll(() => acting("own")).toEqual(["hook", "task", { ...all, allow: ["own"] }]);
  expect(questions.get()).toEqual([]);
  for (const stop of stops) stop();
});
