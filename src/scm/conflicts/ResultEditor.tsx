/*
 * Puts the document's model into a Monaco editor and colours the places that conflictPlaces finds.
 * The editor is loaded once; then showConflicts builds the widget in the frame, and onReady tells
 * the parent. The function that showConflicts returns is the effect's cleanup, so a new document,
 * mark size or callback tears the old widget down before the next is built.
 */
import { useEffect, useRef, useState } from "react";
import { codeViewOptions } from "../../app/codeEditor/codeViewOptions.ts";
import { type CodeEditor, loadCodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import type { TextDocument } from "../../app/documents/textDocument.ts";
import { showError } from "../../app/notices/notices.ts";
import { editorThemeName, onThemeChange } from "../../app/theme/theme.ts";
import { conflictPlaces } from "./conflictMarkers.ts";

interface ResultEditorProps {
  document: TextDocument;
  markSize: number | undefined;
  /** The text can be seen. */
  onReady(): void;
}

/** How long the marks may lag behind the keys. */
const MARK_DELAY_MS = 60;

/** A file in conflict in the code editor, with its marked places in colour. */
export function ResultEditor({ document, markSize, onReady }: ResultEditorProps) {
  const frame = useRef<HTMLDivElement>(null);
  const [monaco, setMonaco] = useState<CodeEditor | null>(null);
  useEffect(() => void loadCodeEditor().then(setMonaco, showError), []);
  useEffect(() => {
    if (!monaco || !frame.current) return;
    const stop = showConflicts(monaco, frame.current, document, markSize);
    onReady();
    return stop;
  }, [monaco, document, markSize, onReady]);
  return <div ref={frame} className="merge-editor" />;
}

function showConflicts(
  { editor }: CodeEditor,
  frame: HTMLElement,
  { model }: TextDocument,
  markSize: number | undefined,
): () => void {
  const widget = editor.create(frame, {
    ...codeViewOptions(),
    fontSize: 13,
    // The formatter would take git's marks for code.
    formatOnPaste: false,
    model,
  });
  const marked = widget.createDecorationsCollection();
  // Line numbers count from 1 both here and in conflictPlaces, so they pass unchanged. Whole-line
  // colouring takes in the last line although the range ends at its first column. Each set
  // replaces the former marks.
  const mark = () =>
    marked.set(
      conflictPlaces(model.getValue(1), markSize).map(([startLineNumber, endLineNumber]) => ({
        range: { startLineNumber, startColumn: 1, endLineNumber, endColumn: 1 },
        options: { isWholeLine: true, className: "merge-conflict" },
      })),
    );
  mark();
  // Only the first place is scrolled to, and only on opening, so later marking doesn't move the
  // view while the user types.
  const [first] = marked.getRanges();
  if (first) widget.revealLineInCenter(first.startLineNumber);
  widget.focus();
  let timer: ReturnType<typeof setTimeout>;
  const following = model.onDidChangeContent(() => {
    clearTimeout(timer);
    timer = setTimeout(mark, MARK_DELAY_MS);
  });
  const stopTheme = onThemeChange(() => editor.setTheme(editorThemeName()));
  // The timer goes first, so that no marking runs on a widget already disposed. The model was
  // passed in and isn't the widget's own, so it lives on with the document.
  return () => {
    clearTimeout(timer);
    following.dispose();
    stopTheme();
    widget.dispose();
  };
}
