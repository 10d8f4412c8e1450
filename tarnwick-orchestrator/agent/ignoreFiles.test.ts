/*
 * Writes ignore files into a temporary folder tree and checks which paths readIgnoreFiles then
 * leaves out. One test goes through the wishes for parent folders and links, the other through a
 * copy inside a project's worktree folder. Both share one base folder, removed after the last
 * test.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, expect, test } from "vitest";
import { AGENT_WORKTREES } from "../../src/lib/agentWorktrees.ts";
import { readIgnoreFiles } from "./ignoreFiles.ts";

const base = mkdtempSync(path.join(tmpdir(), "ignore-"));
afterAll(() => rmSync(base, { recursive: true, force: true }));

test("patterns count from the folder of their file", async () => {
  const root = path.join(base, "team/project");
  mkdirSync(root, { recursive: true });
  writeFileSync(path.join(base, "rules"), "/project/keys\n*.pem\n");
  symlinkSync(path.join(base, "rules"), path.join(base, "team/.tarnwickignore"));
  writeFileSync(path.join(root, ".tarnwickignore"), "*.log\n!keep.log\n");
  const left = async (wishes = {}) => {
    const isIgnored = await readIgnoreFiles(root, wishes);
    // The empty path and ../x.log are no valid places below root, so its *.log mustn't touch them.
    const files = ["a.log", "keep.log", "keys/a", "src/keys/a", "src/a.pem", "", "../x.log"];
    return files.filter((file) => isIgnored(path.join(root, file)));
  };
  expect(await left()).toEqual(["a.log"]);
  // Seen from team, keys/a is project/keys/a and matches the anchored /project/keys; src/keys/a
  // doesn't.
  expect(await left({ ignore_from_parents: true })).toEqual(["a.log", "keys/a", "src/a.pem"]);
  expect(await left({ ignore_from_parents: true, ignore_skips_links: true })).toEqual(["a.log"]);
});

test("an agent's own copy of a project follows the project's file until one is committed", async () => {
  const project = path.join(base, "shop");
  const copy = path.join(project, AGENT_WORKTREES, "a");
  mkdirSync(copy, { recursive: true });
  // Reads the files anew for each question, so the second answer sees the file written in between.
  const isIgnored = async (file: string) => (await readIgnoreFiles(copy))(path.join(copy, file));
  writeFileSync(path.join(project, ".tarnwickignore"), "/keys\n");
  expect(await isIgnored("keys/a")).toBe(true);
  writeFileSync(path.join(copy, ".tarnwickignore"), "*.log\n");
  expect(await isIgnored("keys/a")).toBe(false);
});
