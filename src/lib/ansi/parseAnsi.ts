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

/** Takes off what stands behind the last line break. */
function takeLastLine(segments: AnsiSegment[]): AnsiSegment[] {
  const line: AnsiSegment[] = [];
  for (let last = segments.pop(); last; last = segments.pop()) {
    const end = last.text.lastIndexOf("\n") + 1;
    line.unshift({ ...last, text: last.text.slice(end) });
    if (end === 0) continue;
    segments.push({ ...last, text: last.text.slice(0, end) });
    break;
  }
  return line.filter(({ text }) => text);
}

function behind(line: readonly AnsiSegment[], length: number): AnsiSegment[] {
  let left = length;
  return line.flatMap((segment) => {
    const text = segment.text.slice(Math.max(0, left));
    left -= segment.text.length;
    return text ? [{ ...segment, text }] : [];
  });
}

export function parseAnsi(chunks: readonly AnsiChunk[]): AnsiSegment[] {
  const segments: AnsiSegment[] = [];
  let style: AnsiStyle = {};
  /** A sequence that goes on in the next chunk. */
  let carry = "";
  /** Of a line whose writing began anew: the new text takes the place of the old one, sign by sign. */
  let covered: AnsiSegment[] = [];
  const endLine = () => {
    if (covered.length === 0) return;
    const line = takeLastLine(segments);
    const length = line.reduce((sum, { text }) => sum + text.length, 0);
    segments.push(...line, ...behind(covered, length));
    covered = [];
  };
  for (const { text: chunk, stream } of chunks) {
    const text = carry + chunk;
    carry = "";
    let collected = "";
    const flush = () => {
      if (collected) segments.push({ text: collected, style, stream });
      collected = "";
    };
    const write = (more: string) => {
      const lineEnd = covered.length > 0 ? more.indexOf("\n") : -1;
      if (lineEnd >= 0) {
        collected += more.slice(0, lineEnd);
        flush();
        endLine();
      }
      collected += more.slice(Math.max(0, lineEnd));
    };
    const beginLine = () => {
      flush();
      endLine();
      covered = takeLastLine(segments);
    };
    /** Only what is still covered stands behind the cursor. */
    const eraseLine = (isWhole: boolean) => {
      covered = [];
      if (!isWhole) return;
      flush();
      takeLastLine(segments);
    };
    let end = 0;
    for (const match of text.matchAll(SPECIAL)) {
      const [special, parameters, final, terminator, single] = match;
      write(text.slice(end, match.index));
      end = match.index + special.length;
      if (special.startsWith(ESC)) {
        if ((final ?? terminator ?? single) === "") {
          carry = special;
          break;
        }
        if (final === "K") eraseLine(parameters === "2");
        if (final === "G" && /^1?$/.test(parameters ?? "")) beginLine();
        if (final !== "m") continue;
        flush();
        style = applySgrCodes(style, sgrCodes(parameters ?? ""));
      } else if (special === "\b" || special === "\x7f") {
        if (collected) collected = collected.slice(0, -1);
        else eraseLast(segments);
      } else if (special === "\r") beginLine();
    }
    if (!carry) write(text.slice(end));
    flush();
  }
  endLine();
  return segments;
}

/** What a terminal would show of a text, without its colours. */
export const terminalText = (text: string): string =>
  parseAnsi([{ text, stream: "stdout" }])
    .map((segment) => segment.text)
    .join("");
