/*
 * Builds a real git tree in a temporary folder and checks which of its files `searchOddTexts`
 * reports, in the order in which they were asked for.
 */
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { git, gitLine } from "../hosted-git/git.ts";
import { searchOddTexts } from "./oddTexts.ts";

test("links and letters of two bytes are read among pictures, empty files and odd names", async () => {
  const folder = mkdtempSync(path.join(tmpdir(), "odd-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const wide = Buffer.from("\ufeffkey: tok-123456\n", "utf16le");
  // `large.bin` is over the limit of 1 MiB. `picture.png` has 4 zeros in its first 1000 bytes, too
  // many for plain text and too few for letters of two bytes; `wide.txt` has 16 in 34.
  const files: Record<string, Buffer | string> = {
    empty: "",
    "large.bin": Buffer.alloc(2 ** 21),
    "picture.png": Buffer.from(Array.from({ length: 3000 }, (_, index) => (index * 31) % 256)),
    "wide, big end first.txt": Buffer.from(wide).swap16(),
    "wide.txt": wide,
    "wide\n.txt": wide,
    "wide too.txt": Buffer.from("nothing", "utf16le"),
  };
  for (const [name, content] of Object.entries(files)) writeFileSync(path.join(folder, name), content);
  symlinkSync("/run/tok-123456", path.join(folder, "a link"));
  await git(folder, ["init", "--quiet"]);
  await git(folder, ["add", "--all"]);
  const tree = await gitLine(folder, ["write-tree"]);
  // `gone` gets no size and is skipped like an empty file; the name with a line break is never
  // asked for.
  const names = ["a link", ...Object.keys(files), "gone"];
  const isWanted = (text: string) => text.includes("tok-123456");
  const found = await searchOddTexts(folder, tree, names, isWanted, AbortSignal.timeout(30_000));
  expect(found).toEqual(["a link", "wide, big end first.txt", "wide.txt"]);
});
