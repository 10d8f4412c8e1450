// @vitest-environment jsdom
import { afterEach, expect, test } from "vitest";
import { installTestShell } from "../../agents/testing/testShell.ts";
import { startTestWorkspace, writeFiles } from "../../services/testing/localService.ts";
import { listUnusedFiles } from "./unusedFiles.ts";

const ending: (() => unknown)[] = [];
afterEach(async () => {
  for (const end of ending.splice(0)) await end();
});

async function unusedAmong(own: string[], projects: Record<string, string>): Promise<string[]> {
  const workspace = await startTestWorkspace();
  const shell = installTestShell(`${workspace.folder}/data`);
  ending.push(shell.remove, () => workspace.close());
  writeFiles(shell.home, Object.fromEntries(own.map((path) => [path, "Text."])));
  writeFiles(workspace.folder, projects);
  return (await listUnusedFiles(workspace.folder)).map(({ kind, path }) => `${kind} ${path}`).sort();
}

test("files that agents read aren't named", async () => {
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
  const own = [".claude/skills/a/SKILL.md", ".claude/skills/b/SKILL.md", ".tarnwick/agents/a.md"];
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
      "AGENTS.md": "Text.",
    }),
  ).toEqual([
    "agent .claude/agents/a.md",
    "agent ~/.tarnwick/agents/a.md",
    "hook .claude/settings.json",
    "instruction .cursor/rules/a.md",
    "instruction .github/copilot-instructions.md",
    "instruction .tarnwick/commands/git/a.md",
    "instruction AGENTS.md",
    "mcp .mcp.json",
    "mcp .tarnwick/mcp.json",
    "skill ~/.claude/skills/…",
  ]);
});
