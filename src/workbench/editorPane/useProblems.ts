import type { editor } from "monaco-editor";
import { useEffect, useState } from "react";
import { loadCodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";

/** The most severe first, then in the order of the text. */
export type EditorProblem = Pick<
  editor.IMarker,
  "startLineNumber" | "startColumn" | "message" | "severity" | "source"
>;

/** As the code editor numbers them. */
export const SEVERITY = { error: 8, warning: 4 };

const order = (a: EditorProblem, b: EditorProblem) =>
  b.severity - a.severity || a.startLineNumber - b.startLineNumber;

export function useProblems(widget: editor.IStandaloneCodeEditor | null): readonly EditorProblem[] {
  const [problems, setProblems] = useState<readonly EditorProblem[]>([]);
  useEffect(() => {
    if (!widget) return;
    let left = false;
    let remove = () => {};
    void loadCodeEditor().then(({ editor }) => {
      if (left) return;
      const read = () => {
        const resource = widget.getModel()?.uri;
        setProblems(resource ? editor.getModelMarkers({ resource }).sort(order) : []);
      };
      read();
      const subscriptions = [editor.onDidChangeMarkers(read), widget.onDidChangeModel(read)];
      remove = () => {
        for (const subscription of subscriptions) subscription.dispose();
      };
    });
    return () => {
      left = true;
      remove();
      setProblems([]);
    };
  }, [widget]);
  return problems;
}
