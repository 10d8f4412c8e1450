/** Looks for marks in a text that arrives in pieces. */
export class MarkFinder {
  readonly #pattern: RegExp;
  /** All with which a mark may begin. */
  readonly #beginnings: ReadonlySet<string>;
  readonly #longest: number;

  constructor(marks: readonly string[]) {
    // Some begin like others.
    const sorted = [...marks].sort((a, b) => b.length - a.length);
    this.#pattern = new RegExp(sorted.map((mark) => mark.replace(/[[\]|().*+?]/g, "\\$&")).join("|"));
    this.#beginnings = new Set(
      marks.flatMap((mark) =>
        Array.from({ length: mark.length - 1 }, (_, index) => mark.slice(0, index + 1)),
      ),
    );
    this.#longest = (sorted[0]?.length ?? 1) - 1;
  }

  first(text: string): { at: number; mark: string } | null {
    const found = this.#pattern.exec(text);
    return found && { at: found.index, mark: found[0] };
  }

  /** How much of the end could be the beginning of a mark. */
  unfinished(text: string): number {
    for (let length = Math.min(this.#longest, text.length); length > 0; length--)
      if (this.#beginnings.has(text.slice(-length))) return length;
    return 0;
  }
}
