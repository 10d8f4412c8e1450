import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type TestFolders, testFolders } from "../testing/testService.ts";
import { loadGuidance } from "./guidance.ts";

let folders: TestFolders;
beforeEach(() => {
  folders = testFolders();
});
afterEach(() => folders.remove());

test("rules and skills that aren't for every occasion come when the prompt names them", async () => {
  const files = {
    ".tarnwick/rules/always.mdc": "---\nalwaysApply: true\n---\nBe kind.",
    ".tarnwick/rules/api.mdc": "---\nglobs: src/api/**\n---\nUse verbs.",
    ".tarnwick/rules/release.mdc": "Bump the version.",
    ".tarnwick/skills/deploy/SKILL.md": "---\ndisable-model-invocation: true\n---\nPush the button.",
  };
  for (const [name, text] of Object.entries(files)) {
    const file = path.join(folders.root, name);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, text);
  }
  const namesFor = async (prompt: string) => {
    const { rules, references } = await loadGuidance(folders.root, prompt);
    return [rules.map(({ name }) => name), references.map(({ name }) => name)];
  };
  expect(await namesFor("release it")).toEqual([["always"], ["api"]]);
  expect(await namesFor("do @release, then @Deploy.")).toEqual([
    ["always", "release"],
    ["api", "deploy"],
  ]);
  expect(await namesFor("/deploy now")).toEqual([["always"], ["api", "deploy"]]);
  expect(await namesFor("look in /deploy or\n/deploy/now")).toEqual([["always"], ["api"]]);
  const { rules, references } = await loadGuidance(folders.root, "@Deploy", [
    ".tarnwick/skills",
    ".tarnwick/rul",
  ]);
  expect([rules.length, references.map(({ name }) => name)]).toEqual([1, ["api"]]);
});
