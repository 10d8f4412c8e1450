/** Command output as runs of styled text, for places that show it without a terminal. */
import { type AnsiStyle, applySgrCodes } from "./style.ts";

export interface AnsiChunk {
  text: string;
  stream: "stdout" | "stderr";
}
export interface AnsiSegment extends AnsiChunk {
  style: AnsiStyle;
}

const ESC = "\x1b";
export const hasAnsiEscapes = (chunks: readonly AnsiChunk[]): boolean =>
  chunks.some(({ text }) => text.includes(ESC));

/**
 * What is more than plain text: escape sequences and control characters. An escape sequence that the text
 * ends in has no final part.
 */
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are what it looks for
const SPECIAL = /\x1b(?:\[([^@-~]*)([@-~]?)|\][\s\S]*?(\x07|\x1b\\|$)|([^[\]]?))|[\x00-\x08\x0b-\x1f\x7f]/g;

const sgrCodes = (text: string): number[] => {
  const codes = text
    .split(";")
    .map((part) => (part === "" ? 0 : Number.parseInt(part, 10)))
    .filter((code) => !Number.isNaN(code));
  return codes.length > 0 ? codes : [0];
};

function eraseLast(segments: AnsiSegment[]): void {
  const last = segments.at(-1);
  if (!last) return;
  last.text = last.text.slice(0, -1);
  if (!last.text) segments.pop();
}

export function parseAnsi(chunks: readonly AnsiChunk[]): AnsiSegment[] {
  const segments: AnsiSegment[] = [];
  let style: AnsiStyle = {};
  /** A sequence that goes on in the next chunk. */
  let carry = "";
  for (const { text: chunk, stream } of chunks) {
    const text = carry + chunk;
    carry = "";
    let collected = "";
    const flush = () => {
      if (collected) segments.push({ text: collected, style, stream });
      collected = "";
    };
    let end = 0;
    for (const match of text.matchAll(SPECIAL)) {
      const [special, parameters, final, terminator, single] = match;
      collected += text.slice(end, match.index);
      end = match.index + special.length;
      if (special.startsWith(ESC)) {
        if ((final ?? terminator ?? single) === "") {
          carry = special;
          break;
        }
        if (final !== "m") continue;
        flush();
        style = applySgrCodes(style, sgrCodes(parameters ?? ""));
      } else if (special === "\b" || special === "\x7f") {
        if (collected) collected = collected.slice(0, -1);
        else eraseLast(segments);
      }
    }
    if (!carry) collected += text.slice(end);
    flush();
  }
  return segments;
}
