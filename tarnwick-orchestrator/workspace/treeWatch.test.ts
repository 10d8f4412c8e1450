import { cpSync, mkdirSync, mkdtempSync, renameSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { watchTree } from "./treeWatch.ts";

async function watch(root: string): Promise<Set<string>> {
  const told = new Set<string>();
  const stop = await watchTree(root, (_error, events) => {
    for (const event of events) told.add(event.path);
  });
  onTestFinished(stop);
  return told;
}

function newRoot(): string {
  const root = mkdtempSync(path.join(os.tmpdir(), "tarnwick-tree-"));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  return root;
}

test("each file in new folders is told, however soon it was there", async () => {
  const root = newRoot();
  const told = await watch(root);
  const files = Array.from({ length: 20 }, (_, index) => path.join(root, `made${index}`, "first.py"));
  for (const file of files) {
    mkdirSync(path.dirname(file));
    writeFileSync(file, "");
  }
  await expect.poll(() => files.filter((file) => !told.has(file))).toEqual([]);
});

test("whoever watches later hears of changes in all folders, too", async () => {
  const root = newRoot();
  const told = await watch(root);
  const deep = path.join(root, "a/b/c/d");
  mkdirSync(deep, { recursive: true });
  await expect.poll(() => told.has(deep)).toBe(true);
  const toldLater = await watch(root);
  const file = path.join(deep, "late.py");
  writeFileSync(file, "");
  await expect.poll(() => toldLater.has(file)).toBe(true);
});

test.each([
  { name: "deleted and made again", replace: (root: string) => rmSync(root, { recursive: true }) },
  { name: "moved away", replace: (root: string) => renameSync(root, `${root}.old`) },
  {
    name: "moved away with the one around it",
    replace: (root: string) => renameSync(path.dirname(root), `${path.dirname(root)}.old`),
  },
  {
    name: "a link, and leads elsewhere",
    replace(root: string) {
      rmSync(root);
      mkdirSync(`${root}.new`);
      symlinkSync(`${root}.new`, root);
    },
  },
])("a folder that was $name is followed on", async ({ name, replace }) => {
  const root = path.join(newRoot(), "all/shop");
  const place = name.startsWith("a link") ? `${root}.first` : root;
  mkdirSync(path.join(place, "lib"), { recursive: true });
  if (place !== root) symlinkSync(place, root);
  const told = await watch(root);
  replace(root);
  const file = path.join(root, "lib/new.py");
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, "");
  await expect.poll(() => [root, file].every((place) => told.has(place))).toBe(true);
  told.clear();
  writeFileSync(file, "changed");
  await expect.poll(() => told.has(file)).toBe(true);
});

test("a folder is followed on however often a copy takes its place while it is being deleted", async () => {
  const root = path.join(newRoot(), "shop");
  const file = path.join(root, "src/deep/a.py");
  for (const name of ["lib", "src/deep"]) mkdirSync(path.join(root, name), { recursive: true });
  writeFileSync(file, "");
  const told = await watch(root);
  for (let time = 0; time < 8; time++) {
    told.clear();
    cpSync(root, `${root}.new`, { recursive: true });
    renameSync(root, `${root}.old`);
    renameSync(`${root}.new`, root);
    rmSync(`${root}.old`, { recursive: true });
    await expect.poll(() => told.has(file)).toBe(true);
    told.clear();
    writeFileSync(file, `${time}`);
    await expect.poll(() => told.has(file)).toBe(true);
  }
});

test("a folder that was closed while it was being deleted is followed when it is opened again", async () => {
  const root = path.join(newRoot(), "shop");
  const files = ["lib/a.py", "src/deep/a.py"].map((name) => path.join(root, name));
  for (let time = 0; time < 8; time++) {
    for (const file of files) {
      mkdirSync(path.dirname(file), { recursive: true });
      writeFileSync(file, "");
    }
    const told = new Set<string>();
    const stop = await watchTree(root, (_error, events) => {
      for (const event of events) told.add(event.path);
    });
    for (const file of files) writeFileSync(file, `${time}`);
    await expect.poll(() => files.every((file) => told.has(file))).toBe(true);
    renameSync(root, `${root}.old`);
    rmSync(`${root}.old`, { recursive: true });
    stop();
  }
});
