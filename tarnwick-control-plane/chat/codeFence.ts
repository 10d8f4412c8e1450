/** The code in an answer that was to be nothing else. */
import { withoutOpening } from "../../src/lib/modelText.ts";
import { failure } from "../shared/errors.ts";

/** Fences belong to what is written in a text, and bare sentences to what is mixed. */
export type Content = "text" | "mixed" | "code";
export function contentOf(language: string): Content {
  if (/markdown|mdx|plaintext/.test(language)) return "text";
  return /latex|restructuredtext|html|xml|php|razor/.test(language) ? "mixed" : "code";
}

/** A fence, or the mark with which the request shows what to replace. More than three tildes underline a heading. */
const OPENING = /^[ \t]*(?:(`{3,}|~{3}(?!~))[^`\n]*\n|<selection>\n?)/m;
/** May still become one, or say what follows. */
const FIRST_LINE = /^\s*(\w+!\s+)?[^\n]{0,200}$/;
const CODE = /[{}[\]=;<>\\`|]|\w\(|"""|'''|\/\*/;
/** No line is code, but for the names in it. A fence behind code would be inside one of its texts. */
const isTalk = (text: string): boolean =>
  text.split("\n").every((line) => !CODE.test(line.replace(/`[^`]+`/g, "")));

const SENTENCE = /^\s*\p{Lu}\S*(\s+\S+){3,}[.?!]\s*$/u;
/** Words in place of code: a question back, or why it can't be done. */
const isRemark = (answer: string, replaced: string): boolean =>
  !isTalk(replaced) && !replaced.includes(answer.trim()) && SENTENCE.test(answer);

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
 * of the code. In a text with fences of its own, only one around all of it is none of the text. Fails when there are only
 * words in place of the code in `replaced`.
 */
export async function* withoutFence(
  pieces: AsyncIterable<string> | Iterable<string>,
  content: Content = "code",
  replaced = "",
): AsyncGenerator<string> {
  const isProse = content === "text";
  let held = "";
  let code: FencedLines | null = null;
  let isPlain = false;
  const isBefore = (text: string) => (isProse ? text.trim() === "" : isTalk(text));
  const mayBegin = (text: string) =>
    isProse ? FIRST_LINE.test(text) : isTalk(text.slice(0, text.lastIndexOf("\n") + 1));
  for await (const piece of pieces) {
    held += piece;
    if (!code && !isPlain) {
      const text = withoutOpening(held, replaced);
      const opening = OPENING.exec(text);
      if (opening && isBefore(text.slice(0, opening.index))) {
        held = text.slice(opening.index + opening[0].length);
        code = new FencedLines(opening[0], opening[1] ?? "</selection>", isProse);
      } else if (mayBegin(text)) continue;
      else {
        held = text;
        isPlain = true;
      }
    }
    // Behind its end, the answer is heard all the same: when it is broken off there, it has failed.
    const ready = code ? code.add(held) : held;
    held = "";
    if (ready) yield ready;
  }
  const rest = code ? code.end() : withoutOpening(held, replaced);
  if (!code && content === "code" && isRemark(rest, replaced))
    throw failure(502, `The model only says: ${rest.trim()}`);
  if (rest) yield rest;
}
