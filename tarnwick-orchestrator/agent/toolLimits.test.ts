/*
 * Checks how the text of an agent's file narrows a set of tools. Each case writes a few front
 * matter lines, turns them into limits with readToolLimits and, except where only onlyLooks is
 * read, hands those to limitTools. The first table compares the names of the tools that are left.
 * The last one calls the shell that is left, because limits on single commands show only when it
 * runs.
 */
import { expect, test, vi } from "vitest";
import { z } from "zod";
import { defineTool, type Tool, type ToolContext, toolName } from "./tool.ts";
import { limitTools, readToolLimits } from "./toolLimits.ts";

/**
 * shownName decides how a name is matched: with it a tool counts as a server's, without it the
 * table of usual names applies.
 */
const toolNamed = (name: string, access: Tool["access"], shownName?: string): Tool => ({
  ...defineTool({ name, access, description: "", parameters: z.object({}).loose(), run: async () => "done" }),
  ...(shownName && { shownName }),
});
/**
 * Expected strings keep this order. Names that also stand for tools absent here show only those
 * present: "search" leaves grep alone.
 */
const TOOLS = [
  toolNamed("read_file", "read"),
  toolNamed("grep", "read"),
  toolNamed("edit_file", "write"),
  toolNamed("write_file", "write"),
  toolNamed("shell", "run"),
  toolNamed("db__query", "run", "db__query"),
];
/**
 * Text after the second "---" stands for the agent's prompt.
 */
const limitsOf = (...lines: string[]) => readToolLimits(["---", ...lines, "---", "Prompt."].join("\n"));
const ALL = TOOLS.map(toolName).join(" ");

// Two rows look alike but differ: the switch "edit: false" leaves write_file, while "edit: deny"
// under permission takes it away too. In "refusals", "webfetch: ask" forbids nothing, and the "*"
// below bash removes the shell altogether.
test.each([
  ["nothing", [], ALL],
  ["an empty line", ["tools:", "model: x"], ALL],
  ["a list", ["tools: Read, Grep # only these"], "read_file grep"],
  ["other makers' names", ["tools: ['search', 'execute', 'replace']"], "grep edit_file shell"],
  ["a longer list", ["tools:", "  - Read", "  - mcp__db"], "read_file db__query"],
  ["an empty list", ["tools: []"], ""],
  ["unknown names", ["tools: Teleport"], ""],
  ["switches", ["tools:", "  write: false", "  edit: false", "  bash: false"], "read_file grep db__query"],
  ["switches that begin with none", ["tools:", '  "*": false', "  read: true"], "read_file"],
  ["what it may not", ["disallowedTools: Write, Edit, Bash, mcp__db__*"], "read_file grep"],
  [
    "refusals",
    ["permission:", "  edit: deny", "  bash:", '    "*": deny', "  webfetch: ask", "  db_*: deny"],
    "read_file grep",
  ],
  [
    "a comment in its list",
    ["disallowedTools: # these", "  # It only reads.", "  - Write", "  - mcp__db"],
    "read_file grep edit_file shell",
  ],
  ["switches on one line", ["tools: { write: false, 'db_*': false }"], "read_file grep edit_file shell"],
  [
    "switches behind a comment",
    ["tools: # less", "  edit: false", "  db*: 'false'"],
    "read_file grep write_file shell",
  ],
  ["a refused server", ["permission:", "  db_*: deny"], "read_file grep edit_file write_file shell"],
  ["nothing but a refusal", ["permission: deny"], ""],
  ["a server as others write it", ["tools: [db/*]"], "db__query"],
  ["a place that can't be held to", ["tools: Read(src/**), Edit(src/**)"], "read_file"],
])("an agent's file with %s", (_, lines, expected) => {
  expect(
    limitTools(TOOLS, limitsOf(...lines))
      .map(toolName)
      .join(" "),
  ).toBe(expected);
});

// These lines fill onlyLooks alone; limitTools doesn't read it.
test.each([
  [["readonly: true"], true],
  [["permissionMode: plan"], true],
  [["readonly: false"], false],
])("%j only looks: %s", (lines, expected) => {
  expect(limitsOf(...lines).onlyLooks).toBe(expected);
});

// Allowed scopes must fit each part of a joined command, so "git diff && rm -r src" fails on its
// second half. One forbidden part is enough to refuse the whole.
test.each([
  ["tools: Bash(git diff:*), Bash(npm test)", "git diff --stat | git diff", true],
  ["tools: Bash(git diff:*), Bash(npm test)", "npm test", true],
  ["tools: Bash(git diff:*), Bash(npm test)", "npm test -- -u", false],
  ["tools: Bash(git diff:*)", "git diff && rm -r src", false],
  ["tools: Bash(git diff:*)", "git diff > src/a.ts", false],
  ["tools: Bash(*)", "rm -r src", true],
  ["disallowedTools: Bash(rm:*)", "npm run format", true],
  ["disallowedTools: Bash(rm:*)", "cd src; X=1 sudo rm -r .", false],
  ["disallowedTools: Bash(rm:*)", "sh -c 'rm -r src'", false],
  ["disallowedTools: Bash(git push:*)", "git -C ../site  push", false],
  ["disallowedTools: Bash(git push:*)", "git commit -m push", true],
  ["permission: { bash: { 'git push *': deny } }", "git push origin", false],
])("with %j an agent may run %j: %s", async (line, command, expected) => {
  // The cast holds because no row here removes the shell: scoped rules wrap it, and "Bash(*)"
  // keeps it as it is.
  const shell = limitTools(TOOLS, limitsOf(line)).find((tool) => toolName(tool) === "shell") as Tool;
  // An empty context will do, since neither the check nor the stub looks at it.
  const run = vi.fn(() => shell.run({ command }, {} as ToolContext));
  if (expected) await expect(run()).resolves.toMatchObject({ output: "done" });
  else await expect(run()).rejects.toThrow("doesn't let it run that");
});
