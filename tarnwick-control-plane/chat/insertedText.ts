/** What a model's answer puts into a file, though it may stand in a block and have remarks around it. */
import {
  announcedBlock,
  type Fence,
  fenceOf,
  firstBlock,
  isInFence,
  mayAnnounceBlock,
  namesMarkdown,
  withoutGluedEnd,
} from "../../src/lib/fences.ts";

export interface Place {
  language: string;
  /** The file up to there. */
  before: string;
  /** What is replaced. */
  selection?: string;
}

/** Comments and texts of several lines, in which code may hold fences, and how they end. */
const ENDS: Record<string, string> = {
  '"""': '"""',
  "'''": "'''",
  'r#"': '"#',
  "/*": "*/",
  "<!--": "-->",
};
/**
 * Where a comment or text of several lines begins. Whole ones of one line match, too, so that nothing within them counts.
 * "/*" within a line is mostly a pattern for files.
 */
const BEGINNING =
  /"""|'''|r#"|(?<=^\s*)\/\*|<!--|(?<=\s)<<<?[-~]?(["']?)([A-Z]\w*)\1|"(?:\\.|[^"\\])*"|'(?:\\.|[^'\\])*'|`[^`]*`|\/\/.*/g;

/** What will end the comment or text in which a line of code ends, or "". `open`: the same of the line before. */
function openText(line: string, open: string): string {
  let end = open;
  for (let rest = line; ; ) {
    if (end) {
      const at = rest.indexOf(end);
      if (at < 0) return end;
      rest = rest.slice(at + end.length);
    }
    const next = rest.matchAll(BEGINNING).find(({ 0: mark, 2: word }) => word || ENDS[mark]);
    if (!next) return "";
    end = next[2] || ENDS[next[0]] || "";
    rest = rest.slice(next.index + next[0].length);
  }
}

const isMarkdown = (language: string): boolean => /^(markdown|mdx)$/.test(language);
const EMPTY_COMMENT = /^\s*(\/\/[/!]?|#|\*|--|;+|%)\s*$/;

/** Fences may belong to what is written there. */
function mayHoldFences({ language, before, selection = "" }: Place): boolean {
  if (isMarkdown(language) || language === "plaintext") return true;
  const lines = before.split("\n");
  if (EMPTY_COMMENT.test(lines.at(-1) ?? "")) return true;
  let end = lines.reduce((open, line) => openText(line, open), "");
  if (end) return true;
  return selection.split("\n").some((line) => {
    const isOutside = !end;
    end = openText(line, end);
    return isOutside && fenceOf(line)?.indent === 0;
  });
}

/** No remark has such a line: indented (but for lists), ended like a statement, or giving a name to something. */
const CODE = /^(?: {2}|\t)\s*(?![-*+] |\d+[.)] )\S|[;{]\s*$|^(?:\w+ )?[\w.]+ = /;
/** With these, the request shows what to replace. */
const SHOWN: Fence = { indent: 0, marks: "</selection>", label: "" };

/** Takes the lines of an answer in which code was asked for, and gives those that are the code. */
class CodeLines {
  /** What may be remarks; null once the code has begun. */
  #remarks: string[] | null = [];
  #block: Fence | null = null;
  /** Blocks within the code. */
  #depth = 0;
  /** A fence that ends the code if nothing follows. */
  #held: string[] = [];
  #hasEnded = false;
  #openText = "";

  take(line: string): string[] {
    if (this.#hasEnded) return [];
    const isInText = this.#openText !== "";
    this.#openText = openText(line, this.#openText);
    if (this.#block) return this.#takeFromBlock(line, this.#block, isInText);
    if (!this.#remarks) return [line];
    const [, shown] = /^\s*<selection>(.*)/.exec(line) ?? [];
    const opening = shown === undefined ? fenceOf(line) : SHOWN;
    // A row of tildes underlines a title.
    const mayBegin = opening?.indent === 0 || this.#remarks.every((one) => !one.trim());
    if (opening && mayBegin && (opening.label || !opening.marks.startsWith("~"))) {
      this.#block = opening;
      this.#openText = "";
      return shown ? [shown] : [];
    }
    this.#remarks.push(line);
    return this.#openText || CODE.test(line) ? this.#begin() : [];
  }

  /** The last line, which has no end of its own. */
  end(line: string): string[] {
    const lines = this.take(line);
    const { marks } = this.#block ?? {};
    return marks ? lines.map((one) => withoutGluedEnd(one, marks)) : [...this.#begin(), ...lines];
  }

  #begin(): string[] {
    const lines = this.#remarks ?? [];
    this.#remarks = null;
    return lines;
  }

  #takeFromBlock(line: string, block: Fence, isInText: boolean): string[] {
    if (this.#held.length > 0 && !line.trim()) {
      this.#held.push(line);
      return [];
    }
    const before = this.#held.splice(0);
    const fence =
      line.trim() === block.marks ? { ...block, label: "", indent: line.search(/\S/) } : fenceOf(line);
    if (!fence?.marks.startsWith(block.marks)) return [...before, line];
    if (fence.label || this.#depth > 0) {
      this.#depth += fence.label ? 1 : -1;
      return [...before, line];
    }
    if (isInText || fence.indent > block.indent) this.#held = [line];
    else this.#hasEnded = true;
    return before;
  }
}

export async function* insertedText(
  pieces: AsyncIterable<string> | Iterable<string>,
  place: Place,
): AsyncGenerator<string> {
  yield* mayHoldFences(place) ? textOf(pieces, place) : codeOf(pieces);
}

async function* codeOf(pieces: AsyncIterable<string> | Iterable<string>): AsyncGenerator<string> {
  const code = new CodeLines();
  let line = "";
  let isFirst = true;
  const say = (lines: string[]) => {
    const text = (isFirst ? "" : "\n") + lines.join("\n");
    isFirst &&= lines.length === 0;
    return lines.length > 0 ? [text] : [];
  };
  // Behind its end, the answer is heard all the same: when it is broken off there, it has failed.
  for await (const piece of pieces) {
    const lines = (line + piece).split("\n");
    line = lines.pop() ?? "";
    yield* say(lines.flatMap((one) => code.take(one)));
  }
  yield* say(code.end(line));
}

/** Texts to replace are asked for in sentences, and answered so. What is only continued may have such a block. */
const mayBeAnnounced = ({ language, selection }: Place): boolean =>
  isMarkdown(language) &&
  selection !== undefined &&
  !selection.split("\n").some((line) => namesMarkdown(fenceOf(line)?.label ?? ""));

/** An answer that begins with a block is seen whole before it is known whose that is. */
async function* textOf(
  pieces: AsyncIterable<string> | Iterable<string>,
  place: Place,
): AsyncGenerator<string> {
  let held: string | null = "";
  for await (const piece of pieces) {
    if (held === null) yield piece;
    else {
      held += piece;
      if (/^\s*(`{0,2}$|~{0,2}$|```|~~~|<selection>|<\w*$)/.test(held)) continue;
      if (mayBeAnnounced(place) && mayAnnounceBlock(held)) continue;
      yield held;
      held = null;
    }
  }
  if (held) yield withoutWrapping(held, place);
}

function withoutWrapping(text: string, place: Place): string {
  const { language, before } = place;
  const [, shown] = /^\s*<selection>\n([\s\S]*?)\n?<\/selection>\s*$/.exec(text) ?? [];
  if (shown !== undefined) return shown;
  const announced = mayBeAnnounced(place) ? announcedBlock(text) : null;
  if (announced) return announced.inner;
  const block = firstBlock(text);
  if (!block) return text;
  const { label, inner, behind } = block;
  if (namesMarkdown(label)) return inner;
  // In Markdown it is part of the text, but within a block no other one begins.
  const isWrapping = isMarkdown(language) ? label && isInFence(before) : label || behind !== null;
  return isWrapping && !behind?.trim() ? inner : text;
}
