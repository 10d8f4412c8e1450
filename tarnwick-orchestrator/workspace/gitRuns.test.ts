/*
 * Asks quietGit at once for many blobs and for two things that must fail, then checks that each
 * caller gets its own bytes or error although this process starts only one other.
 */
import { randomBytes } from "node:crypto";
import { subscribe, unsubscribe } from "node:diagnostics_channel";
import { mkdirSync, writeFileSync } from "node:fs";
import { expect, onTestFinished, test } from "vitest";
import { file, git, root, withFolder } from "../changes/testing/folder.ts";
import { noteTrusted } from "./gitLooks.ts";
import { quietGit } from "./quietGit.ts";

withFolder();

test("what is asked of git at one moment takes one start, and each gets its own answer", async () => {
  // Unquoted, a shell would expand $HOME and run what stands between the backticks.
  const folder = file("it's $HOME\n`here`");
  mkdirSync(folder);
  // More than a pipe holds.
  const contents = Array.from({ length: 21 }, (_, index) => randomBytes(index % 2 ? 300_000 : index));
  // File 0 is empty, so an answer without any bytes has to arrive too.
  for (const [index, content] of contents.entries()) writeFileSync(`${folder}/${index}'`, content);
  git("add", "-A");
  noteTrusted(root);
  const starts: unknown[] = [];
  const note = (start: unknown) => void starts.push(start);
  // Subscribed after the setup, whose own starts would otherwise count.
  subscribe("child_process", note);
  onTestFinished(() => void unsubscribe("child_process", note));
  const reads = contents.map((_, index) => quietGit(folder, ["cat-file", "blob", `:./${index}'`]));
  const missing = quietGit(root, ["cat-file", "blob", ":none"]);
  const gone = quietGit(file("gone"), ["status"]);
  await expect(missing).rejects.toThrow("'none' does not exist");
  await expect(gone).rejects.toThrow("gone");
  expect((await Promise.all(reads)).map((read, index) => read.equals(contents[index] as Buffer))).toEqual(
    contents.map(() => true),
  );
  // 21 reads and two failures: 23 calls share it.
  expect(starts.length).toBe(1);
});
