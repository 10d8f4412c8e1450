/** How well a query fits a text, and in which order the palette lists its commands. */
import type { PaletteCommand } from "./CommandPalette.tsx";

/** -1: no match. An exact match scores highest, then a beginning, a part, and letters in order. */
export function paletteScore(query: string, text: string): number {
  if (!query) return 0;
  const wanted = query.toLowerCase();
  const given = text.toLowerCase();
  if (given === wanted) return 1000;
  if (given.startsWith(wanted)) return 800 - (given.length - wanted.length);
  const at = given.indexOf(wanted);
  if (at >= 0) return 500 - at + (isWordStart(given, at) ? 40 : 0);
  return lettersInOrder(wanted, given);
}

function lettersInOrder(wanted: string, given: string): number {
  let matched = 0;
  let score = 0;
  let run = 0;
  let previous = -1;
  for (let at = 0; at < given.length && matched < wanted.length; at += 1) {
    if (given[at] !== wanted[matched]) {
      run = 0;
      continue;
    }
    run += 1;
    score += 2 * run + (isWordStart(given, at) ? 8 : 0);
    if (previous >= 0) score -= Math.min(at - previous - 1, 4);
    previous = at;
    matched += 1;
  }
  return matched === wanted.length ? Math.max(1, score) : -1;
}

const isWordStart = (text: string, index: number): boolean =>
  index === 0 || " /-_".includes(text.charAt(index - 1));

/** Keywords and the section count less than the title. */
function commandScore(query: string, command: PaletteCommand): number {
  const weighted = (text: string | undefined, weight: number) => {
    const score = text ? paletteScore(query, text) : -1;
    return score < 0 ? -1 : weight * score;
  };
  return Math.max(
    paletteScore(query, command.title),
    weighted(command.keywords, 0.6),
    weighted(command.section, 0.4),
  );
}

/** A blank query keeps all commands in their own order. */
export function rankCommands(query: string, commands: readonly PaletteCommand[]): PaletteCommand[] {
  if (!query.trim()) return [...commands];
  return commands
    .map((command) => ({ command, score: commandScore(query, command) }))
    .filter(({ score }) => score >= 0)
    .sort((a, b) => b.score - a.score)
    .map(({ command }) => command);
}
