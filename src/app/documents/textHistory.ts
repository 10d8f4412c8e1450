import type { editor, ISelection } from "monaco-editor";
import { applyTo, fitEdits, type TextEdit } from "../../lib/fitEdits.ts";
import { isWord, KeptPlaces } from "../../lib/keptParts.ts";
import {
  type Change,
  keepNextSteps,
  lastStep,
  makeLast,
  readStep,
  type Step,
  type StepData,
  stepsOf,
  type Way,
  writeStep,
} from "../codeEditor/undoHistory.ts";
import { editsBetween, editsBetweenWords, operationsFor, replaceText } from "./textEdits.ts";

const editsOf = ({ changes }: StepData, way: Way): TextEdit[] =>
  changes.map(({ oldPosition, oldText, newPosition, newText }) =>
    way === "undo"
      ? { offset: newPosition, old: newText, text: oldText }
      : { offset: oldPosition, old: oldText, text: newText },
  );

const lineAt = (text: string, place: number) => {
  const end = text.indexOf("\n", place);
  return text.slice(text.lastIndexOf("\n", place - 1) + 1, end === -1 ? text.length : end);
};

function caretAt(text: string, offset: number): ISelection[] {
  const lines = text.slice(0, offset).split("\n");
  const [line, column] = [lines.length, (lines.at(-1) ?? "").length + 1];
  return [
    {
      selectionStartLineNumber: line,
      selectionStartColumn: column,
      positionLineNumber: line,
      positionColumn: column,
    },
  ];
}

/**
 * The user's steps in a text into which others write as well. What they write is no step: it stays, whichever way he goes. So a
 * step may meet another text than the one that it was made for. Then it does there what it did, if its words still stand there.
 */
export class TextHistory {
  readonly #model: editor.ITextModel;
  readonly #onChanged: () => void;
  readonly #onForth: (step: Step) => void;
  /** The texts for which steps were made, where others have written since: by the way that the step goes from there. */
  readonly #texts = { undo: new WeakMap<Step, string>(), redo: new WeakMap<Step, string>() };
  /** With which the user has put another text in place of his. */
  readonly #chosen = new WeakMap<Step, () => boolean>();
  readonly #formats = new WeakSet<Step>();
  /** Lines in which a step was left out: what he typed there before that would leave pieces behind. */
  readonly #left = new Set<string>();
  /** Steps that had nothing to do on the way, as they were before. */
  readonly #idle = new WeakMap<Step, { way: Way; data: unknown; edits: TextEdit[]; text: string }>();
  /** Those of them that are the next ones again when others bring back their words, until he types on. */
  #leftOut = new Set<Step>();

