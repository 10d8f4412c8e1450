/** What the language server finds wrong in the shown text, marked in it and listed with its other problems. */
import type { editor } from "monaco-editor";
import type { Diagnostic } from "vscode-languageserver-protocol";
import type { CodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import { onUnsavedTextsChange } from "../../app/documents/unsavedTexts.ts";
import { onceMore } from "../../lib/onceMore.ts";
import { lspDiagnostics, onLspNews, SERVED_LANGUAGES } from "../../services/orchestrator/languageServers.ts";
import { isVirtualRoot } from "../../services/orchestrator/virtualFiles.ts";
import { onWorkspaceChanged } from "../../services/workspace/index.ts";
import { noteChecked } from "./checkedTexts.ts";
import { editorRange, lspPlace } from "./places.ts";

const OWNER = "language-server";
const DELAY_MS = 500;
/** The whole text is sent each time. */
const LONG_TEXT = 200_000;
const LONG_DELAY_MS = 3000;
/** Somebody may just install a server, or it has ended and can start anew. */
const UNANSWERED_MS = 2000;
/** A server that is silent for so long may stand still, and what it found last is old. */
const SILENT_MS = 10_000;
/** As the protocol numbers them; hints are no problems. */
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
  { editor: api }: CodeEditor,
  widget: editor.IStandaloneCodeEditor,
): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let unanswered: ReturnType<typeof setTimeout> | undefined;
  let silent: ReturnType<typeof setTimeout> | undefined;
  const endSilence = () => {
    clearTimeout(silent);
    silent = undefined;
  };
  let isOver = false;
  let followed = { root: "", stop: () => {} };
  const follow = (root: string) => {
    if (root === followed.root) return;
    followed.stop();
    followed = { root, stop: root && !isVirtualRoot(root) ? onLspNews(root, lookAfterNews) : () => {} };
  };
  const look = onceMore(async () => {
    clearTimeout(unanswered);
    const model = widget.getModel();
    if (!model || !SERVED_LANGUAGES.includes(model.getLanguageId())) return;
    const version = model.getVersionId();
    const place = lspPlace(model, { lineNumber: 1, column: 1 });
    if (isOver) return;
    follow(place?.root ?? "");
    if (place) silent ??= setTimeout(() => noteChecked(model, false), SILENT_MS);
    const found = place && (await lspDiagnostics(place));
    if (found) endSilence();
    if (place && !found && !isOver) unanswered = setTimeout(lookAfterNews, UNANSWERED_MS);
    if (!found || model.isDisposed() || model.getVersionId() !== version) return;
    const markers = found.flatMap(toMarker);
    api.setModelMarkers(model, OWNER, markers);
    if (markers.length === 0) closeProblem(widget);
    noteChecked(model);
  });
  /** What goes on and on, as a build or an agent does, must not put it off. */
  const lookAfterNews = () => {
    if (!timer) lookSoon();
  };
  const lookSoon = () => {
    clearTimeout(timer);
    const isLong = (widget.getModel()?.getValueLength() ?? 0) > LONG_TEXT;
    const lookNow = () => {
      timer = undefined;
      look().catch(console.error);
    };
    timer = setTimeout(lookNow, isLong ? LONG_DELAY_MS : DELAY_MS);
  };
  lookSoon();
  const subscriptions = [
    widget.onDidChangeModel(endSilence),
    widget.onDidChangeModel(lookSoon),
    widget.onDidChangeModelContent(lookSoon),
  ];
  const stops = [onWorkspaceChanged(lookAfterNews), onUnsavedTextsChange(lookAfterNews)];
  return () => {
    isOver = true;
    clearTimeout(timer);
    clearTimeout(unanswered);
    endSilence();
    follow("");
    for (const stop of stops) stop();
    for (const subscription of subscriptions) subscription.dispose();
  };
}
