import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { watchTree } from "./treeWatch.ts";

test("each file in new folders is told, however soon it was there", async () => {
  const root = mkdtempSync(path.join(os.tmpdir(), "tarnwick-tree-"));
  const told = new Set<string>();
  const stop = await watchTree(root, (_error, events) => {
    for (const event of events) told.add(event.path);
  });
  onTestFinished(() => {
    stop();
    rmSync(root, { recursive: true, force: true });
  });
  const files = Array.from({ length: 20 }, (_, index) => path.join(root, `made${index}`, "first.py"));
  for (const file of files) {
    mkdirSync(path.dirname(file));
    writeFileSync(file, "");
  }
  await expect.poll(() => files.filter((file) => !told.has(file))).toEqual([]);
});
