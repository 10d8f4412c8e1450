import { execFileSync } from "node:child_process";
import { mkdirSync, realpathSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { tempFolder } from "../../system/testing/tempFolder.ts";
import { decidesWhatRuns } from "./decidingFiles.ts";

function repository(hooksPath: string, files: Record<string, string> = {}): string {
  const root = realpathSync(tempFolder());
  execFileSync("git", ["init", "-q"], { cwd: root });
  if (hooksPath) execFileSync("git", ["config", "core.hooksPath", hooksPath], { cwd: root });
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(root, name)), { recursive: true });
    writeFileSync(path.join(root, name), text);
  }
  return root;
}

test.each([
  [".husky/_", ".husky/pre-commit", true],
  [".husky/_", ".husky/_/pre-commit", true],
  // Before the tool has set it up.
  ["", ".husky/pre-commit", true],
  ["", ".git/hooks/pre-commit", true],
  [".githooks", ".githooks/pre-push", true],
  [".githooks", "src/new/folder/index.js", false],
  [".githooks", "README.md", false],
  ["tools/hooks/run", "tools/hooks/lint.sh", true],
  ["tools/hooks/run", "tools/build.sh", false],
  ["", "lefthook.yml", true],
  ["", ".pre-commit-config.yaml", true],
  ["", ".lefthook/pre-commit/check.sh", true],
  ["", ".lintstagedrc", true],
  ["", "lint-staged.config.js", true],
  ["", "package.json", false],
  // Its tasks may run in each new copy of the project.
  ["", ".tarnwick/tasks.json", true],
  ["", ".tarnwick/worktrees/one/.tarnwick/tasks.json", true],
  ["", ".tarnwick/worktrees/one/src/index.js", false],
  ["", ".tarnwick/skills/deploy/SKILL.md", false],
  ["", ".tarnwick/memories.md", false],
  ["", ".venv/bin/pylsp", true],
  ["", "node_modules/typescript/lib/typescript.js", true],
  ["", ".vscode/tasks.json", true],
  ["", ".vscode/settings.json", false],
  ["", ".vscode/mcp.json", true],
  ["", ".mcp.json", true],
  ["", ".claude/hooks/format.sh", true],
  ["", ".claude/agents/reviewer.md", false],
  ["", ".yarn/releases/yarn-4.9.1.cjs", true],
  ["", ".yarn/versions/change.yml", false],
])("with the hooks in %j, writing %s asks: %s", async (hooksPath, file, asks) => {
  const root = repository(hooksPath);
  expect(await decidesWhatRuns(path.join(root, file), root)).toBe(asks);
});

test.each([".husky/_", ""])("what a hook starts asks too (hooks in %j)", async (hooksPath) => {
  const hook = "#!/bin/sh\nsh scripts/check.sh && ./tool --fast\nnpm test\n";
  const root = repository(hooksPath, { [hooksPath ? ".husky/pre-commit" : ".git/hooks/pre-commit"]: hook });
  const asks = (name: string) => decidesWhatRuns(path.join(root, name), root);
  expect(
    await Promise.all(["scripts/check.sh", "tool", "other/check.sh", "test", "scripts"].map(asks)),
  ).toEqual([true, true, false, false, false]);
});

test.each([
  [".git/hooks/pre-commit", '"$(git rev-parse --show-toplevel)/tools/check.sh" || exit 1'],
  [".git/hooks/pre-commit", "root=$(git rev-parse --show-toplevel)\n$root/tools/check.sh"],
  [".git/hooks/pre-commit", `sh "\${GIT_WORK_TREE:-.}"/tools/check.sh`],
  [".git/hooks/pre-commit", '. "$(dirname "$0")/../../tools/check.sh"'],
  // Before the tool has set it up.
  [".husky/pre-push", "node tools/check.sh"],
])("so does what %s names in its own way: %s", async (hook, text) => {
  const root = repository("", { [hook]: text });
  const asks = (name: string) => decidesWhatRuns(path.join(root, name), root);
  expect(await Promise.all(["tools/check.sh", "check.sh", "src/tools/check.sh"].map(asks))).toEqual([
    true,
    false,
    false,
  ]);
});

