import { useEffect, useRef } from "react";
import { loadCodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import { showError } from "../../app/notices/notices.ts";
import { useLatest } from "../../app/popup/dismiss.ts";
import { editorThemeName, onThemeChange } from "../../app/theme/theme.ts";
import { languageForPath } from "../../lib/languageIds.ts";
import { conflictPlaces } from "./conflictMarkers.ts";

interface ResultEditorProps {
  /** Tells the language. */
  path: string;
  value: string;
  onChange(value: string): void;
}

type Model = Awaited<ReturnType<typeof createEditor>>;

/** The code editor over a text that belongs to no file yet. */
export function ResultEditor({ path, value, onChange }: ResultEditorProps) {
  const frame = useRef<HTMLDivElement>(null);
  const editor = useRef<Model | null>(null);
  const latest = useLatest({ value, onChange });
  useEffect(() => {
    let left = false;
    const create = async () => {
      if (!frame.current) return;
      const created = await createEditor(frame.current, path, latest.current.value, (text) =>
        latest.current.onChange(text),
      );
      if (left) return created.dispose();
      created.show(latest.current.value);
      created.goToConflict();
      editor.current = created;
    };
    create().catch(showError);
    return () => {
      left = true;
      editor.current?.dispose();
      editor.current = null;
    };
  }, [path, latest]);
  useEffect(() => editor.current?.show(value), [value]);
  return <div ref={frame} className="merge-editor" />;
}

async function createEditor(
  frame: HTMLElement,
  path: string,
  value: string,
  onChange: (text: string) => void,
) {
  const { editor } = await loadCodeEditor();
  // Begun with the text, so that it keeps the file's line ends.
  const model = editor.createModel(value, languageForPath(path));
  const widget = editor.create(frame, {
    model,
    theme: editorThemeName(),
    minimap: { enabled: false },
    fontSize: 13,
    scrollBeyondLastLine: false,
    automaticLayout: true,
  });
  const stopTheme = onThemeChange(() => editor.setTheme(editorThemeName()));
  const marked = widget.createDecorationsCollection();
  const markConflicts = () => {
    marked.set(
      conflictPlaces(model.getValue()).map(([startLineNumber, endLineNumber]) => ({
        range: { startLineNumber, startColumn: 1, endLineNumber, endColumn: 1 },
        options: { isWholeLine: true, className: "merge-conflict" },
      })),
    );
  };
  markConflicts();
  let shown = value;
  model.onDidChangeContent(() => {
    const text = model.getValue();
    markConflicts();
    if (text === shown) return;
    shown = text;
    onChange(text);
  });
  return {
    /** As an edit of its own, which can be undone. */
    show(text: string) {
      if (text === shown) return;
      shown = text;
      widget.pushUndoStop();
      model.pushEditOperations([], [{ range: model.getFullModelRange(), text }], () => null);
      widget.pushUndoStop();
    },
    goToConflict() {
      const [place] = marked.getRanges();
      if (place) widget.revealLineInCenter(place.startLineNumber);
    },
    dispose() {
      stopTheme();
      widget.dispose();
      model.dispose();
    },
  };
}
