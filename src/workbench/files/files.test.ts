/*
 * Tests the parts of the file tree that need no rendering. The row tests pass hand-made maps and
 * sets to `treeRows`, and the last test passes plain places to `placesAfterMove`; neither touches
 * the disk. The file operations run real commands through a test service, in one folder whose
 * contents build up step by step, so the order of the steps within that test matters.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import {
  startTestService,
  type TestFolders,
  testFolders,
} from "../../../tarnwick-orchestrator/testing/testService.ts";
import { placesAfterMove } from "../../app/documents/fileMoves.ts";
import type { TreeEntry } from "../../lib/orchestratorApi.ts";
import { registerRoot, setOrchestratorOverride } from "../../services/orchestrator/index.ts";
import { createFile, deleteEntry, pasteEntry, renameEntry } from "./fileOperations.ts";
import { folderKey, toggleFolder, treeRows } from "./treeRows.ts";

/**
 * Only the path is given; the name is its last part, as in "src/lib" and "lib".
 */
const entry = (at: string, is_dir = false): TreeEntry => ({ path: at, name: path.basename(at), is_dir });

it("shows open folders with what is in them, and forgets what was open in a closed one", () => {
  const key = (at: string) => folderKey({ root: "/r", path: at });
  const state = {
    roots: [{ root: "/r", name: "r" }],
    contents: new Map([
      [key(""), { entries: [entry("src", true), entry(".git", true), entry("a.md")] }],
      [key("src"), { entries: [entry("src/lib", true)] }],
    ]),
    open: new Set([key(""), key("src"), key("src/lib")]),
    excludes: new Set([".git"]),
  };
  // Entries are listed by path and all other rows by kind, so a "loading" row shows up between the
  // paths where it stands.
  const names = (open: ReadonlySet<string>) =>
    treeRows({ ...state, open }).map((row) => (row.kind === "entry" ? row.entry.path : row.kind));
  // "src/lib" is open but has no contents in the map, hence the "loading" below it. ".git" is
  // excluded, and a single root gets no heading row.
  expect(names(state.open)).toEqual(["src", "src/lib", "loading", "a.md"]);
  const closed = toggleFolder(state.open, key("src"));
  expect(names(closed)).toEqual(["src", "a.md"]);
  // Closing "src" also dropped the key of "src/lib", so after opening "src" again its subfolder is
  // closed and no "loading" follows it.
  expect(names(toggleFolder(closed, key("src")))).toEqual(["src", "src/lib", "a.md"]);
  // With a second root each one gets a heading. "/s" isn't open, so it adds its heading and
  // nothing else.
  const two = treeRows({ ...state, roots: [...state.roots, { root: "/s", name: "s" }] });
  expect(two.filter(({ kind }) => kind === "root")).toHaveLength(2);
});

let folders: TestFolders;
let stop: () => Promise<void>;
// The service needs the folders, and the root can be registered with it only after the override is
// set.
beforeAll(async () => {
  folders = testFolders();
  const service = await startTestService(folders);
  stop = service.stop;
  setOrchestratorOverride(service.client.base);
  await registerRoot(folders.root);
});
afterAll(async () => {
  setOrchestratorOverride(null);
  await stop();
  folders.remove();
});

it("changes files by any name, and writes over none", async () => {
  const { root } = folders;
  const read = (name: string) => readFileSync(path.join(root, name), "utf8");
  // A leading dash and a quote in one name: the commands must neither take it for an option nor
  // break their quoting on it.
  mkdirSync(path.join(root, "-it's"));
  const folder = entry("-it's", true);
  expect(await createFile(folder, root, "a b.txt")).toBe("-it's/a b.txt");
  // A roundabout way to the same file answers the same short path, so the file can't be open under
  // two names.
  expect(await createFile(folder, root, "../-it's/./a b.txt")).toBe("-it's/a b.txt");
  // From "-it's" the name ".." leads to the root itself, which is no place for a new file.
  await expect(createFile(folder, root, "..")).rejects.toThrow(".. leads out of the folder.");
  writeFileSync(path.join(root, "one"), "1");
  writeFileSync(path.join(root, "two"), "2");

  await expect(renameEntry(entry("one"), root, "two")).rejects.toThrow("exists already");
  // A refused rename must leave both files with their own contents.
  expect([read("one"), read("two")]).toEqual(["1", "2"]);
  await pasteEntry({ path: "one", name: "one", root, op: "copy" }, folder, root);
  // The copy has taken the name "one" in the folder, so moving the original there is refused and
  // the original stays.
  await expect(pasteEntry({ path: "one", name: "one", root, op: "cut" }, folder, root)).rejects.toThrow();
  expect([read("one"), read("-it's/one")]).toEqual(["1", "1"]);
  // The target would be "-it's/-it's", which lies below the source; this is refused before any
  // command runs.
  const itself = { path: "-it's", name: "-it's", root, op: "copy" } as const;
  await expect(pasteEntry(itself, folder, root)).rejects.toThrow("-it's can't be put into itself.");
  expect(readdirSync(path.join(root, "-it's")).sort()).toEqual(["a b.txt", "one"]);
  // Here the dash begins the new name instead of the old one.
  await renameEntry(entry("one"), root, "-three");
  await deleteEntry(entry("-it's", true), root);
  expect(readdirSync(root).sort()).toEqual(["-three", "two"]);
});

it("open files go along when they, or a folder above them, are renamed, and close when they are deleted", () => {
  // The first two places are the same file seen from two roots. The third is in a sibling folder
  // whose name merely begins with "src", so it must not be taken for a part of "/r/src".
  const places = [
    { root: "/r", path: "src/a.ts" },
    { root: "/r/src", path: "a.ts" },
    { root: "/r", path: "src2/a.ts" },
  ];
  const after = (from: string, to: string | null) =>
    placesAfterMove(places, { from, to }).map(({ root, path }) => `${root}:${path}`);
  // For the first place the path changes, for the second the root itself, and the sibling stays as
  // it was.
  expect(after("/r/src", "/r/lib")).toEqual(["/r:lib/a.ts", "/r/lib:a.ts", "/r:src2/a.ts"]);
  // Null as the target means deleted: both views of the file go.
  expect(after("/r/src/a.ts", null)).toEqual(["/r:src2/a.ts"]);
});
