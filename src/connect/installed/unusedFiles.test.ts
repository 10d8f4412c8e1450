/*
 * Runs listUnusedFiles on real files in a temporary project folder and a home folder of its own,
 * and compares what it names with what agents load. The first test takes the orchestrator's
 * loadGuidance as its measure; the other two go through unusedAmong, which writes both sets of
 * files and returns sorted lines of kind and path. Cleanup is pushed onto one shared list, which
 * is emptied after each test.
 */
import { symlinkSync } from "node:fs";
import { afterEach, expect, test, vi } from "vitest";
import { loadGuidance } from "../../../tarnwick-orchestrator/agent/guidance.ts";
import { installTestShell } from "../../agents/testing/testShell.ts";
import { startTestWorkspace, writeFiles } from "../../services/testing/localService.ts";
import { listCustomizations } from "./listCustomizations.ts";
import { listUnusedFiles } from "./unusedFiles.ts";

const ending: (() => unknown)[] = [];
afterEach(async () => {
  // splice(0) empties the list as it hands it over, so a later test doesn't run these again. They
  // run one after another in the order pushed: the shell goes before the workspace that holds its
  // data folder.
  for (const end of ending.splice(0)) await end();
});

async function unusedAmong(own: string[], projects: Record<string, string>): Promise<string[]> {
  const workspace = await startTestWorkspace();
  const shell = installTestShell(`${workspace.folder}/data`);
  ending.push(shell.remove, () => workspace.close());
  writeFiles(shell.home, Object.fromEntries(own.map((path) => [path, "Text."])));
  const root = `${workspace.folder}/project`;
  writeFiles(root, projects);
  return (await listUnusedFiles(root)).map(({ kind, path }) => `${kind} ${path}`).sort();
}

test("Connect shows the files that agents read, and names the others", async () => {
  const workspace = await startTestWorkspace();
  const root = `${workspace.folder}/project`;
  const shell = installTestShell(`${workspace.folder}/data`);
  vi.stubEnv("HOME", shell.home);
  ending.push(
    () => vi.unstubAllEnvs(),
    shell.remove,
    () => workspace.close(),
  );
  const always = "---\nalwaysApply: true\n---\nText.";
  writeFiles(shell.home, {
    ".tarnwick/skills/own/SKILL.md": "Text.",
    ".tarnwick/skills/set/skills/nested/SKILL.md": "Text.",
    "elsewhere/rule.mdc": always,
    "elsewhere/skill/SKILL.md": "Text.",
  });
  writeFiles(root, {
    ".cursor/rules/UPPER.MDC": always,
    ".cursor/rules/deep/lower.mdc": always,
    ".claude/skills/set/project/skill.md": "Text.",
    "AGENTS.md": "Text.",
  });
  symlinkSync(`${shell.home}/elsewhere/rule.mdc`, `${root}/.cursor/rules/linked.mdc`);
  symlinkSync(`${shell.home}/elsewhere/skill`, `${root}/.claude/skills/linked`);
  symlinkSync(`${shell.home}/elsewhere/rule.mdc`, `${root}/.tarnwickrules`);
  // Project rules are compared by path, since they all carry the same label whatever file they
  // come from.
  const shown = (await listCustomizations(root)).map(({ label, path = "" }) =>
    label === "Project rules" ? path : label,
  );
  const { rules, references } = await loadGuidance(root, "");
  // sort() works in place, so shown is in order for the next check too, with capitals before small
  // letters: UPPER before lower.
  expect(shown.sort()).toEqual([...rules, ...references].map(({ name }) => name).sort());
  expect(shown).toEqual(["AGENTS.md", "UPPER", "lower", "own", "project"]);
  // Three are reached by links that lead out of the project. The last is a personal skill three
  // folders below skills, where only one level is read.
  expect((await listUnusedFiles(root)).map(({ path }) => path).sort()).toEqual([
    ".claude/skills/linked/SKILL.md",
    ".cursor/rules/linked.mdc",
    ".tarnwickrules",
    "~/.tarnwick/skills/set/skills/nested/SKILL.md",
  ]);
});

test("files that agents read aren't named", async () => {
  // notes.md lies among skills but isn't a SKILL.md, so it doesn't count as a skill that went
  // unread.
  const own = [".tarnwick/skills/a/SKILL.md", ".cursor/skills/a/notes.md", ".cursor/commands/a.md"];
  expect(
    await unusedAmong(own, {
      ".claude/skills/deep/b/SKILL.md": "Text.",
      ".tarnwick/agents/a.md": "Text.",
      ".cursor/rules/deep/a.mdc": "Text.",
      ".tarnwick/commands/a.md": "Text.",
      ".cursor/mcp.json": '{"mcpServers":{}}',
      ".claude/settings.json": '{"model":"a"}',
      "AGENTS.md": "Text.",
    }),
  ).toEqual([]);
});

test("what other tools or other folders hold is named by its file, or by its folder when there are several", async () => {
  // The two skills in one folder come out as a single line that ends in …, while review.md is
  // named although its folder is read, because /review is built in.
  const own = [
    ".claude/skills/a/SKILL.md",
    ".claude/skills/b/SKILL.md",
    ".tarnwick/agents/a.md",
    ".cursor/commands/review.md",
  ];
  // Here .cursorrules is the root file that counts, so AGENTS.md is named and .cursorrules isn't.
  // The .mcp.json is named for where it lies, even without servers in it.
  expect(
    await unusedAmong(own, {
      ".claude/agents/a.md": "Text.",
      ".tarnwick/commands/git/a.md": "Text.",
      ".cursor/rules/a.md": "Text.",
      ".tarnwick/mcp.json": '{"servers":{"a":{"command":"a"}}, // Here\n}',
      ".mcp.json": '{"mcpServers":{}}',
      ".claude/settings.json": '{"hooks":{"PreToolUse":[{"hooks":[{"type":"command","command":"exit 2"}]}]}}',
      ".cursorrules": "Text.",
      ".github/copilot-instructions.md": "Text.",
      ".github/instructions/web.instructions.md": "Text.",
      "AGENTS.md": "Text.",
      "packages/web/AGENTS.md": "Text.",
      "packages/web/.cursor/rules/web.mdc": "Text.",
    }),
  ).toEqual([
    "agent .claude/agents/a.md",
    "agent ~/.tarnwick/agents/a.md",
    "hook .claude/settings.json",
    "instruction .cursor/rules/a.md",
    "instruction .github/copilot-instructions.md",
    "instruction .github/instructions/web.instructions.md",
    "instruction .tarnwick/commands/git/a.md",
    "instruction AGENTS.md",
    "instruction packages/web/.cursor/rules/web.mdc",
    "instruction ~/.cursor/commands/review.md",
    "mcp .mcp.json",
    "mcp .tarnwick/mcp.json",
    "skill ~/.claude/skills/…",
  ]);
});
