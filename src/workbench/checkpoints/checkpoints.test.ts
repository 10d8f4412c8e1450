/*
 * Runs the checkpoint functions against real git repositories in a temporary test workspace, and
 * against made-up roots where git has no part. Most cases save a state, change the files, restore
 * and then compare what is on the disk. Stored checkpoints are shared by all tests of the file, so
 * each test uses a root of its own and looks only at that root's list. The age text is checked
 * separately with a fixed clock.
 */
import { readFileSync, rmSync } from "node:fs";
import path from "node:path";
import { expect, it, test } from "vitest";
import { createRepository, git, writeFiles } from "../../services/testing/localService.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import {
  allCheckpoints,
  type CheckpointFile,
  checkpointAge,
  removeWorkspaceCheckpoint,
  restoreWorkspaceCheckpoint,
  saveCheckpoint,
} from "./workspaceCheckpoints.ts";

const workspace = await openTestWorkspace();

/**
 * Plays the editor's part: the present text of a file is simply what the disk holds.
 */
const present = async (files: readonly CheckpointFile[]) =>
  files.map((file) => ({ ...file, content: readFileSync(path.join(file.root, file.path), "utf8") }));

test("a clean tree comes back after an agent has committed its work, and so does that work", async () => {
  const root = createRepository(workspace, "project", { "open.ts": "1\n", "closed.ts": "1\n" });
  const read = () => ["open.ts", "closed.ts"].map((name) => readFileSync(path.join(root, name), "utf8"));
  const open = [{ path: "open.ts", content: "unsaved\n", root }];
  // The blank name must turn into “Snapshot …”, and the copy under another root must be dropped,
  // which the `files: open` check below proves.
  await saveCheckpoint(" ", root, [...open, { ...open[0], root: "/other" } as CheckpointFile], true);
  const [made] = await allCheckpoints(root);
  expect(made).toMatchObject({ fullTree: true, files: open });
  expect(made?.name).toMatch(/^Snapshot /);

  writeFiles(root, { "open.ts": "2\n", "closed.ts": "2\n" });
  git(root, "commit", "-qam", "agent");
  await restoreWorkspaceCheckpoint(made?.id ?? "", root, present);
  // The open file returns with its unsaved text, which git never had, and the closed one with the
  // content of the commit that was HEAD at the save.
  expect(read()).toEqual(["unsaved\n", "1\n"]);

  // The list is newest first, so its head is now the checkpoint that the restore made of the
  // agent's state.
  const [before] = await allCheckpoints(root);
  await restoreWorkspaceCheckpoint(before?.id ?? "", root, present);
  expect(read()).toEqual(["2\n", "2\n"]);
  await expect(restoreWorkspaceCheckpoint("cp-0", root, present)).rejects.toThrow("exist");
});

it("keeps all that a restore overwrites, however much is new, and tells what a checkpoint lacks", async () => {
  const root = createRepository(workspace, "many", { ".gitignore": "ignored.txt\n", "a.txt": "a\n" });
  const novel = () => readFileSync(path.join(root, "novel.txt"), "utf8");
  // `place` is a file here and a folder after the next write, so the restore has to replace one
  // with the other, in both directions.
  writeFiles(root, { "novel.txt": "v1", place: "a file" });
  await saveCheckpoint("Alpha", root, [], true);
  rmSync(path.join(root, "place"));
  const many = Object.fromEntries(Array.from({ length: 5100 }, (_, n) => [`modules/${n}.js`, `${n}`]));
  writeFiles(root, { ...many, "novel.txt": "v2", "place/inside.txt": "mine" });
  const alpha = (await allCheckpoints(root)).find(({ name }) => name === "Alpha");
  await restoreWorkspaceCheckpoint(alpha?.id ?? "", root, present);
  expect(novel()).toBe("v1");
  const [before] = await allCheckpoints(root);
  // The 5100 modules are too many to record, but `novel.txt` and `place/inside.txt` must not be
  // among those left out, because restoring Alpha overwrites them.
  expect(before).toMatchObject({ name: "Before “Alpha”", leftOut: { files: 5100 } });
  await restoreWorkspaceCheckpoint(before?.id ?? "", root, present);
  expect([novel(), readFileSync(path.join(root, "place/inside.txt"), "utf8")]).toEqual(["v2", "mine"]);
  // An ordinary save has no restore to protect, so the two files are left out with the rest: 5100
  // + 2.
  expect(await saveCheckpoint("Beta", root, [], true)).toMatchObject({ leftOut: { files: 5102 } });
});

