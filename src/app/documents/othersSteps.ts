/** What others have written into a file stands among the steps of its text, but isn't the user's to take back. */
import type { editor } from "monaco-editor";
import { followStep, keepNextSteps, putBeforeSteps, type StepPlace } from "../codeEditor/undoOrder.ts";

/** A text that the file has had. Each has a higher turn than those before it. */
export interface FileText {
  text: string;
  turn: number;
}
let turn = 0;
export const newFileText = (text: string): FileText => ({ text, turn: turn++ });

/** One or more steps, with what was in the file before others wrote. */
interface OthersStep extends StepPlace {
  from: FileText;
  /**
   * - `writes`: what others have written comes with it.
   * - `chosen`: likewise, but the user took it over his own text, and may think better of it.
   * - `replaces`: it is the user's, and stands in place of what others have written.
   */
  kind: "writes" | "chosen" | "replaces";
}

export class OthersSteps {
  readonly #model: editor.ITextModel;
  /** Down there, the user has done nothing. */
  readonly #ground: StepPlace;
  readonly #steps: OthersStep[] = [];

  /**
   * `onGone` hears from which text of the file the model's comes when it lacks what others have written, and `onBack` that
   * it is there again. `isAll`: as the user took it, it was the whole text.
   */
  constructor(
    model: editor.ITextModel,
    onGone: (from: FileText) => void,
    onBack: (from: FileText, isAll: boolean) => void,
  ) {
    this.#model = model;
    this.#ground = followStep(model, { before: Number.NaN, after: model.getAlternativeVersionId() });
    const undo = model.undo.bind(model);
    // Whatever takes a step back comes here: keys, menus, and changes that concern several files.
    model.undo = () => {
      const version = model.getAlternativeVersionId();
      if (version === this.#ground.after) return;
      const step = this.#steps.find(({ after }) => after === version);
      const undone = undo();
      if (!step) return undone;
      while (model.getAlternativeVersionId() !== step.before && model.canUndo()) void undo();
      if (step.kind === "replaces") onBack(step.from, false);
      else onGone(step.from);
      return step.kind === "writes" ? model.undo() : undone;
    };
    const redo = model.redo.bind(model);
    // What others have written comes back with the user's step that it builds on.
    model.redo = () => {
      const redone = redo();
      const version = model.getAlternativeVersionId();
      for (const { kind, after, from } of this.#steps) {
        if (after !== version || kind === "writes") continue;
        if (kind === "chosen") onBack(from, true);
        else onGone(from);
      }
      const theirs = this.#steps.find(({ before, kind }) => before === version && kind === "writes");
      while (theirs && model.getAlternativeVersionId() !== theirs.after && model.canRedo()) void redo();
      if (theirs) onBack(theirs.from, false);
      return redone;
    };
  }

  /** `write` makes a step of what others have written. It goes before those of the user, as far as they don't build on it. */
  add(write: () => void, from: FileText): StepPlace | null {
    if (!this.#write(write, from)) return null;
    const place = putBeforeSteps(this.#model, this.#ground.after);
    const { before, after } = place;
    const isWithin = (other: StepPlace) => other.before < before && after <= other.after;
    const below = this.#steps.find((other) => other.kind === "writes" && other.after === before);
    if (before === this.#ground.after) this.#ground.after = after;
    else if (below) below.after = after;
    else if (!this.#steps.some(isWithin)) this.#follow(place, from, "writes");
    return place;
  }

  /** For what the user has asked for. */
  addChosen(write: () => void, from: FileText): void {
    const before = this.#model.getAlternativeVersionId();
    if (this.#write(write, from))
      this.#follow({ before, after: this.#model.getAlternativeVersionId() }, from, "chosen");
  }

  /** Answers whether that is a step. */
  #write(write: () => void, from: FileText): boolean {
    const version = this.#model.getVersionId();
    const replacing = keepNextSteps(this.#model, write);
    if (replacing) this.#follow(replacing, from, "replaces");
    return this.#model.getVersionId() !== version;
  }

  #follow(place: StepPlace, from: FileText, kind: OthersStep["kind"]): void {
    this.#steps.push(followStep(this.#model, { ...place, from, kind }));
  }
}
