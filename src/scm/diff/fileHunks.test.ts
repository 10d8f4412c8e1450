/*
 * Runs splitDiffHunks and applyHunk on real repositories, then compares the index, read with `git
 * show`, and the file on disk with the text expected. Staging and discarding start from the
 * unstaged diff, unstaging from the staged one. Within a test the steps build on each other: an
 * action that succeeds takes its hunk out of the diff it came from, so the same index may mean
 * another hunk in the next step.
 */
import { execFileSync } from "node:child_process";
import { chmodSync, readFileSync, renameSync } from "node:fs";
import path from "node:path";
import iconv from "iconv-lite";
import { expect, it } from "vitest";
import { getFileDiff, getStagedFileDiff } from "../../services/git/diff.ts";
import { createRepository, git, writeFiles } from "../../services/testing/localService.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import { applyHunk, splitDiffHunks } from "./fileHunks.ts";

const workspace = await openTestWorkspace();

const lines = (changes: Record<number, string> = {}) =>
  Array.from({ length: 40 }, (_, i) => changes[i + 1] ?? `line ${i + 1}`).join("\n");
const ok = { ok: true, output: "" };

it("stages, unstages and discards exactly one part, whatever the user's settings", async () => {
  const root = createRepository(workspace, "parts", { "pkg/a b.txt": `${lines()}\n` });
  // These change how git writes a diff: names without "a/" and "b/", names relative to the folder,
  // and empty context lines without their leading space. The parts must come out the same in spite
  // of them.
  for (const setting of ["diff.noprefix", "diff.relative", "diff.suppressBlankEmpty"])
    git(root, "config", setting, "true");
  git(root, "config", "color.ui", "always");
  git(root, "config", "diff.context", "1");
  const pkg = path.join(root, "pkg");
  // The first part adds a line, so that the others are not where they were; the last one loses the file's end.
  const changed = lines({ 3: "line 3\n\nadded", 20: "-- twenty", 40: "the end" });
  writeFiles(root, { "pkg/a b.txt": changed });
  // Read anew at each call, as every action below changes what the diffs hold.
  const unstaged = async () => splitDiffHunks(await getFileDiff("a b.txt", pkg));
  const staged = async () => splitDiffHunks(await getStagedFileDiff("a b.txt", pkg));
  // The text in the index; the path after the colon counts from the top of the repository, not
  // from `pkg`.
  const index = () => git(root, "show", ":pkg/a b.txt");

  expect((await unstaged()).hunks).toHaveLength(3);
  expect(await applyHunk("a b.txt", await unstaged(), 1, "stage", pkg)).toEqual(ok);
  expect(index()).toBe(`${lines({ 20: "-- twenty" })}\n`);
  expect(await applyHunk("a b.txt", await unstaged(), 1, "stage", pkg)).toEqual(ok);
  expect(index()).toBe(lines({ 20: "-- twenty", 40: "the end" }));
  expect(await applyHunk("a b.txt", await staged(), 0, "unstage", pkg)).toEqual(ok);
  expect(index()).toBe(lines({ 40: "the end" }));
  expect(await applyHunk("a b.txt", await unstaged(), 0, "discard", pkg)).toEqual(ok);
  expect(readFileSync(path.join(pkg, "a b.txt"), "utf8")).toBe(lines({ 20: "-- twenty", 40: "the end" }));
});

it("leaves a rename and a new mode alone", async () => {
  const root = createRepository(workspace, "renamed", { "old.txt": lines(), "run.sh": lines() });
  renameSync(path.join(root, "old.txt"), path.join(root, "new é.txt"));
  // Two changed lines of forty leave the texts alike enough for git to see a rename.
  writeFiles(root, { "new é.txt": lines({ 2: "two", 30: "thirty" }) });
  git(root, "add", "-A");
  const renamed = splitDiffHunks(await getStagedFileDiff("old.txt -> new é.txt", root));
  expect(renamed.hunks).toHaveLength(2);
  // The patch names the new file on both sides and has no rename in it, so the text goes back
  // while the index keeps the new name.
  expect(await applyHunk("old.txt -> new é.txt", renamed, 0, "unstage", root)).toEqual(ok);
  expect(git(root, "show", ":new é.txt")).toBe(lines({ 30: "thirty" }));
  expect(git(root, "ls-files")).not.toContain("old.txt");

  writeFiles(root, { "run.sh": lines({ 2: "two" }) });
  chmodSync(path.join(root, "run.sh"), 0o755);
  const script = splitDiffHunks(await getFileDiff("run.sh", root));
  expect(script.header).toContain("new mode 100755");
  expect(await applyHunk("run.sh", script, 0, "stage", root)).toEqual(ok);
  // patchOfHunk leaves out the mode lines, so the text is staged and the file stays not executable
  // in the index.
  expect(git(root, "ls-files", "-s", "run.sh")).toMatch(/^100644/);
  expect(git(root, "show", ":run.sh")).toBe(lines({ 2: "two" }));
});

it("refuses what has changed since it was shown, and what it can't hold", async () => {
  const root = createRepository(workspace, "stale", { "a.txt": lines(), "damaged.txt": "a\n" });
  // In UTF-8 the last letter is the bytes C3 A9. Cutting two bytes off takes A9 and the line end,
  // so the file ends in half a character.
  writeFiles(root, {
    "a.txt": lines({ 5: "five" }),
    "damaged.txt": Buffer.from("a\né è\n\xe9\n").subarray(0, -2),
  });
  const shown = splitDiffHunks(await getFileDiff("a.txt", root));
  writeFiles(root, { "a.txt": lines({ 5: "another five" }) });
  // With everything staged, the unstaged diff is empty and the part that was shown can't be found
  // again.
  git(root, "add", "-A");
  expect(await applyHunk("a.txt", shown, 0, "stage", root)).toMatchObject({
    ok: false,
    output: expect.stringContaining("has changed since it was shown"),
  });
  // Puts the index back to the commit and leaves the files alone, so damaged.txt has an unstaged
  // change again.
  git(root, "reset", "-q");
  const damaged = splitDiffHunks(await getFileDiff("damaged.txt", root));
  expect(await applyHunk("damaged.txt", damaged, 0, "stage", root)).toMatchObject({ ok: false });
});

