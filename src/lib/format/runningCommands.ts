import { lastSegment } from "../paths.ts";
import { clipLine } from "./clip.ts";

const MOST_NAMED = 3;
const LONGEST = 60;

/** Names for a sentence that lists them: a question tells what it would end. */
export function nameCommands(commands: readonly string[]): string[] {
  const names = commands.slice(0, MOST_NAMED).map((command) => `“${clipLine(asKnown(command), LONGEST)}”`);
  const left = commands.length - names.length;
  return left > 0 ? [...names, `${left} more`] : names;
}

/** For the same question: what web pages would lose. No line where there are none. */
export function tellUnsaved(titles: readonly string[]): string[] {
  const names = [...new Set(titles)].map((title) => `“${clipLine(title, LONGEST)}”`);
  if (names.length === 0) return [];
  return [`Changes you made in ${new Intl.ListFormat("en").format(names)} may not be saved.`];
}

const withoutFolder = (word: string) => (/^(~|\.{0,2})\/./.test(word) ? lastSegment(word) : word);

/**
 * The system tells where an interpreter and its script lie, which nobody has typed. Other arguments lose their folders
 * only where there is no room for them.
 */
function asKnown(command: string): string {
  const words = command.trim().split(/\s+/);
  const script = words.findIndex((word, index) => index > 0 && !word.startsWith("-"));
  const line = words
    .map((word, index) => (index === 0 || index === script ? withoutFolder(word) : word))
    .join(" ");
  return line.length > LONGEST ? words.map(withoutFolder).join(" ") : line;
}
