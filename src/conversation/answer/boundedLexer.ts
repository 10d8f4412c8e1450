/**
 * Reads Markdown of any shape in a time that grows with its length only. Deep nesting would end in an overflow of the
 * stack, thousands of marks in one paragraph are each compared with all others, and a list is copied once for each of
 * its lines; nor does a page draw tens of thousands of elements at once. What is beyond all that people write is shown
 * as it stands, or as several blocks.
 */
import { getDefaults, Lexer, type Token, Tokenizer, type TokensList } from "marked";

const MAX_DEPTH = 24;
const MAX_MARKS = 1000;
const MARK = /[*_~`[\](<]/g;
const MAX_ELEMENTS = 6000;
const PIECE_LENGTH = 10_000;

class BoundedLexer extends Lexer {
  #depth = 0;
  #blocks = 0;
  #inlines = 0;

  override blockTokens(src: string, tokens?: Token[], lastParagraphClipped?: boolean): Token[];
  override blockTokens(src: string, tokens?: TokensList, lastParagraphClipped?: boolean): TokensList;
  override blockTokens(src: string, tokens: Token[] = [], lastParagraphClipped?: boolean): Token[] {
    return this.#nested(src, tokens, () => {
      const pieces = piecesOf(src);
      super.blockTokens(pieces.shift() ?? "", tokens, lastParagraphClipped);
      while (pieces.length > 0) {
        if (this.#blocks + tokens.length > MAX_ELEMENTS) return asText(pieces.join(""), tokens);
        for (const token of super.blockTokens(pieces.shift() ?? "", [])) tokens.push(token);
      }
      return tokens;
    });
  }

  override inline(src: string, tokens?: Token[]): Token[] {
    this.#blocks += 1;
    return super.inline(src, tokens);
  }

  override inlineTokens(src: string, tokens: Token[] = []): Token[] {
    if (this.#inlines > MAX_ELEMENTS || hasTooManyMarks(src)) return asText(src, tokens);
    const read = this.#nested(src, tokens, () => super.inlineTokens(src, tokens));
    this.#inlines += read.length;
    return read;
  }

  #nested(src: string, tokens: Token[], read: () => Token[]): Token[] {
    if (this.#depth === MAX_DEPTH) return asText(src, tokens);
    this.#depth += 1;
    try {
      return read();
    } finally {
      this.#depth -= 1;
    }
  }
}

function asText(src: string, tokens: Token[]): Token[] {
  if (src) tokens.push({ type: "html", raw: src, text: src, block: true, pre: false });
  return tokens;
}

/** Parted between blocks where it can be, and never in code. */
function piecesOf(text: string): string[] {
  if (text.length <= PIECE_LENGTH) return [text];
  const pieces: string[] = [];
  let start = 0;
  let at = 0;
  let fence = "";
  let cells = 0;
  let isNewBlock = true;
  for (const line of text.split("\n")) {
    const length = at - start;
    const mayPart = isNewBlock ? /^\S/.test(line) : cells ? cells > MAX_ELEMENTS : length > 2 * PIECE_LENGTH;
    if (length > PIECE_LENGTH && !fence && mayPart) {
      pieces.push(text.slice(start, at));
      start = at;
      cells = 0;
    }
    if (isNewBlock) cells = 0;
    if (cells > 0 || (isNewBlock && line.startsWith("|"))) cells += line.split("|").length;
    isNewBlock = !line.trim();
    fence = fenceAfter(line, fence);
    at += line.length + 1;
  }
  return [...pieces, text.slice(start)];
}

/** The mark that ends the code in which the next line stands; "" outside code. */
export function fenceAfter(line: string, open: string): string {
  const [, fence = "", rest = ""] = /^ {0,3}(`{3,}|~{3,})(.*)$/.exec(line) ?? [];
  if (!open) return fence;
  return fence.startsWith(open) && !rest.trim() ? "" : open;
}

export const hasTooManyMarks = (text: string): boolean => (text.match(MARK)?.length ?? 0) > MAX_MARKS;

/** "[^1][^2]" are two sources, not the words "^1" with a link to the second. */
class SourceTokenizer extends Tokenizer {
  override reflink(...[src, links]: Parameters<Tokenizer["reflink"]>): ReturnType<Tokenizer["reflink"]> {
    return super.reflink(/^\[\^[^\]\s]+\](?=\[)/.exec(src)?.[0] ?? src, links);
  }
}

export const readBlocks = (text: string): Token[] =>
  new BoundedLexer({ ...getDefaults(), tokenizer: new SourceTokenizer() }).lex(text);
