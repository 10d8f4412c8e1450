/*
 * Checks showCommit against a real repository, first with every object there and then with one
 * file's blob deleted: the commit must still show, below git's complaint that names the blob.
 */
import { rmSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { createRepository, git } from "../testing/localService.ts";
import { openTestWorkspace } from "../testing/workspace.ts";
import { showCommit } from "./diff.ts";

const workspace = await openTestWorkspace();

it("says what git says of a commit whose files it lacks, as in a partial clone", async () => {
  const root = createRepository(workspace, "partial", { "a.txt": "1\n" });
  expect(await showCommit("HEAD", root)).toMatch(/^commit [\s\S]*\+1\n$/);
  const file = git(root, "rev-parse", "HEAD:a.txt").trim();
  // Git keeps a loose object under its hash: two digits name the folder, the rest the file.
  rmSync(path.join(root, ".git/objects", file.slice(0, 2), file.slice(2)));
  const shown = await showCommit("HEAD", root);
  expect(shown).toMatch(/^fatal: .*\n[\s\S]*\ncommit /);
  expect(shown).toContain(file);
});
