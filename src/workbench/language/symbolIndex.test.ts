import { afterAll, beforeAll, expect, it } from "vitest";
import { startTestWorkspace, type TestWorkspace, writeFiles } from "../../services/testing/localService.ts";
import { setWorkspaceRoot } from "../../services/workspace/index.ts";
import { findSymbolDefinition } from "./symbolIndex.ts";

let workspace: TestWorkspace;
beforeAll(async () => {
  workspace = await startTestWorkspace();
  setWorkspaceRoot(workspace.folder);
});
afterAll(async () => {
  setWorkspaceRoot("");
  await workspace.close();
});

it("finds where a name is defined, in however many files, another file's first", async () => {
  const others = Array.from({ length: 900 }, (_, n) => [`a/file${n}.rb`, "turn_on\n"]);
  writeFiles(workspace.folder, {
    ...Object.fromEntries(others),
    "deep/er/lamp.rb": "class Lamp\n  def turn_on(level)\n  end\nend\n",
    "main.rb": "def turn_on()\nend\n",
    "notes.md": "def turn_on(x)\n",
  });
  expect(await findSymbolDefinition("turn_on", "main.rb")).toMatchObject({
    path: "deep/er/lamp.rb",
    lineNo: 2,
  });
  expect(await findSymbolDefinition("turn_on", "deep/er/lamp.rb")).toMatchObject({ path: "main.rb" });
  expect(await findSymbolDefinition("turn", "main.rb")).toBeUndefined();
});
