// @vitest-environment jsdom
import { writeFileSync } from "node:fs";
import path from "node:path";
import { act, renderHook } from "@testing-library/react";
import type { editor } from "monaco-editor";
import { expect, it, onTestFinished, vi } from "vitest";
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

async function openText(name: string) {
  writeFileSync(path.join(root, name), "lamp\n");
  const monaco = await loadTestCodeEditor();
  const { openDocument } = await import("../../app/documents/documents.ts");
  const { followServerProblems } = await import("./serverProblems.ts");
  const { model } = await openDocument({ root, path: name });
  const nothing = () => ({ dispose() {} });
  const shown = {
    getModel: () => model,
    getContribution: () => null,
    onDidChangeModel: nothing,
    onDidChangeModelContent: nothing,
  };
  const widget = shown as unknown as editor.IStandaloneCodeEditor;
  return { monaco, model, widget, follow: () => followServerProblems(monaco, widget) };
}

it("finds the problems of a text that is open while its language server is being installed", async () => {
  const { monaco, model, follow } = await openText("lamp.py");
  const stop = follow();
  const found = () => monaco.editor.getModelMarkers({ resource: model.uri }).map(({ message }) => message);
  await expect.poll(found).toEqual(["wrong"]);

  // Nor do they wait until nobody changes files any more.
  lspDiagnostics.mockResolvedValue([]);
  const working = setInterval(notifyWorkspaceChanged, 100);
  await expect.poll(found, { timeout: 5000 }).toEqual([]);
  clearInterval(working);
  stop();
});

it("no longer calls a text checked when its language server has fallen silent", async () => {
  const { widget, follow } = await openText("silent.py");
  const { useIsChecked } = await import("./checkedTexts.ts");
  const { result } = renderHook(() => useIsChecked(widget));
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  lspDiagnostics.mockResolvedValue([]);
  const stop = follow();
  await act(() => vi.advanceTimersByTimeAsync(20_000));
  expect(result.current).toBe(true);
  lspDiagnostics.mockReturnValue(new Promise(() => {}));
  notifyWorkspaceChanged();
  await act(() => vi.advanceTimersByTimeAsync(5000));
  expect(result.current).toBe(true);
  await act(() => vi.advanceTimersByTimeAsync(10_000));
  expect(result.current).toBe(false);
  stop();
});
