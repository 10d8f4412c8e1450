/*
 * Compares two branches of a temporary bare repository and checks that each patch stands with its
 * own file, even beside one too large to show.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { git, gitLine } from "../hosted-git/git.ts";
import { commitFiles } from "../testing/commitFiles.ts";
import { compareTrees } from "./changes.ts";

test("each file shows its own change, also beside one that is too large to show", async () => {
  const folder = mkdtempSync(path.join(tmpdir(), "changes-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  await git(folder, ["init", "--quiet", "--bare"]);
  await commitFiles(folder, "main", { a: "one\n" });
  // b has 10,000,000 bytes, over the 1,000,000 from which git compares files as binary.
  await commitFiles(folder, "work", { b: "y\n".repeat(5_000_000), c: "three\n", d: "four\n" }, "main");
  const [base = "", tree = ""] = (await gitLine(folder, ["rev-parse", "main", "work"])).split("\n");
  const { files } = await compareTrees(folder, base, tree, "main");
  // Patches are matched to files by position, so the last line of each would reveal a shift after
  // b.
  const shown = files.map(({ filename, patch, truncated }) => [
    filename,
    patch.trim().split("\n").at(-1),
    truncated,
  ]);
  expect(shown).toEqual([
    ["b", "Binary files /dev/null and b/b differ", true],
    ["c", "+three", false],
    ["d", "+four", false],
  ]);
});