// In shift_jis the second byte of 表, 能 and ソ is 5C, the same as a backslash, so bytes taken for
// ASCII would do harm here.
it.each([
  ["windows-1252", "Größe: 5 €"],
  ["shift_jis", "表示と能力のソート"],
  ["gbk", "你好,世界。这是一个测试文件"],
  ["windows-1251", "Привет, мир"],
])("stages one part of a text in %s, and takes back another", async (encoding, words) => {
  const file = (changes: Record<number, string>) =>
    Buffer.from(iconv.encode(lines(changes).replaceAll("\n", ` ${words}\n`), encoding));
  const root = createRepository(workspace, encoding, { "a.txt": file({}) });
  writeFiles(root, { "a.txt": file({ 1: "one", 20: "twenty" }) });
  const shown = splitDiffHunks(await getFileDiff("a.txt", root));
  expect(shown.hunks[0]).toContain(`+one ${words}`);
  expect(await applyHunk("a.txt", shown, 0, "stage", root)).toEqual(ok);
  // Without an encoding option this gives the raw bytes. Compared as decoded text, a wrong
  // encoding could go unnoticed.
  const staged = execFileSync("git", ["show", ":a.txt"], { cwd: root });
  expect(staged.equals(file({ 1: "one" }))).toBe(true);
  const rest = splitDiffHunks(await getFileDiff("a.txt", root));
  expect(await applyHunk("a.txt", rest, 0, "discard", root)).toEqual(ok);
  expect(readFileSync(path.join(root, "a.txt")).equals(file({ 1: "one" }))).toBe(true);
});

it("changes no other place in a file of alike blocks", async () => {
  // The added line stands between "c" and "d", so git's usual three lines of context on either
  // side are alike in all blocks. Only the line number tells which block is meant.
  const block = (name: string, more = "") => `"${name}": {\n a\n b\n c\n${more} d\n e\n f\n g\n},\n`;
  const form = (names: string, changed = "") =>
    [...names].map((name) => block(name, changed.includes(name) ? " required\n" : "")).join("");
  const root = createRepository(workspace, "alike", { "f.json": form("abcdefgh") });
  const file = path.join(root, "f.json");
  const hunks = async (read: typeof getFileDiff) => splitDiffHunks(await read("f.json", root));
  writeFiles(root, { "f.json": form("xabcdefgh", "d") });
  expect(await applyHunk("f.json", await hunks(getFileDiff), 1, "stage", root)).toEqual(ok);
  expect(git(root, "show", ":f.json")).toBe(form("abcdefgh", "d"));

  /** What a hunk says, done by hand: it names the place in both texts. */
  const exchange = (text: string, hunk: string, from: "-" | "+") => {
    const [, old, next] = /^@@ -(\d+)\S* \+(\d+)/.exec(hunk) ?? [];
    // One side of the hunk: the context and the lines with the given sign, without their first
    // character. The "\\ No newline" remark belongs to neither.
    const side = (sign: string) =>
      hunk
        .split("\n")
        .flatMap((line) =>
          /^[ +-]/.test(line) && " ".concat(sign).includes(line.charAt(0)) ? [line.slice(1)] : [],
        );
    const texts = text.split("\n");
    // From "-" the old lines are replaced at the old number, as staging does; from "+" the new
    // ones at the new number, as discarding does.
    texts.splice(Number(from === "-" ? old : next) - 1, side(from).length, ...side(from === "-" ? "+" : "-"));
    return texts.join("\n");
  };
  // First the blocks of the file, then those that get the extra line. The commit holds "abcdefgh"
  // throughout, so a missing letter is a removed block and "x", "y" or "z" an added one.
  const changes = [
    ["xabcdefgh", "bcd"],
    ["xyabcdefgh", "bdfh"],
    ["acdefgh", "ceg"],
    ["bcdxefgh", "cdf"],
    ["abcdefghxy", "ah"],
    ["xbydzfgh", "bdf"],
  ] as const;
  for (const [names, changed] of changes) {
    const text = form(names, changed);
    git(root, "reset", "-q");
    writeFiles(root, { "f.json": text });
    for (const [index, hunk] of (await hunks(getFileDiff)).hunks.entries()) {
      const where = `part ${index} of ${names}, ${changed}`;
      // The round before has discarded a part, so the whole change is written again.
      writeFiles(root, { "f.json": text });
      const shown = await hunks(getFileDiff);
      expect(await applyHunk("f.json", shown, index, "stage", root), where).toEqual(ok);
      expect(git(root, "show", ":f.json"), where).toBe(exchange(form("abcdefgh"), hunk, "-"));
      // Just one part was staged, hence index 0. Unstaging it brings the index back to the commit,
      // which is why `shown` still fits for the discard below.
      expect(await applyHunk("f.json", await hunks(getStagedFileDiff), 0, "unstage", root), where).toEqual(
        ok,
      );
      expect(git(root, "show", ":f.json"), where).toBe(form("abcdefgh"));
      expect(await applyHunk("f.json", shown, index, "discard", root), where).toEqual(ok);
      expect(readFileSync(file, "utf8"), where).toBe(exchange(text, hunk, "+"));
    }
  }
});
