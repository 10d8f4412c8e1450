// @vitest-environment jsdom
import { writeFileSync } from "node:fs";
import path from "node:path";
import { act, renderHook } from "@testing-library/react";
import type { editor } from "monaco-editor";
import { expect, it, onTestFinished, vi } from "vitest";
import { loadTestCodeEditor } from "../../app/codeEditor/testing/codeEditor.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";

/**
 * Both tests share this folder and the mocked answers; each opens a file of its own in it.
 */
const { folder: root } = await openTestWorkspace();
/**
 * The protocol counts from 0 and leaves the end out: characters 0 to 4 are the word "lamp".
 */
const wrong = {
  message: "wrong",
  range: { start: { line: 0, character: 0 }, end: { line: 0, character: 4 } },
};
/**
 * The first answer is null, as when no server is there. That sets a timer: unless news comes
 * sooner, the text is asked about again after 2000 ms and the usual delay of 500, and then the
 * problem is found.
 */
const lspDiagnostics = vi.fn().mockResolvedValueOnce(null).mockResolvedValue([wrong]);
vi.mock("../../services/orchestrator/languageServers.ts", async (original) => ({
  ...(await original<object>()),
  // The mock is hoisted above the constant, so the function may be looked up only when it is
  // called.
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
  // What following a text calls on a widget. Without a contribution, closing the problem's box is
  // skipped.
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

  // Problems are renewed while files go on changing.
  lspDiagnostics.mockResolvedValue([]);
  // At 100 ms these come faster than the delay of 500. If each of them started the delay anew, no
  // look would ever happen; a timer that already runs is left alone.
  const working = setInterval(notifyWorkspaceChanged, 100);
  await expect.poll(found, { timeout: 5000 }).toEqual([]);
  clearInterval(working);
  stop();
});

it("calls a result current only while the language server keeps up with the changes", async () => {
  const { widget, follow } = await openText("slow.py");
  const { useCheck } = await import("./checkedTexts.ts");
  const { WaitingError } = await import("../../services/orchestrator/languageServers.ts");
  const { result } = renderHook(() => useCheck(widget));
  // Only after the text is open, since opening it does real work with files.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const after = async (ms: number) => {
    await act(() => vi.advanceTimersByTimeAsync(ms));
    return result.current;
  };
  const answerAfter = (ms: number, answer: () => unknown) =>
    lspDiagnostics.mockImplementation(async () => {
      await new Promise((resolve) => setTimeout(resolve, ms));
      return answer();
    });
  answerAfter(300, () => []);
  const stop = follow();
  // The first look starts without delay and is answered at 300 ms.
  expect(await after(500)).toBe("done");
  // Whatever is found quickly takes the place of what was known, without a word.
  notifyWorkspaceChanged();
  // The look starts at 500 ms and is answered at 800, well before it would be called slow at 2000,
  // so the old result stands throughout.
  for (let waited = 0; waited < 3000; waited += 100) expect(await after(100)).toBe("done");

  answerAfter(4000, () => []);
  notifyWorkspaceChanged();
  // Asked at 500 ms, the server would answer at 4500; at 2000 the look counts as slow.
  expect(await after(2100)).toBe("running");
  // What comes now is about an older state.
  notifyWorkspaceChanged();
  // At 5600 ms the first answer is in, but a newer look has been wanted since 2600, so it doesn't
  // count as done. The next answer comes at about 8500.
  expect(await after(3500)).toBe("running");
  expect(await after(4000)).toBe("done");

  answerAfter(10_000, () => Promise.reject(new WaitingError(true)));
  notifyWorkspaceChanged();
  // The refusal arrives at 10,500 ms and says that the server hangs.
  expect(await after(11_000)).toBe("stuck");
  // Asking again, from about 13,000 ms on, must not turn "stuck" into "running".
  expect(await after(9000)).toBe("stuck");
  answerAfter(300, () => []);
  // The question already under way still fails after its 10,000 ms; the one after it gets the
  // quick answer.
  expect(await after(8000)).toBe("done");
  stop();

  // Who comes back to the text gets no result from before.
  answerAfter(300, () => []);
  const stopAgain = follow();
  // Following starts by clearing the noted result, and the answer takes 300 ms.
  expect(await after(100)).toBeUndefined();
  expect(await after(400)).toBe("done");
  stopAgain();
});
