/** Diffs of earlier versions, which came without the texts before and after. */
import { parsePatch } from "diff";

/** Where these lines stand, when that is one place. */
function onlyPlace(lines: readonly string[], wanted: readonly string[]): number | undefined {
  const places = lines.flatMap((_, start) =>
    wanted.every((line, index) => lines[start + index] === line) ? [start] : [],
  );
  return wanted.length > 0 && places.length === 1 ? places[0] : undefined;
}

/** The text without an edit; undefined where it isn't sure which lines are those of the edit. */
export function withoutDiff(text: string | null, unified: string): string | null | undefined {
  const [patch] = parsePatch(unified);
  if (text === null || !patch || patch.hunks.length === 0) return undefined;
  const isNew = /^--- \/dev\/null/m.test(unified);
  const lines = text.split("\n");
  for (const hunk of patch.hunks) {
    const hasSign = (sign: string) => (line: string) => line.startsWith(" ") || line.startsWith(sign);
    const side = (sign: string) => hunk.lines.filter(hasSign(sign)).map((line) => line.slice(1));
    const place = onlyPlace(lines, side("+"));
    if (place === undefined) return undefined;
    lines.splice(place, side("+").length, ...side("-"));
  }
  const left = lines.join("\n");
  return isNew ? (left === "" ? null : undefined) : left;
}
