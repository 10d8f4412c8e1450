import type { editor, ISelection } from "monaco-editor";
import { mergeAsked } from "../../lib/merge.ts";
import {
  type Change,
  dropStep,
  dropSteps,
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
import { applyTo, editsBetween, operationsFor, replaceText, type TextEdit } from "./textEdits.ts";

const editsOf = ({ changes }: StepData, way: Way): TextEdit[] =>
  changes.map(({ oldPosition, oldText, newPosition, newText }) =>
    way === "undo"
      ? { offset: newPosition, old: newText, text: oldText }
      : { offset: oldPosition, old: oldText, text: newText },
  );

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

/** The caret behind what has changed. Where that is whole lines, the next key belongs to the last one that is there. */
function caretBehind(text: string, { offset, old, text: news }: TextEdit): ISelection[] {
  const place = offset + news.length;
  const isWhole = (text[offset - 1] ?? "\n") === "\n" && (news || old).endsWith("\n");
  return caretAt(text, isWhole ? Math.max(0, place - (text[place - 2] === "\r" ? 2 : 1)) : place);
}

/**
 * The user's steps in a text into which others write as well. What others write is no step: undo and redo leave it there. A step
 * that was made for another text than the present one is a merge.
 */
export class TextHistory {
  readonly #model: editor.ITextModel;
  readonly #onLeftOut: () => void;
  /** The texts for which steps were made, where others have written since: by the way that the step goes from there. */
  readonly #texts = { undo: new WeakMap<Step, string>(), redo: new WeakMap<Step, string>() };
  /** Steps that are no work of the user's. */
  readonly #formats = new WeakSet<Step>();
  /** The code editor's own undo and redo. */
  readonly #steps: Record<Way, () => void | Promise<void>>;

  /** `onLeftOut`: a step was left out, as others have changed the same lines. */
  constructor(model: editor.ITextModel, onLeftOut: () => void) {
    this.#model = model;
    this.#onLeftOut = onLeftOut;
    // Whatever takes a step back comes here: keys, menus, and changes that concern several files.
    this.#steps = { undo: model.undo.bind(model), redo: model.redo.bind(model) };
    model.undo = () => this.#go("undo");
    model.redo = () => this.#go("redo");
    const reopen = model.popStackElement.bind(model);
    model.popStackElement = () => {
      if (this.#isLastCurrent) reopen();
    };
  }

  /**
   * Takes over what others have made of the text. `isPart`: a formatter that runs after each save belongs to the user's last
   * step. As a step of its own it would come again after each save, and undoing would never get past it.
   */
  write(text: string, { isPart = false } = {}): void {
    const model = this.#model;
    const before = model.getValue();
    const edits = editsBetween(before, text);
    if (edits.length === 0) return;
    this.#note("redo", before);
    if (isPart && this.#isLastCurrent) {
      model.popStackElement();
      this.#keepNext(() => model.pushEditOperations([], operationsFor(model, edits), () => null));
      model.pushStackElement();
      return;
    }
    model.pushStackElement();
    this.#note("undo", before);
    model.applyEdits(operationsFor(model, edits));
  }

  /** Formatting can be undone like a step of the user's, but what was undone before it can still be redone. */
  format(text: string): void {
    this.#note("redo", this.#model.getValue());
    const last = lastStep(this.#model, "undo");
    this.#keepNext(() => replaceText(this.#model, text));
    const step = lastStep(this.#model, "undo");
    if (step && step !== last) this.#formats.add(step);
  }

  /** No step before this can be taken back. */
  begin(): void {
    dropSteps(this.#model);
  }

  /** Makes `step` the next one to be undone or redone. Answers false where that can't be, as others have changed its lines. */
  makeNext(step: Step, way: Way): boolean {
    const steps = stepsOf(this.#model, way);
    const place = steps.indexOf(step);
    const isLast = step === steps.at(-1);
    // What was taken back comes again in its order only.
    if (place < 0 || (way === "redo" && !isLast)) return false;
    const now = this.#model.getValue();
    let [text, next] = [now, now];
    for (const later of steps.slice(place).reverse()) {
      text = this.#texts[way].get(later) ?? next;
      const data = readStep(later);
      if (!data) return false;
      next = applyTo(text, editsOf(data, way));
    }
    if ([null, now].includes(mergeAsked(text, now, next))) return false;
    if (isLast) return true;
    this.#note(way, now);
    this.#noteStep(steps[place - 1], way, next);
    this.#texts[way].set(step, text);
    makeLast(this.#model, step, way);
    return true;
  }

  /** Where others have written since the last step, it was made for another text. */
  get #isLastCurrent(): boolean {
    const last = lastStep(this.#model, "undo");
    return last !== undefined && !this.#texts.undo.has(last);
  }

  #keepNext(change: () => void): void {
    const model = this.#model;
    const { trimAutoWhitespace } = model.getOptions();
    // The editor's trimming would take the indentation out of the line in which the user is about to type.
    model.updateOptions({ trimAutoWhitespace: false });
    keepNextSteps(model, change);
    model.updateOptions({ trimAutoWhitespace });
  }

  #note(way: Way, text: string): void {
    this.#noteStep(lastStep(this.#model, way), way, text);
  }

  #noteStep(step: Step | undefined, way: Way, text: string): void {
    if (step && !this.#texts[way].has(step)) this.#texts[way].set(step, text);
  }

  #go(way: Way): void | Promise<void> {
    const model = this.#model;
    const step = lastStep(model, way);
    const data = step && readStep(step);
    if (!data) return this.#steps[way]();
    const text = this.#texts[way].get(step);
    if (data.changes.length === 0) {
      // The step has only moved the cursor, as typing a bracket does that was there already.
      this.#texts[way].delete(step);
      if (text !== undefined) this.#noteStep(stepsOf(model, way).at(-2), way, text);
      void this.#steps[way]();
      return this.#go(way);
    }
    const now = model.getValue();
    if (text === undefined || text === now) {
      this.#texts[way].delete(step);
      return this.#steps[way]();
    }
    const next = applyTo(text, editsOf(data, way));
    const merged = mergeAsked(text, now, next);
    if (merged === null && way === "redo" && this.#goBeforeFormat()) return this.#go(way);
    const isLeftOut = merged === null || merged === now;
    if (isLeftOut) this.#onLeftOut();
    // Words that could be done again stand nowhere else.
    if (merged === null && way === "redo") return;
    this.#texts[way].delete(step);
    // The next one that way was made for what this one would have led to.
    this.#noteStep(stepsOf(model, way).at(-2), way, next);
    if (isLeftOut) {
      dropStep(model, step);
      return;
    }
    writeStep(step, this.#stepFor(way, data, editsBetween(now, merged), now));
    return this.#steps[way]();
  }

  /** For words that belong into a line as it was before that. */
  #goBeforeFormat(): boolean {
    const last = lastStep(this.#model, "undo");
    if (!last || !this.#formats.has(last)) return false;
    void this.#go("undo");
    dropStep(this.#model, last);
    return true;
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
    const [first] = edits as [TextEdit];
    const present = this.#model.getAlternativeVersionId();
    const next = this.#model.getVersionId() + 1;
    const carets = {
      now: caretAt(now, first.offset + first.old.length),
      next: caretBehind(applyTo(now, edits), first),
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