  /** `onChanged`: a step couldn't be gone, as others have changed its words. `onForth`: one is about to be done again. */
  constructor(model: editor.ITextModel, onChanged: () => void, onForth: (step: Step) => void = () => {}) {
    this.#model = model;
    this.#onChanged = onChanged;
    this.#onForth = onForth;
    // Whatever takes a step back comes here: keys, menus, and changes that concern several files.
    for (const way of ["undo", "redo"] as const) {
      const go = model[way].bind(model);
      model[way] = () => this.#go(way, go);
    }
    const push = model.pushEditOperations.bind(model);
    model.pushEditOperations = (...edit: Parameters<typeof push>) => {
      this.#typeOn();
      return push(...edit);
    };
    const reopen = model.popStackElement.bind(model);
    model.popStackElement = () => {
      const step = lastStep(model, "undo");
      if (!step || !this.#texts.undo.has(step)) reopen();
    };
  }

  /** Others have made this of the text. */
  write(text: string): void {
    const model = this.#model;
    const before = model.getValue();
    const edits = editsBetween(before, text);
    if (edits.length === 0) return;
    model.pushStackElement();
    for (const way of ["undo", "redo"] as const) this.#note(lastStep(model, way), way, before);
    model.applyEdits(operationsFor(model, edits));
    const isBack = (step: Step) => {
      const idle = this.#idle.get(step);
      return Boolean(idle && this.#fitted(step, idle.way, idle.edits, idle.text)?.length);
    };
    for (const way of ["undo", "redo"] as const) this.#comeAgain(way, isBack);
  }

  /**
   * For a change with which the user puts another text in place of his. Answers the step, if it changes anything. `isWhole`:
   * whether his own text comes back as it was, without what others have written since.
   */
  choose(change: () => void, isWhole = () => false): Step | undefined {
    const model = this.#model;
    const version = model.getVersionId();
    this.keepNext(change);
    const step = model.getVersionId() === version ? undefined : lastStep(model, "undo");
    if (step) this.#chosen.set(step, isWhole);
    return step;
  }

  /** Whether the user has gone back to before he put another text in place of his. */
  get isBeforeChoice(): boolean {
    return stepsOf(this.#model, "redo").some((step) => this.#chosen.has(step));
  }

  /** So that the step is the next one that way. Answers false where it can't be gone, as others have changed its words. */
  makeNext(step: Step, way: Way): boolean {
    const steps = stepsOf(this.#model, way);
    const place = steps.indexOf(step);
    const isLast = step === steps.at(-1);
    // What was taken back comes again in its order only.
    if (place < 0 || (way === "redo" && !isLast)) return false;
    const now = this.#model.getValue();
    let text = now;
    let edits: TextEdit[] = [];
    for (const later of steps.slice(place).reverse()) {
      text = this.#texts[way].get(later) ?? applyTo(text, edits);
      const data = readStep(later);
      if (!data) return false;
      edits = editsOf(data, way);
    }
    if (!fitEdits(edits, text, now)?.length) return false;
    if (isLast) return true;
    this.#note(steps[place - 1], way, applyTo(text, edits));
    this.#note(steps.at(-1), way, now);
    this.#texts[way].set(step, text);
    makeLast(this.#model, step, way);
    return true;
  }

  /** What the present text becomes with a step that was just taken back. */
  textAfter(step: Step): string {
    const data = readStep(step);
    return applyTo(this.#model.getValue(), data ? editsOf(data, "redo") : []);
  }

  /** Each place goes back for itself, as far as others have left it as it is. */
  format(text: string): void {
    const last = lastStep(this.#model, "undo");
    this.keepNext(() => replaceText(this.#model, text, editsBetweenWords));
    const step = lastStep(this.#model, "undo");
    if (step && step !== last) this.#formats.add(step);
  }

  /** For what is no work of the user's: whoever has gone back before can still go forth. */
  keepNext(change: () => void): void {
    this.#note(lastStep(this.#model, "redo"), "redo", this.#model.getValue());
    const leftOut = this.#leftOut;
    this.#leftOut = new Set();
    keepNextSteps(this.#model, change);
    this.#leftOut = leftOut;
  }

  /** What he couldn't take back is still done then, and what he couldn't do again is given up. */
  #typeOn(): void {
    if (this.#leftOut.size === 0) return;
    this.#note(lastStep(this.#model, "undo"), "undo", this.#model.getValue());
    this.#comeAgain("undo", () => true);
    this.#leftOut.clear();
  }

  /** Makes the steps that were left out that way the next ones again, from the first on that `isBack`. */
  #comeAgain(way: Way, isBack: (step: Step) => boolean): void {
    if (this.#leftOut.size === 0) return;
    const other = way === "undo" ? "redo" : "undo";
    const gone = stepsOf(this.#model, other);
    // Before the user chose between two texts, it was another one.
    const choice = gone.findLastIndex((step) => this.#chosen.has(step));
    const steps = gone.filter((step, index) => index > choice && this.#leftOut.has(step));
    const first = steps.findIndex(isBack);
    if (first < 0) return;
    for (const step of steps.slice(first).reverse()) {
      const text = this.#texts[other].get(step);
      if (text !== undefined) this.#note(gone[gone.indexOf(step) - 1], other, text);
      this.#texts[other].delete(step);
      this.#restore(step);
      makeLast(this.#model, step, way);
    }
  }

  #restore(step: Step): void {
    const idle = this.#idle.get(step);
    if (!idle) return;
    step._data = idle.data;
    this.#texts[idle.way].set(step, idle.text);
    this.#idle.delete(step);
    this.#leftOut.delete(step);
  }

  #note(step: Step | undefined, way: Way, text: string): void {
    if (step && !this.#texts[way].has(step)) this.#texts[way].set(step, text);
  }

  #go<T>(way: Way, go: () => T): T {
    const step = lastStep(this.#model, way);
    if (!step) return go();
    if (way === "redo") this.#onForth(step);
    // Some steps only move the cursor.
    const isEmpty = readStep(step)?.changes.length === 0;
    const idle = this.#idle.get(step);
    const isChanged = !this.#fit(step, way);
    if (!idle && !isChanged && isEmpty) {
      void go();
      return this.#go(way, go);
    }
    const gone = go();
    if (idle && idle.way !== way) {
      this.#restore(step);
      // The one before it ended in what stands here.
      this.#note(stepsOf(this.#model, idle.way).at(-2), idle.way, this.#model.getValue());
    }
    if (isChanged) this.#onChanged();
    return gone;
  }

  /** Answers false where others have changed or taken away the step's words: then it does nothing. */
  #fit(step: Step, way: Way): boolean {
    const text = this.#texts[way].get(step);
    this.#texts[way].delete(step);
    const now = this.#model.getValue();
    const data = text === undefined || text === now ? undefined : readStep(step);
    if (way === "redo" || text === undefined || !data) this.#left.clear();
    if (text === undefined || !data) return true;
    const edits = editsOf(data, way);
    // The next one that way was made for what this one would have led to.
    this.#note(stepsOf(this.#model, way).at(-2), way, applyTo(text, edits));
    if (edits.length === 0) return true;
    const fitted = this.#fitted(step, way, edits, text);
    if (!fitted?.length) {
      this.#idle.set(step, { way, data: step._data, edits, text });
      this.#leftOut.add(step);
    }
    writeStep(step, this.#stepFor(way, data, fitted ?? [], now));
    // What the user has chosen between is another matter.
    return Boolean(fitted?.length) || this.#chosen.has(step);
  }

  #fitted(step: Step, way: Way, edits: TextEdit[], text: string): TextEdit[] | null {
    const now = this.#model.getValue();
    const isWhole = this.#chosen.get(step);
    // He chose between two texts that stand here no longer.
    if (isWhole && way === "redo") return [];
    if (isWhole?.()) return editsBetween(now, applyTo(text, edits));
    // What he will give up for theirs needs no other place before that.
    const isGivenUp = way === "redo" && this.isBeforeChoice;
    const isPartial = this.#formats.has(step);
    const fitted = fitEdits(edits, text, now, { followsLines: !isGivenUp, isPartial });
    if (way === "redo" || isPartial) return fitted;
    if (!fitted) {
      const places = new KeptPlaces(text, now);
      const lines = edits.map(({ offset }) => lineAt(now, places.placeOf(offset)));
      for (const line of lines.filter(isWord)) this.#left.add(line);
    } else {
      const isLeft = ({ offset, old }: TextEdit) =>
        [offset, offset + old.length].some((place) => this.#left.has(lineAt(now, place)));
      if (fitted.some(isLeft)) return null;
    }
    return fitted;
  }

  #stepFor(way: Way, data: StepData, edits: readonly TextEdit[], now: string): StepData {
    const ChangeOf = data.changes[0]?.constructor as new (
      ...values: [number, string, number, string]
    ) => Change;
    let growth = 0;
    const changes = edits.map(({ offset, old, text }) => {
      const place = offset + growth;
      growth += text.length - old.length;
      return way === "undo" ? new ChangeOf(place, text, offset, old) : new ChangeOf(offset, old, place, text);
    });
    const [first] = edits;
    const present = this.#model.getAlternativeVersionId();
    // Where nothing changes, the text stays the one that it is.
    const next = first ? this.#model.getVersionId() + 1 : present;
    const carets = {
      now: first ? caretAt(now, first.offset + first.old.length) : null,
      next: first ? caretAt(applyTo(now, edits), first.offset + first.text.length) : null,
    };
    const isUndo = way === "undo";
    return Object.assign(data, {
      changes,
      beforeVersionId: isUndo ? next : present,
      afterVersionId: isUndo ? present : next,
      beforeCursorState: isUndo ? carets.next : carets.now,
      afterCursorState: isUndo ? carets.now : carets.next,
    });
  }
}