it("brings a deleted one back with what git keeps for it", async () => {
  const root = createRepository(workspace, "deleted", { "a.txt": "a\n" });
  writeFiles(root, { "a.txt": "work\n" });
  const { id } = await saveCheckpoint("Work", root, [], true);
  const bringBack = await removeWorkspaceCheckpoint(id, root);
  // Both halves must be gone: the entry in the list and the ref that git kept for it.
  expect([await allCheckpoints(root), git(root, "for-each-ref", "refs/tarnwick")]).toEqual([[], ""]);
  await bringBack();
  // Undoes the edit first; otherwise the last check would pass even if the restore did nothing.
  writeFiles(root, { "a.txt": "a\n" });
  await restoreWorkspaceCheckpoint(id, root, present);
  expect(readFileSync(path.join(root, "a.txt"), "utf8")).toBe("work\n");
});

it("restores open files of a folder that isn't on a disk", async () => {
  const root = "github://ada/engine";
  // Such a root has no git, so nothing is recorded but the open files. The test passes if none of
  // the three calls rejects.
  const { id } = await saveCheckpoint("Remote", root, [], false);
  await restoreWorkspaceCheckpoint(id, root, async () => []);
  await removeWorkspaceCheckpoint(id, root);
});

it("restores nothing during a merge", async () => {
  const root = createRepository(workspace, "merge", { "x.txt": "1\n" });
  git(root, "checkout", "-qb", "other");
  writeFiles(root, { "x.txt": "2\n" });
  git(root, "commit", "-qam", "two");
  git(root, "checkout", "-q", "main");
  writeFiles(root, { "x.txt": "3\n" });
  git(root, "commit", "-qam", "three");
  // Git ends a conflicting merge with a failure, which the helper throws; the repository is now in
  // the middle of the merge.
  expect(() => git(root, "merge", "other")).toThrow();
  await saveCheckpoint("Conflict", root, [], true);
  const [made] = await allCheckpoints(root);
  await expect(restoreWorkspaceCheckpoint(made?.id ?? "", root, present)).rejects.toThrow(
    "merge is under way",
  );
  // `UU` means changed on both sides and still unresolved: the refused restore has left the
  // conflict as it was.
  expect(git(root, "status", "--porcelain")).toBe("UU x.txt\n");
});

it("keeps 25 in all, and deletes only those of the folder", async () => {
  // 27 saves are more than the limit, so they also push out whatever earlier tests have stored.
  // Names 0 and 1 fall out and 2 to 26 remain.
  for (let count = 0; count < 27; count++) await saveCheckpoint(`${count}`, "/a", [], false);
  const all = await allCheckpoints("/a");
  expect([all.length, all[0]?.name]).toEqual([25, "26"]);
  // The id is real but belongs to “/a”; asked for under “/b” it isn't found, and nothing may be
  // deleted.
  await removeWorkspaceCheckpoint(all[0]?.id ?? "", "/b");
  expect(await allCheckpoints("/a")).toHaveLength(25);
  await removeWorkspaceCheckpoint(all[0]?.id ?? "", "/a");
  expect(await allCheckpoints("/a")).toHaveLength(24);
});

test.each([
  [59, "59s ago"],
  [61, "1m ago"],
  [7200, "2h ago"],
])("%i seconds read %s", (seconds, text) => {
  // Created at 0 with the present passed in, so the result doesn't hang on the clock; 61 seconds
  // show that the rest is dropped.
  expect(checkpointAge(0, seconds * 1000)).toBe(text);
});
