/*
 * Checks that a checkpoint is still made when one file can't be read, that it reports this file as
 * left out, and that restoring brings back the others.
 */
import { chmodSync, readFileSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { createRepository, git, startTestWorkspace, writeFiles } from "../testing/localService.ts";
import { createCheckpoint, restoreCheckpoint } from "./checkpoints.ts";

const NOBODY = 65534;

it("a checkpoint holds all that the user can read", async () => {
  // Nothing is closed to root. The process ends with this file.
  if (process.getuid?.() === 0) {
    // This has to come before the workspace is made, so that its files belong to the user the test
    // then runs as.
    process.setuid?.(NOBODY);
    // Root's own folder for such files may be closed to others.
    process.env.TMPDIR = "/tmp";
  }
  const workspace = await startTestWorkspace();
  const root = createRepository(workspace, "shared", { "a.txt": "a\n" });
  writeFiles(root, { "a.txt": "mine\n", "new.txt": "new\n", "server.key": "secret" });
  // Mode 0 closes the file to its owner too; "secret" makes the 6 bytes reported below.
  chmodSync(path.join(root, "server.key"), 0);
  const checkpoint = await createCheckpoint("readable", root);
  expect(checkpoint?.leftOut).toEqual({ files: 1, bytes: 6 });
  writeFiles(root, { "a.txt": "agent\n", "new.txt": "agent\n" });
  expect(await restoreCheckpoint(checkpoint?.ref ?? "", root)).toMatchObject({ ok: true });
  expect(readFileSync(path.join(root, "new.txt"), "utf8")).toBe("new\n");
  expect(git(root, "status", "--porcelain")).toBe(" M a.txt\n?? new.txt\n?? server.key\n");
  await workspace.close();
});
