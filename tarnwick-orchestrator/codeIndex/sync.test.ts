import { mkdirSync, mkdtempSync, readdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, expect, it } from "vitest";
import type { IndexCalls } from "./indexCalls.ts";
import { FolderIndex } from "./sync.ts";

const root = mkdtempSync(path.join(tmpdir(), "index-"));
afterAll(() => rmSync(root, { recursive: true, force: true }));

const write = (name: string, text: string) => {
  mkdirSync(path.dirname(path.join(root, name)), { recursive: true });
  writeFileSync(path.join(root, name), text);
};

/** The cloud's side: texts by path. */
const held = new Map<string, { text: string; hash: string }[]>();
let isAway = false;
let sent = 0;
const calls: IndexCalls = {
  files: async () => [...held].map(([path, chunks]) => ({ path, hashes: chunks.map(({ hash }) => hash) })),
  async upload(chunks) {
    if (isAway) throw new Error("away");
    sent += chunks.length;
    for (const { path, chunk_idx, content, content_hash } of chunks) {
      const chunksOfFile = held.get(path) ?? [];
      chunksOfFile[chunk_idx] = { text: content, hash: content_hash };
      held.set(path, chunksOfFile);
    }
  },
  async cut(files) {
    // As the calls define it: 0 forgets the file, any other number keeps that many chunks from the
    // start.
    for (const { path, chunks } of files)
      if (chunks === 0) held.delete(path);
      else held.get(path)?.splice(chunks);
  },
};
let listings = 0;
const list = async () => {
  listings++;
  return readdirSync(root, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => path.relative(root, path.join(entry.parentPath, entry.name)));
};

it("sends what has changed, forgets what is gone, and looks no further than it must", async () => {
  write("src/pay.ts", `pay\n${"more\n".repeat(60)}refund\n`);
  write("src/cart.ts", "basket");
  write("photo.png", "no text");
  const index = await FolderIndex.open(root, calls, list);
  // The upload throws before any stamp is stored, so the next sync sends all three chunks: two of
  // pay.ts, one of cart.ts.
  isAway = true;
  await expect(index.sync(null)).rejects.toThrow("away");
  isAway = false;
  await index.sync(null);
  expect([sent, [...held.keys()].sort()]).toEqual([3, ["src/cart.ts", "src/pay.ts"]]);

  listings = 0;
  write("src/pay.ts", "pay all\n");
  write("src/cart.ts", "a larger basket, of which nobody was told");
  // A path already known needs no listing. One new chunk makes `sent` 4, and the cut shortens
  // pay.ts from two chunks to one.
  await index.sync(new Set(["src/pay.ts"]));
  expect([sent, listings, held.get("src/pay.ts")?.length]).toEqual([4, 0, 1]);

  rmSync(path.join(root, "src/cart.ts"));
  write("new/a.ts", "one");
  // "new" is no known file, so the folder is listed, which finds new/a.ts.
  await index.sync(new Set(["src/cart.ts", "new"]));
  expect([...held.keys()].sort()).toEqual(["new/a.ts", "src/pay.ts"]);

  // Only the folder is named when another takes its place.
  write("other/a.ts", "another");
  rmSync(path.join(root, "new"), { recursive: true });
  renameSync(path.join(root, "other"), path.join(root, "new"));
  // new/a.ts has a stamp, but its parent "new" is among the changes, so it is looked at again; 3
  // bytes against 7 make the stamps differ.
  await index.sync(new Set(["new", "other"]));
  expect(held.get("new/a.ts")?.[0]?.text).toBe("another");

  sent = 0;
  // A fresh instance has no stamps and reads every file, yet equal hashes leave nothing to upload.
  await (await FolderIndex.open(root, calls, list)).sync(null);
  expect(sent).toBe(0);
});
