/** Bars beside the lines that differ from the last commit. */
import type { editor } from "monaco-editor";
import { lineMarks } from "./lineMarks.ts";
import "./gitGutter.css";

export interface GitGutter {
  /** null: the file isn't in the last commit; undefined: there is nothing to compare with. */
  setBaseline(text: string | null | undefined): void;
  dispose(): void;
}

const REFRESH_DELAY_MS = 250;

export function attachGitGutter(widget: editor.IStandaloneCodeEditor): GitGutter {
  const decorations = widget.createDecorationsCollection();
  let baseline: string | null | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const refresh = () => {
    const text = widget.getModel()?.getValue();
    const marks = text === undefined || baseline === undefined ? [] : lineMarks(baseline, text);
    decorations.set(
      marks.map(({ kind, from, to }) => ({
        range: { startLineNumber: from, startColumn: 1, endLineNumber: to, endColumn: 1 },
        options: { isWholeLine: true, linesDecorationsClassName: `gg-${kind}` },
      })),
    );
  };
  const typing = widget.onDidChangeModelContent(() => {
    clearTimeout(timer);
    timer = setTimeout(refresh, REFRESH_DELAY_MS);
  });
  return {
    setBaseline(text) {
      baseline = text;
      refresh();
    },
    dispose() {
      clearTimeout(timer);
      typing.dispose();
      decorations.clear();
    },
  };
}
