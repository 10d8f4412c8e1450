/** Bars beside the lines that differ from the last commit. */
import type { editor } from "monaco-editor";
import { createWorkerClient } from "../../app/workerCalls.ts";
import type { LineMark, LineMarksRequest } from "./lineMarks.ts";
import "./gitGutter.css";

export interface GitGutter {
  /** null: the file isn't in the last commit; undefined: there is nothing to compare with. */
  setBaseline(text: string | null | undefined): void;
  dispose(): void;
}

const REFRESH_DELAY_MS = 250;
const WITH_LINE_FEEDS = 1;
/** Lines around the shown ones that have their bars already. */
const MARGIN = 200;

/** Long files take longer to compare than a key may wait. */
const marksOf = createWorkerClient<LineMarksRequest, LineMark[]>(
  () => new Worker(new URL("./lineMarks.worker.ts", import.meta.url), { type: "module" }),
);

export function attachGitGutter(widget: editor.IStandaloneCodeEditor): GitGutter {
  const decorations = widget.createDecorationsCollection();
  let baseline: string | null | undefined;
  /** The text to which it belongs. */
  let compared: editor.ITextModel | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let looks = 0;
  let marks: readonly LineMark[] = [];
  /** First and last line of those that have their bars. */
  let drawn = { from: 0, to: 0 };

  /** Thousands of bars would make each key slow. */
  const draw = () => {
    const shown = widget.getVisibleRanges();
    const from = (shown[0]?.startLineNumber ?? 1) - MARGIN;
    const to = (shown.at(-1)?.endLineNumber ?? 1) + MARGIN;
    drawn = { from, to };
    decorations.set(
      marks
        .filter((mark) => mark.to >= from && mark.from <= to)
        .map(({ kind, from, to }) => ({
          range: { startLineNumber: from, startColumn: 1, endLineNumber: to, endColumn: 1 },
          options: { isWholeLine: true, linesDecorationsClassName: `gg-${kind}` },
        })),
    );
  };
  const refresh = async () => {
    const look = ++looks;
    const model = widget.getModel();
    const text = model?.getValue(WITH_LINE_FEEDS);
    const next = text === undefined || baseline === undefined ? [] : await marksOf({ baseline, text });
    if (look !== looks || widget.getModel() !== model) return;
    marks = next;
    draw();
  };
  const refreshQuietly = () => void refresh().catch(console.error);
  const subscriptions = [
    widget.onDidChangeModelContent(() => {
      clearTimeout(timer);
      timer = setTimeout(refreshQuietly, REFRESH_DELAY_MS);
    }),
    widget.onDidScrollChange(() => {
      const shown = widget.getVisibleRanges();
      const [first, last] = [shown[0]?.startLineNumber ?? 1, shown.at(-1)?.endLineNumber ?? 1];
      if (marks.length > 0 && (first < drawn.from || last > drawn.to)) draw();
    }),
  ];
  return {
    setBaseline(text) {
      const model = widget.getModel();
      // The text doesn't tell which ends its lines have in the file.
      const next = text?.replaceAll("\r\n", "\n") ?? text;
      if (next === baseline && model === compared) return;
      baseline = next;
      compared = model;
      refreshQuietly();
    },
    dispose() {
      looks++;
      clearTimeout(timer);
      for (const subscription of subscriptions) subscription.dispose();
      decorations.clear();
    },
  };
}
