import type { editor } from "monaco-editor";
import { useEffect, useState } from "react";
import { loadCodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import { fileOfUri } from "../../app/documents/modelAddress.ts";
import type { FilePlace } from "../../app/documents/textDocument.ts";
import { absolutePathOf } from "../../services/workspace/index.ts";

/** The most severe first, then in the order of the text. */
export type EditorProblem = Pick<
  editor.IMarker,
  "startLineNumber" | "startColumn" | "message" | "severity" | "source"
>;

/** The code editor's numbers. */
export const SEVERITY = { error: 8, warning: 4 };

const order = (a: EditorProblem, b: EditorProblem) =>
  b.severity - a.severity || a.startLineNumber - b.startLineNumber;

interface Found {
  /** Where the text is from. */
  address: string;
  problems: readonly EditorProblem[];
}

/** null until the widget shows the file's text: for a moment after a change of tab it is still another one. */
export function useProblems(
  widget: editor.IStandaloneCodeEditor | null,
  file: FilePlace | null,
): readonly EditorProblem[] | null {
  const [found, setFound] = useState<Found | null>(null);
  useEffect(() => {
    if (!widget) return;
    let left = false;
    let remove = () => {};
    void loadCodeEditor().then(({ editor }) => {
      if (left) return;
      const read = () => {
        const resource = widget.getModel()?.uri;
        setFound(
          resource
            ? { address: fileOfUri(resource), problems: editor.getModelMarkers({ resource }).sort(order) }
            : null,
        );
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
      setFound(null);
    };
  }, [widget]);
  return file && found?.address === absolutePathOf(file, file.root) ? found.problems : null;
}
