import { reindent } from "./indentation.ts";

export type EditResult = { ok: true; text: string; count: number } | { ok: false; reason: string };

/** Places may overlap: then it isn't clear either which one is meant. */
function findExact(text: string, wanted: string): number[] {
  const places: number[] = [];
  for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + 1)) places.push(at);
  return places;
}

/** Starts of the line runs that equal the wanted lines when white space at the ends of lines doesn't count. */
function findLoose(lines: readonly string[], wanted: readonly string[]): number[] {
  const trimmed = lines.map((line) => line.trim());
  const target = wanted.map((line) => line.trim());
  const places: number[] = [];
  for (let start = 0; start + target.length <= lines.length; start++) {
    if (target.every((line, offset) => line === trimmed[start + offset])) places.push(start);
  }
  return places;
}

/** The place that shares most lines with the wanted text, so that the caller sees what stands there now. */
function closestPlace(lines: readonly string[], wanted: readonly string[]): string {
  const target = new Set(wanted.map((line) => line.trim()).filter((line) => line.length > 2));
  const hits = lines.map((line) => Number(target.has(line.trim())));
  let best = 0;
  let bestStart = -1;
  let sum = 0;
  for (let index = 0; index < lines.length; index++) {
    sum += hits[index] ?? 0;
    if (index >= wanted.length) sum -= hits[index - wanted.length] ?? 0;
    if (sum > best) {
      best = sum;
      bestStart = Math.max(0, index - wanted.length + 1);
    }
  }
  if (bestStart < 0) return "Nothing in the file resembles it. Read the file again.";
  const shown = lines.slice(bestStart, bestStart + Math.min(wanted.length + 2, 40));
  return `The closest place, from line ${bestStart + 1}, reads:\n${shown.join("\n")}`;
}

const severalPlaces = (count: number): EditResult => ({
  ok: false,
  reason: `old_text stands in ${count} places. Add lines around it until it names one, or set replace_all.`,
});

const unclearIndent = (found: readonly string[]): EditResult => {
  const reason =
    "The file is indented otherwise than old_text, and it isn't clear how far new_text is to be.";
  return { ok: false, reason: `${reason} Copy it from the file, which reads there:\n${found.join("\n")}` };
};

/** Of a line that was copied without its indentation: the next ones may be indented from there, or from the margin. */
function standsFurtherOut(indent: string, wanted: string, replacement: string): boolean {
  if (!indent || indent.trim() || /^\s|\n./.test(wanted)) return false;
  const [first = "", ...next] = replacement.split("\n");
  const isWithin =
    /[:{([]\s*$/.test(first) && next[0]?.startsWith(indent) && !/^\s/.test(next[0].slice(indent.length));
  return isWithin || next.some((line) => line.trim() && !line.startsWith(indent));
}

const withLineFeeds = (text: string) => text.replaceAll("\r\n", "\n");

/** Gives an edited text the line ends of the original: untouched lines their own, new ones those where they stand. */
function withLineEndsOf(original: string, edited: string): string {
  const linesOf = (text: string): string[] => text.match(/[^\n]*\n|[^\n]+$/g) ?? [];
  const [before, after] = [linesOf(original), linesOf(edited)];
  const isSame = (old: string | undefined, line: string | undefined) =>
    old !== undefined && withLineFeeds(old) === line;
  let start = 0;
  while (isSame(before[start], after[start])) start += 1;
  const most = Math.min(before.length, after.length) - start;
  let end = 0;
  while (end < most && isSame(before.at(-1 - end), after.at(-1 - end))) end += 1;
  // The last line of a file may have none.
  const near = [before[start], before[start - 1]].find((line) => line?.endsWith("\n"));
  const lineEnd = near?.endsWith("\r\n") ? "\r\n" : "\n";
  const changed = after.slice(start, after.length - end).map((line) => line.replace(/\n$/, lineEnd));
  return [...before.slice(0, start), ...changed, ...before.slice(before.length - end)].join("");
}

/**
 * Replaces one passage. The passage must match exactly; where it doesn't, lines that differ in white space at their
 * ends alone are accepted when they stand in one place only. Models write line feeds; the text keeps what it has.
 */
export function replaceText(text: string, wanted: string, replacement: string, all: boolean): EditResult {
  if (!text.includes("\r\n")) return replacePassage(text, wanted, replacement, all);
  const edit = replacePassage(withLineFeeds(text), withLineFeeds(wanted), withLineFeeds(replacement), all);
  return edit.ok ? { ...edit, text: withLineEndsOf(text, edit.text) } : edit;
}

function replacePassage(text: string, wanted: string, replacement: string, all: boolean): EditResult {
  if (wanted === "") return { ok: false, reason: "old_text is empty. Use write_file to write a whole file." };
  if (wanted === replacement) return { ok: false, reason: "old_text and new_text are the same." };
  const exact = findExact(text, wanted);
  const isAtEnd = !text.endsWith("\n") && `${text}\n`.endsWith(`\n${wanted}`);
  const count = exact.length + Number(isAtEnd);
  if (count > 1 && !all) return severalPlaces(count);
  const lines = text.split("\n");
  const wantedLines = wanted.replace(/\n$/, "").split("\n");
  const loose = wanted.trim() === "" ? [] : findLoose(lines, wantedLines);
  // A line with less indentation than the file's fits as well: the new lines would stand too far out.
  const isIndentedLess = /^[ \t]/.test(wanted) && /[ \t]/.test(text.charAt((exact[0] ?? 0) - 1));
  if (exact.length > 0 && (all || !isIndentedLess || loose.length !== 1)) {
    const line = text.slice(text.lastIndexOf("\n", (exact[0] ?? 0) - 1) + 1);
    const indent = line.slice(0, line.indexOf(wanted));
    if (!all && standsFurtherOut(indent, wanted, replacement))
      return unclearIndent([indent + wanted.replace(/\n$/, "")]);
    const parts = text.split(wanted);
    return { ok: true, text: parts.join(replacement), count: parts.length - 1 };
  }
  if (loose.length > 1) return severalPlaces(loose.length);
  const [start] = loose;
  if (start === undefined) {
    return { ok: false, reason: `old_text isn't in the file. ${closestPlace(lines, wantedLines)}` };
  }
  const found = lines.slice(start, start + wantedLines.length);
  const newLines = replacement === "" ? [] : replacement.replace(/\n$/, "").split("\n");
  const indented = reindent(newLines, wantedLines, found);
  if (!indented) return unclearIndent(found);
  lines.splice(start, wantedLines.length, ...indented);
  return { ok: true, text: lines.join("\n"), count: 1 };
}
