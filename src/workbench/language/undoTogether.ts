/** A change to several texts at once: whoever takes it back in one, or does it again, does so in all. */
import type { TextDocument } from "../../app/documents/textDocument.ts";

export interface TextChange {
  document: TextDocument;
  apply(): void;
}
interface Step {
  document: TextDocument;
  /** Versions of the text. */
  before: number;
  after: number;
}

/** `tellLeft` hears which texts couldn't follow, as they have changed since. */
export function changeTogether(
  changes: readonly TextChange[],
  tellLeft: (documents: TextDocument[]) => void,
): void {
  const steps = changes.map(({ document, apply }): Step => {
    const { model } = document;
    model.pushStackElement();
    const before = model.getAlternativeVersionId();
    apply();
    model.pushStackElement();
    return { document, before, after: model.getAlternativeVersionId() };
  });
  const isAt = ({ document: { model } }: Step, version: number) =>
    !model.isDisposed() && model.getAlternativeVersionId() === version;
  let isFollowing = false;
  const follow = (own: Step, way: "undo" | "redo") => {
    if (isFollowing) return;
    isFollowing = true;
    const [from, to] = way === "undo" ? (["after", "before"] as const) : (["before", "after"] as const);
    const left: TextDocument[] = [];
    for (const step of steps) {
      if (step === own || isAt(step, step[to])) continue;
      if (isAt(step, step[from])) {
        void step.document.model[way]();
        void step.document.save();
      } else left.push(step.document);
    }
    // Its file must not go on with names that the others have no more.
    void own.document.save();
    isFollowing = false;
    if (left.length > 0) tellLeft(left);
  };
  for (const step of steps) {
    const { model } = step.document;
    let version = step.after;
    model.onDidChangeContent(({ isUndoing, isRedoing }) => {
      const last = version;
      version = model.getAlternativeVersionId();
      // A later change that is taken back leads to the same text as this one.
      if (isUndoing && last === step.after && version === step.before) follow(step, "undo");
      else if (isRedoing && version === step.after) follow(step, "redo");
    });
  }
}
