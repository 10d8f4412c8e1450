/** From the text of an answer to its blocks. */
import type { Token } from "marked";
import remend from "remend";
import { fenceAfter, hasTooManyMarks, readBlocks } from "./boundedLexer.ts";

export interface MarkdownReading {
  text: string;
  streaming: boolean;
  tokens: Token[];
}

/** What has been added may join one of these: "2" becomes an entry of the list before it. */
const OPEN_BLOCKS = 2;

/** Answers grow while they are shown, so the finished blocks of the last reading are taken over as they are. */
export function readMarkdown(
  source: string,
  streaming: boolean,
  last: MarkdownReading | null = null,
): MarkdownReading {
  const text = source.replace(/\r\n?/g, "\n");
  if (last?.text === text && last.streaming === streaming) return last;
  const read = (rest: string): Token[] => readBlocks(streaming ? closeOpenMarks(rest) : rest);
  const finished = last && text.startsWith(last.text) ? finishedBlocks(last.tokens) : [];
  const rest = read(text.slice(finished.reduce((length, token) => length + token.raw.length, 0)));
  // The target of a link may stand anywhere below it.
  const isWhole = finished.length === 0 || !rest.some(isLinkTarget);
  return { text, streaming, tokens: isWhole ? [...finished, ...rest] : read(text) };
}

const isLinkTarget = ({ type }: Token) => type === "def";

function finishedBlocks(tokens: Token[]): Token[] {
  if (tokens.some(isLinkTarget)) return [];
  let open = 0;
  const first = tokens.findLastIndex(({ type }) => {
    if (type !== "space") open += 1;
    return open === OPEN_BLOCKS;
  });
  return tokens.slice(0, Math.max(0, first));
}

function closeOpenMarks(text: string): string {
  // Code has no marks, and may be long.
  if (text.split("\n").reduce((fence, line) => fenceAfter(line, fence), "")) return text;
  const lastBlock = text.lastIndexOf("\n\n") + 1;
  const open = text.slice(lastBlock);
  if (hasTooManyMarks(open)) return text;
  const closed = remend(closeOpenTable(open), { linkMode: "text-only", katex: false, inlineKatex: false });
  return text.slice(0, lastBlock) + closed;
}

const LAST_TABLE_HEAD = /^(\n?)(\|[^\n]*)(?:\n[|\s:-]*)?$/;

/** A table is one from its first line on, not only once the line below it is complete. */
function closeOpenTable(text: string): string {
  return text.replace(LAST_TABLE_HEAD, (_, before: string, head: string) => {
    const row = head.trimEnd().replace(/(?<!\\)\|$/, "");
    const columns = row.split(/(?<!\\)\|/).length - 1;
    return `${before}${row}|\n|${"---|".repeat(columns)}`;
  });
}
