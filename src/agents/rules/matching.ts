/** Which rules and skills fit a prompt and the files that are open. */
import { globToRegExp } from "../../lib/globToRegExp.ts";
import { namedIn } from "../../lib/guidance.ts";

const withoutLeadingSlash = (path: string) => path.replace(/^\.?\/+/, "");

/** A glob may fit the path or the file's name alone. */
export const pathMatchesGlobs = (globs: readonly string[], path: string): boolean => globMatcher(globs)(path);

/** A test for many paths, which reads the patterns only once. */
export function globMatcher(globs: readonly string[]): (path: string) => boolean {
  const patterns = globs
    .map((glob) => withoutLeadingSlash(glob.trim()))
    .filter(Boolean)
    .map(globToRegExp);
  return (path) => {
    const relative = withoutLeadingSlash(path);
    const name = relative.split("/").pop() ?? relative;
    return patterns.some((pattern) => pattern.test(relative) || pattern.test(name));
  };
}

/** Words of three letters and more, in lower case. */
const tokenizeWords = (text: string): string[] =>
  text
    .toLowerCase()
    .split(/[^a-z0-9_]+/)
    .filter((word) => word.length >= 3);

export interface Occasion {
  /** Whether the prompt names it. */
  mentions(name: string): boolean;
  /** Whether the prompt has a word in common with the text. */
  sharesWord(text: string): boolean;
  hasOpenFile(globs: readonly string[]): boolean;
}

export function occasionOf(prompt: string, activePaths: readonly string[]): Occasion {
  const words = new Set(tokenizeWords(prompt));
  return {
    mentions: namedIn(prompt),
    sharesWord: (text) => tokenizeWords(text).some((word) => words.has(word)),
    hasOpenFile: (globs) => activePaths.some((path) => pathMatchesGlobs(globs, path)),
  };
}
