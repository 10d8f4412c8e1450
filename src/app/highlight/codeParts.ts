/** Long code in parts, so that only what is near the screen is drawn in full. */
import { escapeHtmlText } from "../../lib/escapeHtml.ts";

export interface CodePart {
  text: string;
  /** null while there are no colours yet. */
  html: string | null;
  /** Number of lines. */
  lines: number;
}

const PART_LINES = 50;

export function partsOf(code: string, htmlLines?: string[]): CodePart[] {
  const lines = code.split("\n");
  const parts: CodePart[] = [];
  for (let start = 0; start < lines.length; start += PART_LINES) {
    const own = lines.slice(start, start + PART_LINES);
    const html = htmlLines?.slice(start, start + PART_LINES).join("\n") ?? null;
    parts.push({ text: own.join("\n"), html, lines: own.length });
  }
  return parts;
}

/** With what was added behind them, which has no colours yet. */
export function growParts(parts: CodePart[], added: string): CodePart[] {
  const last = parts.at(-1);
  if (!added || !last) return parts;
  const lines = added.split("\n");
  // The last part is filled up first; its last line goes on in any case.
  const taken = lines.slice(0, PART_LINES - last.lines + 1).join("\n");
  const grown = {
    text: last.text + taken,
    html: last.html === null ? null : last.html + escapeHtmlText(taken),
    lines: Math.min(PART_LINES, last.lines + lines.length - 1),
  };
  const rest = lines.slice(PART_LINES - last.lines + 1);
  return [...parts.slice(0, -1), grown, ...(rest.length > 0 ? partsOf(rest.join("\n")) : [])];
}
