/** One letter for each changed file of the open folder. */
import { changedPath } from "../../services/git/paths.ts";
import type { GitStatus } from "../../services/git/status.ts";

/** Of git's two letters the one that matters most to the reader. */
export function gitLetter(status: string): string {
  const letters = status.trim();
  if (letters === "??") return "U";
  return ["A", "D", "R", "M"].find((letter) => letters.includes(letter)) ?? letters[0] ?? "M";
}

export const gitLetters = ({ changes }: GitStatus): ReadonlyMap<string, string> =>
  new Map(changes.map(({ path, status }) => [changedPath(path), gitLetter(status)]));
