/** Notices when a JSON record that comes in pieces has ended, without reading the pieces again. */
export class RecordEnd {
  #depth = 0;
  #isInText = false;
  #isEscaped = false;
  #hasBegun = false;

  add(piece: string): void {
    for (const sign of piece) {
      if (this.#isEscaped) this.#isEscaped = false;
      else if (this.#isInText && sign === "\\") this.#isEscaped = true;
      else if (sign === '"') this.#isInText = !this.#isInText;
      else if (!this.#isInText && (sign === "{" || sign === "[")) this.#depth += 1;
      else if (!this.#isInText && (sign === "}" || sign === "]")) this.#depth -= 1;
    }
    this.#hasBegun ||= piece.trim() !== "";
  }

  get isReached(): boolean {
    return this.#hasBegun && this.#depth === 0 && !this.#isInText;
  }
}

/** Where the record ends that begins there; the end of the text when it isn't whole. */
export function endOfRecord(text: string, start: number): number {
  const record = new RecordEnd();
  for (let at = start; at < text.length; at++) {
    record.add(text.charAt(at));
    if (record.isReached) return at + 1;
  }
  return text.length;
}
