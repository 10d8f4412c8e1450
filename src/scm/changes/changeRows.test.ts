/*
 * Runs real git in a temporary repository and checks the status letter that each file gets in the
 * staged and in the unstaged list.
 */
import { rmSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { getGitStatus } from "../../services/git/status.ts";
import { createTrustedRepository, git, writeFiles } from "../../services/testing/localService.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import { scmStatusLetter, splitChanges } from "./changeRows.ts";

const workspace = await openTestWorkspace();

it("tells for each list what happened there", async () => {
  const root = createTrustedRepository(workspace, "letters", {
    "changed.txt": "1\n",
    "moved.txt": "1\n2\n3\n",
  });
  writeFiles(root, { "changed.txt": "2\n", "added.txt": "new\n", "new.txt": "new\n" });
  git(root, "mv", "moved.txt", "here.txt");
  git(root, "add", "changed.txt", "added.txt");
  // Shortened after `git mv` has staged the rename, so the file is listed twice: R for the index,
  // M for the working tree.
  writeFiles(root, { "here.txt": "1\n2\n" });
  // The index still holds both files, so they keep M and A in the staged list while the unstaged
  // one shows D.
  for (const name of ["changed.txt", "added.txt"]) rmSync(path.join(root, name));
  const { staged, unstaged } = splitChanges((await getGitStatus(root)).changes);
  const letters = (changes: typeof staged, isStaged: boolean) =>
    changes.map(({ path, status }) => `${scmStatusLetter(status, isStaged)} ${path}`);
  expect(letters(staged, true)).toEqual(["A added.txt", "M changed.txt", "R moved.txt -> here.txt"]);
  expect(letters(unstaged, false)).toEqual([
    "D added.txt",
    "D changed.txt",
    "M moved.txt -> here.txt",
    "U new.txt",
  ]);
});
