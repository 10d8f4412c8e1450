// @vitest-environment jsdom
import { readFileSync } from "node:fs";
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

const present = async (files: readonly CheckpointFile[]) =>
  files.map((file) => ({ ...file, content: readFileSync(path.join(file.root, file.path), "utf8") }));

test("a clean tree comes back after an agent has committed its work, and so does that work", async () => {
  const root = createRepository(workspace, "project", { "open.ts": "1\n", "closed.ts": "1\n" });
  const read = () => ["open.ts", "closed.ts"].map((name) => readFileSync(path.join(root, name), "utf8"));
  const open = [{ path: "open.ts", content: "unsaved\n", root }];
  await saveCheckpoint(" ", root, [...open, { ...open[0], root: "/other" } as CheckpointFile], true);
  const [made] = await allCheckpoints(root);
  expect(made).toMatchObject({ fullTree: true, files: open });
  expect(made?.name).toMatch(/^Snapshot /);

  writeFiles(root, { "open.ts": "2\n", "closed.ts": "2\n" });
  git(root, "commit", "-qam", "agent");
  await restoreWorkspaceCheckpoint(made?.id ?? "", root, present);
  expect(read()).toEqual(["unsaved\n", "1\n"]);

  const [before] = await allCheckpoints(root);
  await restoreWorkspaceCheckpoint(before?.id ?? "", root, present);
  expect(read()).toEqual(["2\n", "2\n"]);
  await expect(restoreWorkspaceCheckpoint("cp-0", root, present)).rejects.toThrow("exist");
});

it("keeps 25 in all, and deletes only those of the folder", async () => {
  for (let count = 0; count < 27; count++) await saveCheckpoint(`${count}`, "/a", [], false);
  const all = await allCheckpoints("/a");
  expect([all.length, all[0]?.name]).toEqual([25, "26"]);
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
  expect(checkpointAge(0, seconds * 1000)).toBe(text);
});
