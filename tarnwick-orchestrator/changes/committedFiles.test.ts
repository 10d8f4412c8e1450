/*
 * Builds a small repository in a temporary folder, commits it, and compares what `readCommitted`
 * returns with the bytes and modes on disk. Files are first asked for together and then one alone,
 * so both ways of reading through git are covered.
 */
import { execFileSync } from "node:child_process";
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, test } from "vitest";
import { readCommitted } from "./committedFiles.ts";

test("files that are asked for at once are as a checkout makes them", async () => {
  const top = mkdtempSync(path.join(tmpdir(), "committed-"));
  const git = (...args: string[]) =>
    execFileSync("git", ["-c", "user.name=A", "-c", "user.email=a@b.c", ...args], { cwd: top });
  const folder = path.join(top, "in side");
  mkdirSync(folder);
  const texts: Record<string, string | Buffer> = {
    "crlf.txt": "one\r\ntwo\r\n",
    "plain.md": "one\ntwo",
    empty: "",
    "ünï code.txt": "é\r\n",
    "line\nbreak.txt": "1\r\n",
    "bytes.bin": Buffer.from([0, 10, 255, 13, 10]),
    "run.sh": "#!/bin/sh\n",
  };
  git("init", "-q");
  // By its place in the repository, not in the folder.
  writeFileSync(path.join(top, ".gitattributes"), "/in?side/*.txt text eol=crlf\n");
  for (const [name, text] of Object.entries(texts)) writeFileSync(path.join(folder, name), text);
  chmodSync(path.join(folder, "run.sh"), 0o755);
  symlinkSync("plain.md", path.join(folder, "link"));
  // Under `eol=crlf` git stores the .txt files with bare line feeds: crlf.txt has 10 bytes here
  // but 8 in its blob, so content read without git's filters would not match.
  git("add", "-A");
  git("commit", "-qm", "all");
  const read = (name: string) => readCommitted(folder, "HEAD", path.join(folder, name));

  const names = Object.keys(texts);
  // These calls start before any promise callback runs, so they share one listing; the link and
  // the name with a line break are still read singly.
  const together = await Promise.all([...names, "link", "missing"].map(read));
  // Latin1 maps each byte to one character, so bytes.bin is compared exactly too.
  expect(together.map((file) => file?.content.toString("latin1"))).toEqual([
    ...names.map((name) => readFileSync(path.join(folder, name), "latin1")),
    "plain.md",
    undefined,
  ]);
  expect(together.slice(-3).map((file) => file?.mode)).toEqual(["100755", "120000", undefined]);
  expect(await read("crlf.txt")).toEqual(together[0]);
  rmSync(top, { recursive: true });
});
