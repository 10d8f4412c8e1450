/*
 * Replaces the editor's command for line comments, so that lines between tags get a comment in
 * braces and all others still go through the widget's own action. The command marks the selections
 * with decorations, and a worker then tells whether the first of them begins between tags. The
 * marks move along with edits made meanwhile, so the comment lands on the lines that were meant
 * and not on those where the cursor is by then. Calls are chained on one promise, because each
 * must see the text that the one before has left.
 */
import type { editor as Editor, IRange } from "monaco-editor";
import { createWorkerClient } from "../workerCalls.ts";
import type { TagQuestion } from "./betweenTags.ts";
import type { CodeEditor } from "./loadCodeEditor.ts";

const askBetweenTags = createWorkerClient<TagQuestion, boolean>(
  () => new Worker(new URL("./betweenTags.worker.ts", import.meta.url), { type: "module" }),
);

const COMMENT_LINE = "editor.action.commentLine";
const COMMENT = /^\{\/\* ?(?=.*?( ?\*\/\})$)/s;

/** Puts the lines of each selection into a comment, or takes them out of it. */
function toggleComments(widget: Editor.ICodeEditor, model: Editor.ITextModel, { Range }: CodeEditor): void {
  // Keyed by the first line, so that several cursors in one line toggle it once instead of undoing
  // each other.
  const lines = new Map(widget.getSelections()?.map((one) => [one.startLineNumber, one]));
  const edits = [...lines.values()].flatMap(({ startLineNumber, endLineNumber, endColumn }) => {
    const last = endColumn === 1 ? Math.max(startLineNumber, endLineNumber - 1) : endLineNumber;
    // Both column lookups answer 0 for a blank line, which is no column; the line's end is taken
    // instead.
    const [from, to] = [
      model.getLineFirstNonWhitespaceColumn(startLineNumber) || model.getLineMaxColumn(startLineNumber),
      model.getLineLastNonWhitespaceColumn(last) || model.getLineMaxColumn(last),
    ];
    // Without a match both are empty, so the ranges below have no width and the edits only insert.
    // With one they cover exactly the signs to delete.
    const [begin = "", end = ""] =
      COMMENT.exec(model.getValueInRange(new Range(startLineNumber, from, last, to))) ?? [];
    return [
      {
        range: new Range(startLineNumber, from, startLineNumber, from + begin.length),
        text: begin ? "" : "{/* ",
      },
      { range: new Range(last, to - end.length, last, to), text: begin ? "" : " */}" },
    ];
  });
  // The stops before and after make the toggling one step of undo, apart from the typing around
  // it.
  widget.pushUndoStop();
  widget.executeEdits(COMMENT_LINE, edits);
  widget.pushUndoStop();
}

/** The widget comments lines of code. Between tags its two slashes would be a text of the page. */
export function commentTags(codeEditor: CodeEditor): void {
  const { editor, Range, Selection, SelectionDirection } = codeEditor;
  const isBetweenTags = async (model: Editor.ITextModel, { startLineNumber: lineNumber }: IRange) => {
    const isTyped = /\.tsx$/.test(model.uri.path);
    const code = model.getValue();
    // Asking the worker means sending it the whole text, so files that can't hold tags or show no
    // end of one are answered here.
    if (!(isTyped || model.getLanguageId() === "javascript") || !/<\/|\/>/.test(code)) return false;
    const column = model.getLineFirstNonWhitespaceColumn(lineNumber) || 1;
    return askBetweenTags({ code, offset: model.getOffsetAt({ lineNumber, column }), isTyped });
  };
  const toggle = async (
    widget: Editor.ICodeEditor,
    model: Editor.ITextModel,
    lines: Editor.IEditorDecorationsCollection,
  ) => {
    const [first] = lines.getRanges();
    // The first selection decides for all of them. When the worker fails, the lines count as code
    // and the widget's own action runs.
    const isBetween = first && !model.isDisposed() && (await isBetweenTags(model, first).catch(() => false));
    // Read again after the wait: the marks may have moved, and so may the cursors.
    const [meant, now] = [lines.getRanges(), widget.getSelections() ?? []];
    lines.clear();
    if (widget.getModel() !== model || meant.length === 0) return;
    const hasMoved = !now.every((one, index) => Range.equalsRange(one, meant[index]));
    // Both ways of commenting go by the widget's selections, so these are set to the marked lines
    // for the moment and put back afterwards.
    if (hasMoved)
      widget.setSelections(meant.map((range) => Selection.fromRange(range, SelectionDirection.LTR)));
    if (isBetween) toggleComments(widget, model, codeEditor);
    else await widget.getAction(COMMENT_LINE)?.run();
    if (hasMoved) widget.setSelections(now);
  };
  // An answer takes a moment, in which somebody may have gone on. The next one goes by the text that this one leaves.
  let last = Promise.resolve();
  editor.registerCommand(COMMENT_LINE, () => {
    const widget = editor.getEditors().find((one) => one.hasTextFocus());
    const [model, selections] = [widget?.getModel(), widget?.getSelections()];
    if (!widget || !model || !selections) return;
    const lines = widget.createDecorationsCollection(selections.map((range) => ({ range, options: {} })));
    // The catch keeps the chain going: a rejected promise here would skip every later toggle.
    last = last.then(() => toggle(widget, model, lines)).catch(console.error);
  });
}
