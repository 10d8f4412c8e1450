/*
 * Runs real git in a temporary repository to check two things: that a copied index still notices
 * an edit of the same length made in the same second, and that names with brackets, quotes, line
 * breaks or bytes outside ASCII reach git and come back unchanged. Both tests work on the same
 * repository and its index, one after the other.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, expect, it } from "vitest";
import { bytesOf, copyIndex, git, gitOnFiles, listNames } from "./git.ts";

const folder = mkdtempSync(path.join(tmpdir(), "git-"));
afterAll(() => rmSync(folder, { recursive: true, force: true }));
const inFolder = (...args: string[]) => execFileSync("git", args, { cwd: folder, encoding: "utf8" });
inFolder("init", "-q");

it("sees by a copied index what was written in the moment of the original, with the same length", () => {
  const file = path.join(folder, "a.txt");
  const index = path.join(folder, ".git/index");
  // Whole seconds, ten back, so that file and index get exactly equal times, while a copy stamped
  // with the present would be clearly younger than the file.
  const moment = Math.floor(Date.now() / 1000) - 10;
  writeFileSync(file, "1\n");
  utimesSync(file, moment, moment);
  inFolder("add", "a.txt");
  writeFileSync(file, "2\n");
  utimesSync(file, moment, moment);
  utimesSync(index, moment, moment);
  const copy = path.join(folder, ".git/copy");
  copyIndex(index, copy);
  expect(listNames(["diff-files", "--name-only"], { cwd: folder, index: copy })).toEqual(["a.txt"]);
});

it("finds files by whatever name they have", () => {
  const names = ["é.txt", "[a].txt", "two\nlines.txt", '"quoted".txt'];
  // A lone 0xff byte is not valid UTF-8, so this name can only be written as a Buffer.
  const odd = Buffer.from("\xff.txt", "latin1");
  for (const name of [...names, odd])
    writeFileSync(Buffer.concat([Buffer.from(`${folder}/`), Buffer.from(name)]), "1\n");
  writeFileSync(path.join(folder, "a.txt"), "not staged\n");
  const all = [...names, '"\\377.txt"'].map(bytesOf);
  // The first test has staged a.txt. With the index emptied, the list holds just what is added
  // here.
  git(["read-tree", "--empty"], { cwd: folder });
  gitOnFiles(["add"], all, { cwd: folder });
  // git sorts by bytes, and with one character for each byte toSorted gives the same order.
  expect(listNames(["ls-files"], { cwd: folder })).toEqual(all.toSorted());
});
