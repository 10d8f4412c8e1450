/** The code in an answer that was to be nothing else. */

/** Fences may be part of what is written there. */
export const mayHoldFences = (language: string): boolean => /markdown|mdx|plaintext/.test(language);

/** A fence, or the mark with which the request shows what to replace. More than three tildes underline a heading. */
const OPENING = /^[ \t]*(?:(`{3,}|~{3}(?!~))[^`\n]*\n|<selection>\n?)/m;
/** The last line may still become one. */
const UNFINISHED = /^\s*(`{1,2}|`{3,}[^`\n]*|~+[^\n]*|<[a-z]*)?$/;
const CODE = /[{}[\]=;<>\\`|]|\w\(|"""|'''|\/\*/;
/** No line is code, but for the names in it. A fence behind code would be inside one of its texts. */
const isTalk = (text: string): boolean =>
  text.split("\n").every((line) => !CODE.test(line.replace(/`[^`]+`/g, "")));

const indentOf = (line: string): number => /^[ \t]*/.exec(line)?.[0].length ?? 0;

/** Lines of code as they come, up to the mark that ends them. Comments and texts in the code may hold such marks too. */
class FencedLines {
  readonly #mark: string;
  readonly #indent: number;
  readonly #isProse: boolean;
  /** The last line, as far as it has come. */
  #line = "";
  /** What may be the last mark, with all that came behind it. */
  #behind: string[] = [];
  /** Fences in the code that are still open. */
  #open = 0;
  #isFirst = true;
  #hasEnded = false;

  constructor(opening: string, mark: string, isProse: boolean) {
    this.#mark = mark;
    this.#indent = indentOf(opening);
    this.#isProse = isProse;
  }

  add(text: string): string {
    const lines = (this.#line + text).split("\n");
    this.#line = lines.pop() ?? "";
    return lines.map((line) => this.#take(line)).join("");
  }

  end(): string {
    // Some put the mark right behind the code.
    const last = this.#line.replace(new RegExp(`(?<=\\S)\\s*${this.#mark}\\s*$`), "");
    return last ? this.#take(last) : "";
  }

  #take(line: string): string {
    if (this.#hasEnded) return "";
    const isMark = line.trim() === this.#mark;
    const [mark, ...others] = this.#behind;
    if (mark === undefined) {
      if (isMark && (this.#open === 0 || this.#isWithin(line))) {
        this.#behind = [line];
        return "";
      }
      if (isMark) this.#open -= 1;
      else if (this.#opens(line)) this.#open += 1;
      return this.#say(line);
    }
    if (this.#isWithin(mark) && line.trim()) {
      this.#behind = [];
      return this.#say(mark, ...others) + this.#take(line);
    }
    this.#behind.push(line);
    // Two marks stand around code in the code, or around words between two answers.
    if (isMark && !isTalk(others.join("\n"))) return this.#say(...this.#behind.splice(0));
    this.#hasEnded = isMark || this.#opens(line);
    return "";
  }

  #say(...lines: string[]): string {
    const text = lines.join("\n");
    const isFirst = this.#isFirst;
    this.#isFirst = false;
    return isFirst ? text : `\n${text}`;
  }

  /** Such a mark ends the code only when nothing follows. */
  #isWithin(line: string): boolean {
    return this.#isProse || indentOf(line) > this.#indent;
  }

  #opens(line: string): boolean {
    return !this.#isWithin(line) && /^\s*(`{3}|~{3})\w/.test(line);
  }
}

/**
 * Takes off the code fence that many models can't leave out, and what they say around it, without waiting for the end
 * of the code. In a text with fences of its own (`isProse`), only one around all of it is none of the text.
 */
export async function* withoutFence(
  pieces: AsyncIterable<string> | Iterable<string>,
  isProse = false,
): AsyncGenerator<string> {
  let held = "";
  let code: FencedLines | null = null;
  let isPlain = false;
  const isBefore = (text: string) => (isProse ? text.trim() === "" : isTalk(text));
  for await (const piece of pieces) {
    held += piece;
    if (!code && !isPlain) {
      const opening = OPENING.exec(held);
      const lastLine = held.lastIndexOf("\n") + 1;
      if (opening && isBefore(held.slice(0, opening.index))) {
        held = held.slice(opening.index + opening[0].length);
        code = new FencedLines(opening[0], opening[1] ?? "</selection>", isProse);
      } else if (isBefore(held.slice(0, lastLine)) && (!isProse || UNFINISHED.test(held.slice(lastLine))))
        continue;
      else isPlain = true;
    }
    // Behind its end, the answer is heard all the same: when it is broken off there, it has failed.
    const ready = code ? code.add(held) : held;
    held = "";
    if (ready) yield ready;
  }
  const rest = code ? code.end() : held;
  if (rest) yield rest;
}
