/** What the language server finds wrong in the shown text, marked in it and listed with its other problems. */
import type { editor } from "monaco-editor";
import type { Diagnostic } from "vscode-languageserver-protocol";
import type { CodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import { onUnsavedTextsChange } from "../../app/documents/unsavedTexts.ts";
import { onceMore } from "../../lib/onceMore.ts";
import {
  lspDiagnostics,
  onLspNews,
  SERVED_LANGUAGES,
  type WaitingError,
} from "../../services/orchestrator/languageServers.ts";
import { isVirtualRoot } from "../../services/orchestrator/virtualFiles.ts";
import { onWorkspaceChanged } from "../../services/workspace/index.ts";
import { checkOf, noteCheck } from "./checkedTexts.ts";
import { editorRange, lspPlace } from "./places.ts";

const OWNER = "language-server";
const DELAY_MS = 500;
/** The whole text is sent each time. */
const LONG_TEXT = 200_000;
const LONG_DELAY_MS = 3000;
/** Somebody may just install a server, or it has ended and can start anew. */
const UNANSWERED_MS = 2000;
/** Until then the last result stands, so that nothing flickers at each change. */
const QUICK_MS = 1500;
/** The code editor's severities by the protocol's numbers; hints are no problems. */
const SEVERITIES: Record<number, number> = { 1: 8, 2: 4, 3: 2 };

function toMarker({ message, range, severity = 1, source }: Diagnostic): editor.IMarkerData[] {
  const shown = SEVERITIES[severity];
  if (!shown) return [];
  const text = typeof message === "string" ? message : message.value;
  return [{ ...editorRange(range), message: text, severity: shown, source }];
}

/** The one that a key has led to stays open, also when it is mended. */
const closeProblem = (widget: editor.ICodeEditor) =>
  widget
    .getContribution<editor.IEditorContribution & { close(takesFocus: boolean): void }>(
      "editor.contrib.markerController",
    )
    ?.close(false);

/** Keeps the problems of whatever the widget shows current until the answered function is called. */
export function followServerProblems(
  codeEditor: CodeEditor,
  widget: editor.IStandaloneCodeEditor,
): () => void {
  let leave = () => {};
  const turn = () => {
    leave();
    const model = widget.getModel();
    leave = model ? followText(codeEditor, widget, model) : () => {};
  };
  turn();
  const subscription = widget.onDidChangeModel(turn);
  return () => {
    subscription.dispose();
    leave();
  };
}

function followText(
  { editor: api }: CodeEditor,
  widget: editor.IStandaloneCodeEditor,
  model: editor.ITextModel,
): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let unanswered: ReturnType<typeof setTimeout> | undefined;
  const leaving = new AbortController();
  const { signal } = leaving;
  // Looks are counted: an answer says nothing about what has changed since it was asked for.
  let wanted = 0;
  let answered = 0;
  let followed = { root: "", stop: () => {} };
  const follow = (root: string) => {
    if (root === followed.root) return;
    followed.stop();
    followed = { root, stop: root && !isVirtualRoot(root) ? onLspNews(root, lookAfterNews) : () => {} };
  };
  const look = onceMore(async () => {
    clearTimeout(unanswered);
    if (signal.aborted || model.isDisposed()) return;
    const asked = wanted;
    const version = model.getVersionId();
    const isServed = SERVED_LANGUAGES.includes(model.getLanguageId());
    const place = isServed ? lspPlace(model, { lineNumber: 1, column: 1 }) : null;
    follow(place?.root ?? "");
    if (!place) {
      answered = asked;
      return;
    }
    const found = await lspDiagnostics(place, signal).catch((error: WaitingError) => error);
    if (signal.aborted || model.isDisposed()) return;
    if (!Array.isArray(found)) unanswered = setTimeout(lookAfterNews, UNANSWERED_MS);
    if (found instanceof Error) {
      if (found.hangs) noteCheck(model, "stuck");
      return;
    }
    answered = asked;
    if (!found) return noteCheck(model, undefined);
    if (model.getVersionId() !== version) return;
    const markers = found.flatMap(toMarker);
    api.setModelMarkers(model, OWNER, markers);
    if (markers.length === 0) closeProblem(widget);
    const isSlow = (checkOf(model) ?? "done") !== "done";
    noteCheck(model, isSlow && wanted > asked ? "running" : "done");
  });
  const lookNow = () => {
    timer = undefined;
    wanted += 1;
    const own = wanted;
    const tellSlow = () => {
      if (!signal.aborted && answered < own && checkOf(model) !== "stuck") noteCheck(model, "running");
    };
    setTimeout(tellSlow, QUICK_MS);
    look().catch(console.error);
  };
  /** What goes on and on, as a build or an agent does, must not put it off. */
  const lookAfterNews = () => {
    if (!timer) lookSoon();
  };
  const lookSoon = () => {
    clearTimeout(timer);
    timer = setTimeout(lookNow, model.getValueLength() > LONG_TEXT ? LONG_DELAY_MS : DELAY_MS);
  };
  // Much may have changed since it was last in view.
  noteCheck(model, undefined);
  lookNow();
  const subscription = widget.onDidChangeModelContent(lookSoon);
  const stops = [onWorkspaceChanged(lookAfterNews), onUnsavedTextsChange(lookAfterNews)];
  return () => {
    // A slow server would keep the connection, and there are few.
    leaving.abort();
    clearTimeout(timer);
    clearTimeout(unanswered);
    follow("");
    for (const stop of stops) stop();
    subscription.dispose();
  };
}
