/** Puts new lines into a file that is indented otherwise than the model has copied it. */
import { diffArrays } from "diff";

/** What nearly all models take for one step. */
const USUAL_STEP = 4;

export const indentOf = (line: string): string => /^[ \t]*/.exec(line)?.[0] ?? "";
const isBlank = (line: string) => line.trim() === "";
const signOf = (indent: string) => (/^ *$/.test(indent) ? " " : /^\t*$/.test(indent) ? "\t" : "");

type Translate = (indent: string) => string | undefined;

/** Learns from lines that stand in both texts. What they don't tell is undefined. */
function learnIndents(wanted: readonly string[], found: readonly string[]): Translate {
  const known = new Map<string, string | undefined>();
  wanted.forEach((line, index) => {
    if (isBlank(line)) return;
    const [from, to] = [indentOf(line), indentOf(found[index] ?? "")];
    known.set(from, known.has(from) && known.get(from) !== to ? undefined : to);
  });
  const pairs = [...known].sort(([a], [b]) => a.length - b.length);
  const signs = (side: 0 | 1) => [
    ...new Set(pairs.flatMap((pair) => (pair[side] ? [signOf(pair[side])] : []))),
  ];
  const [[from = ""] = [], [to = ""] = []] = [signs(0), signs(1)];
  const [first, last] = [pairs[0], pairs.at(-1)];
  if (!first || !last || signs(0).length > 1 || signs(1).length > 1) return (indent) => known.get(indent);
  const lengths = ([old, next = ""]: [string, string | undefined]) => [old.length, next.length] as const;
  const [[oldFirst, nextFirst], [oldLast, nextLast]] = [lengths(first), lengths(last)];

  /** How many signs stand for one of the model's; undefined when it isn't clear. */
  const stepOf = (sign: string): number | undefined => {
    if (oldLast > oldFirst) return (nextLast - nextFirst) / (oldLast - oldFirst);
    if (sign === (to || sign)) return 1;
    if (oldFirst === nextFirst * USUAL_STEP && oldFirst > 0) return 1 / USUAL_STEP;
    return nextFirst === oldFirst * USUAL_STEP && oldFirst > 0 ? USUAL_STEP : undefined;
  };
  const translate: Translate = (indent) => {
    const sign = signOf(indent || from);
    const step = stepOf(sign);
    if (step === undefined || (from && indent && sign !== from)) return undefined;
    const length = nextFirst + (indent.length - oldFirst) * step;
    return Number.isInteger(length) && length >= 0 ? (to || sign).repeat(length) : undefined;
  };
  const isRule = pairs.every(([old, next]) => next !== undefined && translate(old) === next);
  return (indent) => (known.has(indent) ? known.get(indent) : isRule ? translate(indent) : undefined);
}

/**
 * The replacement as it belongs where the wanted lines were found. Lines that it leaves alone stay as they are in the file.
 * Undefined when it isn't clear how far a new line is to be indented.
 */
export function reindent(
  replacement: readonly string[],
  wanted: readonly string[],
  found: readonly string[],
): string[] | undefined {
  const translate = learnIndents(wanted, found);
  const lines: string[] = [];
  let at = 0;
  for (const { added, removed, value } of diffArrays([...wanted], [...replacement])) {
    if (!added && !removed) lines.push(...found.slice(at, at + value.length));
    if (!added) at += value.length;
    else
      for (const line of value) {
        const from = indentOf(line);
        const to = isBlank(line) ? from : translate(from);
        if (to === undefined) return undefined;
        lines.push(to + line.slice(from.length));
      }
  }
  return lines;
}
