import type { Step } from "../codeEditor/undoHistory.ts";

/** The user has taken the text of the file in place of his own. */
interface Choice {
  /** The common text until then, and the last one since. */
  before: string;
  after: string;
  /** The step with which he put his own text back. */
  refusal?: { isDone: boolean };
  isDone: boolean;
  /** The file still holds what he took. */
  isInFile: boolean;
}

/** From which both the text of the file and that of the editor come: what differs from it, somebody has changed since. */
export class CommonText {
  text: string;
  readonly #choices = new WeakMap<Step, Choice>();
  readonly #refusals = new WeakMap<Step, { isDone: boolean }>();
  #refused: Choice[] = [];
  /** The file holds words that he has taken back on the way to before his choice: these are nobody else's. */
  #ahead: { inFile: string; theirs: string } | null = null;

  constructor(text: string) {
    this.text = text;
  }

  /** The file holds what the editor shows. */
  save(text: string): void {
    this.text = text;
    this.#ahead = null;
    for (const choice of this.#refused) choice.isInFile = choice.isDone && !choice.refusal?.isDone;
  }

  /** The user takes the text of the file with the step that `take` makes: whoever takes that back has to choose again. */
  choose(text: string, take: (isInFile: () => boolean) => Step | undefined): void {
    const choice: Choice = { before: this.text, after: text, isDone: true, isInFile: true };
    const step = take(() => choice.isInFile);
    if (step) this.#choices.set(step, choice);
  }

  /** He puts his own text back after that. */
  refuse(taken: Step | undefined, putBack: Step | undefined): void {
    const choice = taken && this.#choices.get(taken);
    if (!choice || !putBack) return;
    choice.refusal = { isDone: true };
    this.#refusals.set(putBack, choice.refusal);
    this.#refused.push(choice);
  }

  /** What others have made of the common text, where the file holds this one. */
  theirsIn(file: string): string {
    return file === this.#ahead?.inFile ? this.#ahead.theirs : file;
  }

  /**
   * He has taken a step back, or done it again, before which the editor showed `last`. Answers whether that has made another text
   * the common one.
   */
  go(step: Step | undefined, isUndoing: boolean, last: () => string): boolean {
    const refusal = step && this.#refusals.get(step);
    if (refusal) refusal.isDone = !isUndoing;
    const choice = step && this.#choices.get(step);
    if (choice) choice.isDone = !isUndoing;
    if (!choice?.isInFile) return false;
    this.#ahead = null;
    if (isUndoing) {
      this.#ahead = { inFile: this.text, theirs: last() };
      choice.after = this.text;
      this.text = choice.before;
    } else if (this.text === choice.before) this.text = choice.after;
    return true;
  }
}