test("so does what the project's MCP servers start from", async () => {
  const servers = {
    own: { command: "node", args: ["tools/server.js"] },
    fetched: { command: "npx", args: ["-y", "tickets"] },
  };
  const root = repository("", { ".tarnwick/mcp.json": JSON.stringify({ mcpServers: servers }) });
  const asks = (name: string) => decidesWhatRuns(path.join(root, name), root);
  expect(await Promise.all(["tools/server.js", ".npmrc", "server.js", "package.json"].map(asks))).toEqual([
    true,
    true,
    false,
    false,
  ]);
});

test("so does what a hook's script loads, and the manifest whose scripts it runs", async () => {
  const hooks = { stop: [{ command: "sh tools/after.sh" }, { command: "npm run report" }] };
  const root = repository("", {
    ".tarnwick/hooks.json": JSON.stringify({ hooks }),
    "tools/after.sh": '. "$(dirname "$0")/names.sh"\nnode src/app.js',
    "tools/names.sh": "",
    "tools/other.sh": "",
    "src/app.js": "",
  });
  const asks = (name: string) => decidesWhatRuns(path.join(root, name), root);
  const files = ["tools/names.sh", "package.json", "tools/other.sh", "src/app.js"];
  expect(await Promise.all(files.map(asks))).toEqual([true, true, false, false]);
});

test("so does what hooks and servers of a further folder start, and those of the project in an agent's copy", async () => {
  const hooks = { stop: [{ command: "sh tools/after.sh" }] };
  const root = repository("", {
    ".tarnwick/hooks.json": JSON.stringify({ hooks }),
    ".cursor/mcp.json": '{ "mcpServers": { "own": { "command": "node", "args": ["tools/server.js"] } } }',
  });
  const copy = path.join(root, ".tarnwick/worktrees/one");
  mkdirSync(copy, { recursive: true });
  for (const name of ["tools/after.sh", "tools/server.js"]) {
    expect(await decidesWhatRuns(path.join(root, name), repository(""), [root])).toBe(true);
    expect(await decidesWhatRuns(path.join(copy, name), copy)).toBe(true);
  }
});

test("so does what a list of hooks starts", async () => {
  const list =
    "repos:\n- repo: local\n  hooks:\n  - id: check\n    entry: scripts/check.sh --all\n    exclude: setup.py\n";
  const root = repository("", {
    ".pre-commit-config.yaml": list,
    ".lintstagedrc": '{ "package.json": "node tools/sort.js" }',
  });
  const asks = (name: string) => decidesWhatRuns(path.join(root, name), root);
  expect(
    await Promise.all(["scripts/check.sh", "tools/sort.js", "setup.py", "package.json"].map(asks)),
  ).toEqual([true, true, false, false]);
});

test("so does what git's settings start or include", async () => {
  const root = repository("");
  for (const [name, value] of [
    ["include.path", "../.gitconfig"],
    ["filter.notes.clean", "./tools/clean.sh --all"],
    ["blame.ignoreRevsFile", ".git-blame-ignore-revs"],
  ] as const)
    execFileSync("git", ["config", name, value], { cwd: root });
  const asks = (name: string) => decidesWhatRuns(path.join(root, name), root);
  const files = [".gitconfig", "tools/clean.sh", ".git-blame-ignore-revs", "src/.gitconfig"];
  expect(await Promise.all(files.map(asks))).toEqual([true, true, false, false]);
});

test("an agent in the home folder asks before it changes the user's own settings", async () => {
  const home = realpathSync(tempFolder());
  vi.stubEnv("HOME", home);
  mkdirSync(path.join(home, ".dotfiles"));
  const asks = (name: string, root = home) => decidesWhatRuns(path.join(home, name), root);
  expect(
    await Promise.all([".bashrc", ".config/autostart/x.desktop", "notes/todo.md"].map((name) => asks(name))),
  ).toEqual([true, true, false]);
  expect(await asks(".dotfiles/bashrc", path.join(home, ".dotfiles"))).toBe(false);
});
