/*
 * Checks for which files decidesWhatRuns says that an agent must ask before writing. A table of
 * paths in a made-up project covers files known by their names, and a second test covers the
 * user's settings, which count by where they lie in the home folder. None of the judged files is
 * created, as the paths alone decide.
 */
import { mkdirSync, realpathSync } from "node:fs";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { tempFolder } from "../../system/testing/tempFolder.ts";
import { decidesWhatRuns } from "./decidingFiles.ts";

test.each([
  [".git/hooks/pre-commit", true],
  [".husky/pre-commit", true],
  [".husky/_/pre-commit", true],
  [".githooks/lib/names.sh", true],
  ["git-hooks/pre-push", true],
  ["hooks/pre-commit", true],
  ["src/hooks/useNames.ts", false],
  ["README.md", false],
  ["lefthook.yml", true],
  [".pre-commit-config.yaml", true],
  [".lefthook/pre-commit/check.sh", true],
  [".lintstagedrc", true],
  ["lint-staged.config.js", true],
  ["package.json", false],
  // Its tasks may run in each new copy of the project.
  [".tarnwick/tasks.json", true],
  [".tarnwick/worktrees/one/.tarnwick/tasks.json", true],
  [".tarnwick/worktrees/one/src/index.js", false],
  [".tarnwick/skills/deploy/SKILL.md", false],
  [".tarnwick/memories.md", false],
  [".venv/bin/pylsp", true],
  ["node_modules/typescript/lib/typescript.js", true],
  [".vscode/tasks.json", true],
  [".vscode/settings.json", false],
  [".vscode/mcp.json", true],
  [".mcp.json", true],
  [".claude/hooks/format.sh", true],
  [".claude/agents/reviewer.md", false],
  [".yarn/releases/yarn-4.9.1.cjs", true],
  [".yarn/versions/change.yml", false],
  ["build.rs", true],
  ["crates/core/Cargo.toml", true],
  ["rust-toolchain", true],
  [".cargo/config.toml", true],
  ["src/build.rs.md", false],
  ["Cargo.lock", false],
])("an agent that writes %s asks: %s", (file, asks) => {
  // The patterns begin with a slash, so even a file at the top of the project needs a folder
  // before it to match.
  expect(decidesWhatRuns(`/w/shop/${file}`, "/w/shop")).toBe(asks);
});

test("an agent in the home folder asks before it changes the user's own settings", () => {
  // The home folder's real place is compared with the file as given, so a temporary folder reached
  // through a link would seem to lie elsewhere.
  const home = realpathSync(tempFolder());
  vi.stubEnv("HOME", home);
  mkdirSync(path.join(home, ".dotfiles"));
  const asks = (name: string, root = home) => decidesWhatRuns(path.join(home, name), root);
  const files = [".bashrc", ".config/autostart/x.desktop", "notes/todo.md"];
  expect(files.map((name) => asks(name))).toEqual([true, true, false]);
  // When .dotfiles is itself the project, its files are the work at hand and no longer count as
  // settings.
  expect(asks(".dotfiles/bashrc", path.join(home, ".dotfiles"))).toBe(false);
});
