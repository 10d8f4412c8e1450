import { clipLine } from "./clip.ts";

const MOST_NAMED = 3;
const LONGEST = 60;

/** Names for a sentence that lists them: a question tells what it would end. */
export function nameCommands(commands: readonly string[]): string[] {
  const names = commands.slice(0, MOST_NAMED).map((command) => `“${clipLine(command, LONGEST)}”`);
  const left = commands.length - names.length;
  return left > 0 ? [...names, `${left} more`] : names;
}
