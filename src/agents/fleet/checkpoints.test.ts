/*
 * Checks that checkpointTurn reports a failed snapshot as a remark instead of throwing, and gives
 * the same remark for a folder just once.
 */
import { expect, it } from "vitest";
import { createRepository, writeFiles } from "../../services/testing/localService.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import { trustRoot } from "../../services/workspace/folderTrust.ts";
import type { SessionHead } from "../types.ts";
import { checkpointTurn } from "./checkpoints.ts";

const workspace = await openTestWorkspace();

it("says once that the files can't be kept", async () => {
  const root = createRepository(workspace, "broken", { "a.txt": "a\n" });
  trustRoot(root);
  // The broken index makes the snapshot fail. The root is trusted beforehand because
  // checkpointTurn otherwise returns early with an empty remark.
  writeFiles(root, { ".git/index": "broken" });
  const checkpoint = () => checkpointTurn({ id: "thread", title: "Go on" } as SessionHead, root, 0);
  expect(await checkpoint()).toEqual({
    ref: null,
    remark: expect.stringContaining("There is no checkpoint of this moment."),
  });
  expect(await checkpoint()).toEqual({ ref: null, remark: "" });
});
