/*
 * Prepares and applies edits on files on disk, in a repository made for the test. The workspace
 * root is shared state: the test sets it before it prepares anything, and it is cleared at the
 * end, before the workspace closes.
 */
import { readFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import {
  createRepository,
  startTestWorkspace,
  type TestWorkspace,
  writeFiles,
} from "../../services/testing/localService.ts";
import { setWorkspaceRoot } from "../../services/workspace/root.ts";
import { applyComposerFile, prepareComposerEdits } from "./composerEdits.ts";

let workspace: TestWorkspace;
beforeAll(async () => {
  workspace = await startTestWorkspace();
});
afterAll(async () => {
  setWorkspaceRoot(null);
  await workspace.close();
});

test("applies an answer's files, but over nothing that was written since they were shown", async () => {
  const root = createRepository(workspace, "answer", { "a.txt": "1\n", "b.txt": "1\n" });
  setWorkspaceRoot(root);
  const names = ["a.txt", "b.txt", "new.txt"];
  const edits = await prepareComposerEdits(names.map((name) => ({ path: name, content: "2\n" })));
  // Comes between preparing and applying, so the prepared edit for b.txt still has "1\n" as its
  // old text.
  writeFiles(root, { "b.txt": "an agent's\n" });
  // One of the three is meant to fail, and allSettled still waits for the others and reports each.
  const results = await Promise.allSettled(edits.map(applyComposerFile));
  expect(results.map(({ status }) => status)).toEqual(["fulfilled", "rejected", "fulfilled"]);
  const texts = names.map((name) => readFileSync(path.join(root, name), "utf8"));
  expect(texts).toEqual(["2\n", "an agent's\n", "2\n"]);
});
