/** Where in its line a search has found something. */
import { escapeRegExp } from "../../lib/escapeRegExp.ts";
import type { TextSearch } from "../../services/search/textSearch.ts";

export interface FoundText {
  before: string;
  found: string;
  after: string;
}

const SHOWN_LENGTH = 200;
/** The text before a hit is cut to this length, so that the hit itself is in sight in a narrow list. */
const SHOWN_BEFORE = 16;

/** The pattern as the search tool understands it; null for one that only that tool knows. */
function patternOf({ query, regex, caseSensitive }: TextSearch): RegExp | null {
  const text = query.trim();
  const ignoresCase = !caseSensitive && text === text.toLowerCase();
  try {
    return new RegExp(regex ? text : escapeRegExp(text), ignoresCase ? "i" : "");
  } catch {
    return null;
  }
}

export function foundIn(line: string, search: TextSearch): FoundText {
  const text = line.trim();
  const match = patternOf(search)?.exec(text);
  if (!match?.[0]) return { before: text.slice(0, SHOWN_LENGTH), found: "", after: "" };
  const [found] = match;
  const before = text.slice(0, match.index);
  const end = match.index + found.length;
  return {
    before: before.length > SHOWN_BEFORE * 1.5 ? `…${before.slice(-SHOWN_BEFORE)}` : before,
    found: found.slice(0, SHOWN_LENGTH),
    after: text.slice(end, end + SHOWN_LENGTH),
  };
}
