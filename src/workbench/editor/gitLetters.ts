/** One letter for each changed file of the open folder. */
import { changedPath } from "../../services/git/paths.ts";
import type { GitStatus } from "../../services/git/status.ts";

/** Of git's two letters the one that matters most to the reader. */
export function gitLetter(status: string): string {
  const letters = status.trim();
  if (letters === "??") return "U";
  return ["A", "D", "R", "M"].find((letter) => letters.includes(letter)) ?? letters[0] ?? "M";
}

/** Git names an untracked folder, and none of the files in it. */
export function letterOf(letters: ReadonlyMap<string, string>, path: string): string | undefined {
  const own = letters.get(path);
  if (own) return own;
  for (let end = path.lastIndexOf("/"); end > 0; end = path.lastIndexOf("/", end - 1)) {
    const letter = letters.get(path.slice(0, end + 1));
    if (letter) return letter;
  }
  return undefined;
}

export const gitLetters = ({ changes }: GitStatus): ReadonlyMap<string, string> =>
  new Map(changes.map(({ path, status }) => [changedPath(path), gitLetter(status)]));
