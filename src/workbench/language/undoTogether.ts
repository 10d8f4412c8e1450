/** A change to several texts at once: whoever takes it back in one, or does it again, does so in all or in none. */
import { lastStep, type Step, type Way } from "../../app/codeEditor/undoHistory.ts";
import { settleDocuments } from "../../app/documents/documents.ts";
import type { TextDocument } from "../../app/documents/textDocument.ts";

export interface TextChange {
  document: TextDocument;
  apply(): void;
}
export type { Way };

interface Part {
  document: TextDocument;
  step: Step | undefined;
}

const otherWay = (way: Way): Way => (way === "undo" ? "redo" : "undo");
/** Whether this would go next that way. */
const isNext = ({ document: { model }, step }: Part, way: Way) =>
  !model.isDisposed() && step !== undefined && lastStep(model, way) === step;
const canGo = ({ document: { history, model }, step }: Part, way: Way) =>
  !model.isDisposed() && step !== undefined && history.makeNext(step, way);
const documentsOf = (parts: readonly Part[]) => parts.map(({ document }) => document);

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
  const parts = changes.map(({ document, apply }): Part => {
    const { model } = document;
    model.pushStackElement();
    apply();
    model.pushStackElement();
    return { document, step: lastStep(model, "undo") };
  });
  let isGoing = false;
  /** Which way all are going, until they are saved there. */
  let heading: Way | null = null;
  /** How often the same key was pressed again meanwhile: that is for the steps before. */
  let pressedAgain = 0;
  let isOver = false;

  const go = (going: readonly Part[], way: Way) => {
    isGoing = true;
    for (const { document } of going) void document.model[way]();
    isGoing = false;
  };
  const saveAll = () => Promise.all(parts.map(({ document }) => document.save()));
  /** Once all have gone this way. Or goes back with all, and answers those that can't be written. */
  const saveAfter = async (way: Way): Promise<TextDocument[]> => {
    await saveAll();
    const gone = parts.filter((part) => isNext(part, otherWay(way)));
    const unsaved = gone.filter(({ document }) => document.state.dirty);
    if (unsaved.length > 0) {
      go(gone, otherWay(way));
      await saveAll();
      await Promise.all(gone.map(({ document }) => keepTheirs(document)));
    }
    return documentsOf(unsaved);
  };
  const goTogether = async (way: Way): Promise<TextDocument[]> => {
    await settleDocuments(documentsOf(parts));
    const changed = parts.filter((part) => part.document.state.onDisk !== "as-known" || !canGo(part, way));
    if (changed.length > 0) return documentsOf(changed);
    go(parts, way);
    return saveAfter(way);
  };
  const follow = async (own: Part, way: Way) => {
    // None goes before it is known that all can. The code editor first has to end what it is doing.
    await Promise.resolve();
    go([own], otherWay(way));
    // The other key turns all round, also while they are being saved.
    if (heading === way) {
      pressedAgain += 1;
      return;
    }
    heading = way;
    pressedAgain = 0;
    const others = await goTogether(way);
    if (others.length > 0 && (await mayGoAlone(way, own.document, others))) {
      // The question may have stood open for long.
      await own.document.checkDisk();
      if (canGo(own, way)) {
        isOver = true;
        go([own], way);
        await own.document.save();
      } else void mayGoAlone(way, own.document, [own.document]);
    }
    if (heading !== way) return;
    heading = null;
    if (others.length > 0) return;
    for (let presses = pressedAgain; presses > 0; presses--) {
      void own.document.model[way]();
      // Another change of several texts may have to do the same.
      await new Promise((resolve) => setTimeout(resolve));
    }
  };

  for (const part of parts)
    part.document.model.onDidChangeContent(({ isUndoing, isRedoing }) => {
      if (isGoing || isOver) return;
      if (isUndoing && isNext(part, "redo")) void follow(part, "undo");
      else if (isRedoing && isNext(part, "undo")) void follow(part, "redo");
    });
  return saveAfter("redo");
}
