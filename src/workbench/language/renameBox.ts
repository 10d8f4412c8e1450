/**
 * The code editor closes the box for a new name as soon as the text changes, and the rest of the name is typed into the
 * code. So what others write into the file, and what the renaming before changes, comes into its text only when the name
 * is there.
 */
import type { editor, IPosition } from "monaco-editor";
import type { CodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import { documentOfModel } from "../../app/documents/documents.ts";
import { typeAhead } from "../../app/typeAhead.ts";

/** What is used of the code editor's own part for renaming; its types leave it out. */
interface RenameController {
  run(): Promise<unknown>;
}

/** The box takes the keys only a moment after it was asked for. */
function keepNameFor(naming: Promise<unknown>): void {
  const { signal, end, giveTo } = typeAhead();
  // The box marks the old name right after this.
  const give = ({ target }: FocusEvent) => queueMicrotask(() => giveTo(target));
  window.addEventListener("focusin", give, { capture: true, once: true, signal });
  naming.then(end, end);
}

/** By the text that has an open box: lets the others in. */
const held = new WeakMap<editor.ITextModel, () => Promise<void>>();

export function holdTextWhileNaming({ editor }: CodeEditor): void {
  editor.onDidCreateEditor((widget) => {
    const box = widget.getContribution(
      "editor.contrib.renameController",
    ) as unknown as RenameController | null;
    if (!box) return;
    const run = box.run.bind(box);
    box.run = async () => {
      const naming = run();
      keepNameFor(naming);
      const model = widget.getModel();
      const document = model && documentOfModel(model);
      if (!document) return naming;
      const letIn = document.hold();
      held.set(model, letIn);
      return naming.finally(letIn);
    };
  });
}

/** Answers where the name stands after that, and after what they are still at. */
export async function letOthersIn(
  model: editor.ITextModel,
  position: IPosition,
  others: Promise<unknown>,
): Promise<IPosition> {
  const { lineNumber, column } = position;
  const range = {
    startLineNumber: lineNumber,
    startColumn: column,
    endLineNumber: lineNumber,
    endColumn: column,
  };
  const marks = model.deltaDecorations([], [{ range, options: {} }]);
  await held.get(model)?.();
  await others;
  const now = model.getDecorationRange(marks[0] ?? "")?.getStartPosition();
  model.deltaDecorations(marks, []);
  return now ?? position;
}
