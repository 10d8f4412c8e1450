import { joinTexts } from "../../lib/joinTexts.ts";

/** What others have made of a file, one after the other. */
export interface FileChange {
  from: string;
  to: string;
}

/** As far as one can tell: where others have written on in the same lines, what it was before them. */
export const withoutChanges = (changes: readonly FileChange[], text: string): string =>
  changes.reduceRight((last, { from, to }) => joinTexts(to, from, last) ?? from, text);

/** From which both the text of the file and that of the editor come: what differs from it, somebody has changed since. */
export class CommonText {
  #text: string;
  /** What it was before the user went back past these changes. */
  readonly #earlier = new Map<readonly FileChange[], string>();

  constructor(text: string) {
    this.#text = text;
  }

  get text(): string {
    return this.#text;
  }

  /** The file and the editor have both had this one. */
  set(text: string): void {
    this.#text = text;
    this.#earlier.clear();
  }

  /**
   * The editor's text, now `own`, lacks these changes from now on, and the file still has them. `gone`: what that has done to
   * the editor's text, if it was nothing else.
   */
  leaveOut(changes: readonly FileChange[], own: string, gone?: FileChange): void {
    // Others may have taken it back since, or it has come to the same by another way.
    if (gone && gone.from === gone.to) return;
    if (changes.every(({ from, to }) => joinTexts(from, to, own) === own)) return;
    this.#earlier.set(changes, this.#text);
    // The user may have saved since, and others may have written more.
    const without = gone && joinTexts(gone.from, gone.to, this.#text);
    this.#text = without ?? withoutChanges(changes, this.#text);
  }

  /** The editor's text has them again. `back`: what that has done to it, if it was nothing else. */
  takeIn(changes: readonly FileChange[], back?: FileChange): void {
    // Others may have taken back meanwhile what they had written: then the file lacks it, not the user.
    const withThem = this.#earlier.get(changes) ?? (back && joinTexts(back.from, back.to, this.#text));
    this.#text = withThem ?? this.#text;
    this.#earlier.delete(changes);
  }

  forgetLeftOut(): void {
    this.#earlier.clear();
  }

  /** What the editor's text lacks and the file has. */
  get leftOut(): (readonly FileChange[])[] {
    return [...this.#earlier.keys()];
  }
}
