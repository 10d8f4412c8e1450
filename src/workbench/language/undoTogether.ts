/** A change to several texts at once: whoever takes it back in one, or does it again, does so in all or in none. */
import { followStep, isNextStep, putAfterSteps, type StepPlace } from "../../app/codeEditor/undoOrder.ts";
import { settleDocuments } from "../../app/documents/documents.ts";
import type { TextDocument } from "../../app/documents/textDocument.ts";

export interface TextChange {
  document: TextDocument;
  apply(): void;
}
interface Step extends StepPlace {
  document: TextDocument;
}
type Side = "before" | "after";
export type Way = "undo" | "redo";

const WAY_TO = { before: "undo", after: "redo" } as const;
const otherThan = (side: Side): Side => (side === "before" ? "after" : "before");
const isAt = ({ document: { model }, ...versions }: Step, side: Side) =>
  !model.isDisposed() && model.getAlternativeVersionId() === versions[side];
const documentsOf = (steps: readonly Step[]) => steps.map(({ document }) => document);

/** For a text that has just gone back, where somebody else has written to its file meanwhile. */
async function keepTheirs(document: TextDocument): Promise<void> {
  // The change may have come into the file before them. Where theirs builds on it, the user has to choose.
  if (document.state.onDisk === "changed") await document.join().catch(() => {});
  else await document.save();
}

/**
 * Changes the texts and saves them. Answers those that can't be written; then nothing has changed. `mayGoAlone` is asked
 * when the user takes the change back in one text, or does it again, and others can't follow.
 */
export async function changeTogether(
  changes: readonly TextChange[],
  mayGoAlone: (way: Way, own: TextDocument, others: TextDocument[]) => Promise<boolean>,
): Promise<TextDocument[]> {
  const steps = changes.map(({ document, apply }): Step => {
    const { model } = document;
    model.pushStackElement();
    const before = model.getAlternativeVersionId();
    apply();
    model.pushStackElement();
    return followStep(model, { document, before, after: model.getAlternativeVersionId() });
  });
  let isGoing = false;
  /** Where all are on their way to, until they are saved there. */
  let heading: Side | null = null;
  let isOver = false;

  const go = (going: readonly Step[], side: Side) => {
    isGoing = true;
    for (const step of going) {
      const { model } = step.document;
      const [way, isPossible] =
        side === "before" ? (["undo", "canUndo"] as const) : (["redo", "canRedo"] as const);
      // Some steps only move the cursor.
      do void model[way]();
      while (isAt(step, otherThan(side)) && model[isPossible]());
    }
    isGoing = false;
  };
  const saveAll = () => Promise.all(steps.map(({ document }) => document.save()));
  /** Or goes back with all, and answers those that can't be written. */
  const saveAt = async (side: Side): Promise<TextDocument[]> => {
    await saveAll();
    const there = steps.filter((step) => isAt(step, side));
    const unsaved = there.filter(({ document }) => document.state.dirty);
    if (unsaved.length > 0) {
      go(there, otherThan(side));
      await saveAll();
      await Promise.all(there.map(({ document }) => keepTheirs(document)));
    }
    return documentsOf(unsaved);
  };
  const goTogether = async (side: Side): Promise<TextDocument[]> => {
    await settleDocuments(documentsOf(steps));
    const canGo = (step: Step) => {
      const { model } = step.document;
      if (side === "after") return isAt(step, "before") && isNextStep(model, step);
      return isAt(step, "after") || putAfterSteps(model, step);
    };
    const changed = steps.filter((step) => step.document.state.onDisk !== "as-known" || !canGo(step));
    if (changed.length > 0) return documentsOf(changed);
    go(steps, side);
    return saveAt(side);
  };
  const follow = async (own: Step, side: Side) => {
    // None goes before it is known that all can. The code editor first has to end what it is doing.
    await Promise.resolve();
    go([own], otherThan(side));
    // The same key once more. The other one turns all round, also while they are being saved.
    if (heading === side) return;
    heading = side;
    const others = await goTogether(side);
    if (others.length > 0 && (await mayGoAlone(WAY_TO[side], own.document, others))) {
      // The question may have stood open for long.
      await own.document.checkDisk();
      if (isAt(own, otherThan(side))) {
        isOver = true;
        go([own], side);
        await own.document.save();
      } else void mayGoAlone(WAY_TO[side], own.document, [own.document]);
    }
    if (heading === side) heading = null;
  };

  for (const step of steps) {
    const { model } = step.document;
    let last = step.after;
    model.onDidChangeContent(({ isUndoing, isRedoing }) => {
      const from = last;
      last = model.getAlternativeVersionId();
      if (isGoing || isOver) return;
      // A later change that is taken back leads to the same text as this one.
      if (isUndoing && from === step.after && last === step.before) void follow(step, "before");
      else if (isRedoing && from === step.before && last === step.after) void follow(step, "after");
    });
  }
  return saveAt("after");
}
