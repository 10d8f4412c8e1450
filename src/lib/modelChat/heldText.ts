/** An answer's text as it arrives, held back where a mark may begin. */

export function firstMark(text: string, marks: readonly string[]): { at: number; mark: string } | undefined {
  return marks
    .map((mark) => ({ at: text.indexOf(mark), mark }))
    .filter(({ at }) => at >= 0)
    .sort((a, b) => a.at - b.at)[0];
}

/** How much of the end could be the beginning of a mark. */
export function unfinishedMark(text: string, marks: readonly string[]): number {
  const longest = Math.max(0, ...marks.map(({ length }) => length - 1));
  for (let length = Math.min(longest, text.length); length > 0; length--) {
    const end = text.slice(-length);
    if (marks.some((mark) => mark.length > length && mark.startsWith(end))) return length;
  }
  return 0;
}

export class HeldText {
  text = "";
  /** What was let through. */
  before = "";
  /** Nothing but blanks was. */
  isBlank = true;

  /** Lets the text through up to the first of these marks, and tells which it is. */
  upTo(marks: readonly string[]): { ready: string; mark: string } {
    const next = firstMark(this.text, marks);
    const length = next?.at ?? this.text.length - unfinishedMark(this.text, marks);
    return { ready: this.release(length), mark: next?.mark ?? "" };
  }

  release(length: number): string {
    const ready = this.drop(length);
    this.before += ready;
    this.isBlank &&= ready.trim() === "";
    return ready;
  }

  drop(length = this.text.length): string {
    const dropped = this.text.slice(0, length);
    this.text = this.text.slice(length);
    return dropped;
  }
}
