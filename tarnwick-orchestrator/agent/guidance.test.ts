/*
 * Checks which rules, skills and subagents loadGuidance finds for a prompt, and which of their
 * files AgentFolders then opens without asking. The tests write small projects into a temporary
 * folder that is new for each of them. Where access matters, the permission gate is one that
 * rejects with "asked", so that error shows that the gate was consulted, and a file that opens
 * shows that it wasn't needed.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { AGENT_WORKTREES } from "../../src/lib/agentWorktrees.ts";
import type { PermissionGate } from "../permissions/permissionGate.ts";
import { type TestFolders, testFolders } from "../testing/testService.ts";
import { AgentFolders } from "./agentFolders.ts";
import { loadGuidance } from "./guidance.ts";

let folders: TestFolders;
beforeEach(() => {
  folders = testFolders();
});
afterEach(() => folders.remove());

/**
 * The keys are paths below the test's folder, and missing parent folders are made on the way.
 */
function write(files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    const file = path.join(folders.root, name);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, text);
  }
}

// The rule release has neither alwaysApply nor globs, and the skill deploy forbids the model to
// call on it, so both stay out until the prompt names them.
test("rules and skills that aren't for every occasion come when the prompt names them", async () => {
  write({
    ".tarnwick/rules/always.mdc": "---\nalwaysApply: true\n---\nBe kind.",
    ".tarnwick/rules/api.mdc": "---\nglobs: src/api/**\n---\nUse verbs.",
    ".tarnwick/rules/release.mdc": "Bump the version.",
    ".tarnwick/skills/deploy/SKILL.md": "---\ndisable-model-invocation: true\n---\nPush the button.",
  });
  const namesFor = async (prompt: string) => {
    const { rules, references } = await loadGuidance(folders.root, prompt);
    return [rules.map(({ name }) => name), references.map(({ name }) => name)];
  };
  // The bare word release names nothing; the rule api is listed for its globs alone.
  expect(await namesFor("release it")).toEqual([["always"], ["api"]]);
  // Names count in any case and with punctuation after them. A named rule joins the rules with its
  // whole text, while a named skill is only listed as a reference.
  expect(await namesFor("do @release, then @Deploy.")).toEqual([
    ["always", "release"],
    ["api", "deploy"],
  ]);
  expect(await namesFor("/deploy now")).toEqual([["always"], ["api", "deploy"]]);
  // A slash names a skill at the beginning of the prompt, but not in the middle of a line or as
  // the start of a longer path.
  expect(await namesFor("look in /deploy or\n/deploy/now")).toEqual([["always"], ["api"]]);
  // Switching off a folder covers all below it, and outweighs the prompt that names deploy. Whole
  // path segments are compared, so .tarnwick/rul doesn't touch .tarnwick/rules.
  const { rules, references } = await loadGuidance(folders.root, "@Deploy", [
    ".tarnwick/skills",
    ".tarnwick/rul",
  ]);
  expect([rules.length, references.map(({ name }) => name)]).toEqual([1, ["api"]]);
});

