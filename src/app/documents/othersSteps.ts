/** What others have written into a file stands among the steps of its text, but isn't the user's to take back. */
import type { editor } from "monaco-editor";
import { followStep, leaveStep, putBeforeSteps, type StepPlace } from "../codeEditor/undoOrder.ts";

/** A text that the file has had. Each has a higher turn than those before it. */
export interface FileText {
  text: string;
  turn: number;
}
let turn = 0;
export const newFileText = (text: string): FileText => ({ text, turn: turn++ });

/** One or more steps, with what was in the file before them. */
interface OthersStep extends StepPlace {
  from: FileText;
  /** The user took it over his own text, and may think better of it. */
  isChosen: boolean;
}

export class OthersSteps {
  readonly #model: editor.ITextModel;
  /** Down there, the user has done nothing. */
  readonly #ground: StepPlace;
  #steps: OthersStep[] = [];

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
    let last = this.#ground.after;
    model.onDidChangeContent(({ isUndoing, isRedoing }) => {
      // Steps that were taken back can't be done again once there is a new one.
      if (!isUndoing && !isRedoing) this.#dropAfter(last);
      last = model.getAlternativeVersionId();
    });
    const undo = model.undo.bind(model);
    // Whatever takes a step back comes here: keys, menus, and changes that concern several files.
    model.undo = () => {
      const version = model.getAlternativeVersionId();
      if (version === this.#ground.after) return;
      const theirs = this.#steps.find(({ after }) => after === version);
      const undone = undo();
      if (!theirs) return undone;
      while (model.getAlternativeVersionId() !== theirs.before && model.canUndo()) void undo();
      onGone(theirs.from);
      return theirs.isChosen ? undone : model.undo();
    };
    const redo = model.redo.bind(model);
    // They come back with the user's step that they build on: to take them from the file anew would end what can be redone.
    model.redo = () => {
      const redone = redo();
      const version = model.getAlternativeVersionId();
      const theirs = this.#steps.find(({ before, isChosen }) => before === version && !isChosen);
      while (theirs && model.getAlternativeVersionId() !== theirs.after && model.canRedo()) void redo();
      const chosen = this.#steps.find(({ after, isChosen }) => after === version && isChosen);
      if (chosen) onBack(chosen.from, true);
      else if (theirs) onBack(theirs.from, false);
      return redone;
    };
  }

  /** The user has gone back past what others have written, and may come again. */
  get arePassed(): boolean {
    const version = this.#model.getAlternativeVersionId();
    return this.#steps.some(({ after }) => after > version);
  }

  /** The text's last step is theirs. It goes before those of the user, as far as they don't build on it. */
  add(from: FileText): StepPlace {
    const place = putBeforeSteps(this.#model, this.#ground.after);
    const { before, after } = place;
    const isWithin = (other: StepPlace) => other.before < before && after <= other.after;
    const below = this.#steps.find((other) => !other.isChosen && other.after === before);
    if (before === this.#ground.after) this.#ground.after = after;
    else if (below) below.after = after;
    else if (!this.#steps.some(isWithin))
      this.#steps.push(followStep(this.#model, { ...place, from, isChosen: false }));
    return place;
  }

  /** The text's last step is one that the user has asked for. */
  addChosen(before: number, from: FileText): void {
    const after = this.#model.getAlternativeVersionId();
    this.#steps.push(followStep(this.#model, { before, after, from, isChosen: true }));
  }

  #dropAfter(version: number): void {
    const isLost = ({ after }: StepPlace) => after > version;
    for (const step of this.#steps.filter(isLost)) leaveStep(this.#model, step);
    this.#steps = this.#steps.filter((step) => !isLost(step));
  }
}
