// @vitest-environment jsdom
import { writeFileSync } from "node:fs";
import path from "node:path";
import type { editor } from "monaco-editor";
import { expect, it, vi } from "vitest";
import { loadTestCodeEditor } from "../../app/codeEditor/testing/codeEditor.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";

const { folder: root } = await openTestWorkspace();
const wrong = {
  message: "wrong",
  range: { start: { line: 0, character: 0 }, end: { line: 0, character: 4 } },
};
const lspDiagnostics = vi.fn().mockResolvedValueOnce(null).mockResolvedValue([wrong]);
vi.mock("../../services/orchestrator/languageServers.ts", async (original) => ({
  ...(await original<object>()),
  lspDiagnostics: () => lspDiagnostics(),
  onLspNews: () => () => {},
}));

it("finds the problems of a text that is open while its language server is being installed", async () => {
  writeFileSync(path.join(root, "lamp.py"), "lamp\n");
  const monaco = await loadTestCodeEditor();
  const { openDocument } = await import("../../app/documents/documents.ts");
  const { followServerProblems } = await import("./serverProblems.ts");
  const { model } = await openDocument({ root, path: "lamp.py" });
  const nothing = () => ({ dispose() {} });
  const widget = { getModel: () => model, onDidChangeModel: nothing, onDidChangeModelContent: nothing };
  const stop = followServerProblems(monaco, widget as unknown as editor.IStandaloneCodeEditor);
  const found = () => monaco.editor.getModelMarkers({ resource: model.uri }).map(({ message }) => message);
  await expect.poll(found).toEqual(["wrong"]);

  // Nor do they wait until nobody changes files any more.
  lspDiagnostics.mockResolvedValue([]);
  const working = setInterval(notifyWorkspaceChanged, 100);
  await expect.poll(found, { timeout: 5000 }).toEqual([]);
  clearInterval(working);
  stop();
});