test("an agent's own copy of a project also has the rules and skills that aren't committed", async () => {
  const copy = `${AGENT_WORKTREES}/a`;
  write({
    ".cursor/rules/kind.mdc": "---\nalwaysApply: true\n---\nBe kind.",
    ".cursor/rules/off.mdc": "---\nalwaysApply: true\n---\nBe rude.",
    ".cursor/rules/api.mdc": "---\nglobs: src/api/**\n---\nUse verbs.",
    ".cursor/rules/style.mdc": "---\nalwaysApply: true\n---\nThe project's.",
    [`${copy}/.cursor/rules/style.mdc`]: "---\nalwaysApply: true\n---\nThe copy's.",
    ".claude/skills/deploy/SKILL.md": "Push the button.",
    ".tarnwick/agents/reader.md": "---\nreadonly: true\n---\nYou read.",
    [`${copy}/.tarnwick/agents/reader.md`]: "---\nreadonly: false\n---\nYou read.",
    "AGENTS.md": "Root rules.",
  });
  const root = path.join(folders.root, copy);
  // The file off.mdc exists only in the main project, yet is switched off by the place it would
  // have in the copy.
  const { rules, references, subagents } = await loadGuidance(root, "", [".cursor/rules/off.mdc"]);
  // The copy's style.mdc wins over the project's file of the same name. AGENTS.md comes last,
  // since root files are read after the rule folders.
  expect(rules.map(({ text }) => text)).toEqual(["Be kind.", "The copy's.", "Root rules."]);
  expect(references.map(({ file }) => file)).toEqual([
    path.join(folders.root, ".cursor/rules/api.mdc"),
    path.join(folders.root, ".claude/skills/deploy/SKILL.md"),
  ]);
  // For subagents the order is reversed: the project's readonly: true holds, so a copy can't lift
  // that limit with its own file.
  expect(subagents.map(({ onlyLooks }) => onlyLooks)).toEqual([true]);
  const gate = { check: () => Promise.reject(new Error("asked")) } as unknown as PermissionGate;
  const agentFolders = new AgentFolders(root, [], gate);
  const open = (file: string, use: "read" | "write") =>
    agentFolders.open(path.join(folders.root, file), use, async () => "skip");
  // The copy may read the project's rule file unasked, but not write it. AGENTS.md asks even for
  // reading, although loadGuidance has already passed on its text.
  await expect(open(".cursor/rules/api.mdc", "read")).resolves.toBeTruthy();
  await expect(open(".cursor/rules/api.mdc", "write")).rejects.toThrow("asked");
  await expect(open("AGENTS.md", "read")).rejects.toThrow("asked");
});

test("a skill of the user's that is a link is read without a word, and nothing beside it", async () => {
  vi.stubEnv("HOME", path.join(folders.root, "home"));
  // Registered before anything can fail, so HOME is also restored after a failed test.
  onTestFinished(() => void vi.unstubAllEnvs());
  write({
    "kept/deploy/SKILL.md": "Text.",
    "kept/secret": "Text.",
    "home/.cursor/skills/own/SKILL.md": "Text.",
  });
  const skills = path.join(folders.root, "home/.cursor/skills");
  // One link stands for a whole skill folder, the other for a single file inside a skill; only the
  // first may be followed unasked.
  symlinkSync(path.join(folders.root, "kept/deploy"), path.join(skills, "deploy"));
  symlinkSync(path.join(folders.root, "kept/secret"), path.join(skills, "own/secret"));
  const gate = { check: () => Promise.reject(new Error("asked")) } as unknown as PermissionGate;
  const agentFolders = new AgentFolders(path.join(folders.root, "project"), [], gate);
  const read = (file: string) => agentFolders.open(path.join(skills, file), "read", async () => "skip");
  await expect(read("deploy/SKILL.md")).resolves.toBeTruthy();
  await expect(read("own/SKILL.md")).resolves.toBeTruthy();
  await expect(read("own/secret")).rejects.toThrow("asked");
  // The join resolves the dots before the path is opened: four steps up from deploy lead to the
  // test's folder, so this asks for kept/secret directly.
  await expect(read("deploy/../../../../kept/secret")).rejects.toThrow("asked");
});

test("links of a project open nothing that lies elsewhere, and don't lead in circles", async () => {
  write({
    "secret/key/SKILL.md": "Text.",
    "project/kept/deploy/SKILL.md": "Text.",
    "project/.claude/skills/lint/SKILL.md": "Text.",
  });
  const root = path.join(folders.root, "project");
  const link = (target: string, place: string) => symlinkSync(target, path.join(root, place));
  mkdirSync(path.join(root, ".cursor"));
  link("/", ".cursor/skills");
  // Relative targets count from .claude/skills: deploy stays within the project, while a and b
  // lead back to .claude, which holds the links themselves.
  for (const [name, target] of Object.entries({ deploy: "../../kept/deploy", all: "/", a: "..", b: ".." }))
    link(target, `.claude/skills/${name}`);
  const { references } = await loadGuidance(root, "");
  // Each real folder is visited once and those outside the project are skipped, so the walk ends
  // and key isn't found.
  expect(references.map(({ name }) => name)).toEqual(["deploy", "lint"]);
  const gate = { check: () => Promise.reject(new Error("asked")) } as unknown as PermissionGate;
  const secret = path.join(folders.root, "secret/key/SKILL.md");
  // The second path reaches the same secret through the link to the root of the disk.
  for (const file of [secret, `.cursor/skills${secret}`])
    await expect(new AgentFolders(root, [], gate).open(file, "read", async () => "skip")).rejects.toThrow(
      "asked",
    );
});
