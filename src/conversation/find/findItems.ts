/** What can be searched in a thread, and where a text occurs in it. */
import { escapeRegExp } from "../../lib/escapeRegExp.ts";
import { rowFindText } from "../rows/rowFindText.ts";
import { findIdForAnswer, findIdForGroup, findIdForPrompt, findIdForRow } from "../state/threadItems.ts";
import type { ThreadTurn } from "../thread/threadModel.ts";

export interface FindItem {
  id: string;
  text: string;
  turn: number;
  /** The step group that the row lies in. */
  groupId?: string;
}
export interface FindMatch {
  nodeId: string;
  groupId: string | undefined;
  turn: number;
  /** All that the item says. */
  text: string;
  /** In that text; `end` is behind the last character. */
  start: number;
  end: number;
}
export interface FindOptions {
  matchCase: boolean;
  wholeWord: boolean;
  useRegex: boolean;
}

/**
 * The cached items contain the turn's position, so a turn object must keep its index in the
 * thread, and a changed turn must come as a new object.
 */
const itemsOfTurn = new WeakMap<ThreadTurn, FindItem[]>();

function groupsOfRows({ steps }: ThreadTurn, turn: number): Map<number, string> {
  const groups = new Map<number, string>();
  for (const step of steps) {
    if (step.kind !== "group") continue;
    // Named after its first row, so a group keeps its id while rows are added at its end. Entries
    // 4, 5 and 6 of turn 2 all map to findIdForGroup(2, 4).
    const id = findIdForGroup(turn, step.entries[0]?.index ?? 0);
    for (const { index } of step.entries) groups.set(index, id);
  }
  return groups;
}

/**
 * Blank texts are filtered out last, after the ids have been made from the original row positions,
 * so a dropped row doesn't shift the ids of those behind it.
 */
function buildTurnFindItems(shown: ThreadTurn, turn: number): FindItem[] {
  const groups = groupsOfRows(shown, turn);
  const rows = shown.digest?.rows ?? [];
  return [
    { id: findIdForPrompt(turn), text: shown.prompt, turn },
    ...rows.map((row, index): FindItem => {
      const groupId = groups.get(index);
      return { id: findIdForRow(turn, index), text: rowFindText(row), turn, ...(groupId && { groupId }) };
    }),
    { id: findIdForAnswer(turn), text: shown.digest?.final ?? "", turn },
  ].filter(({ text }) => text.trim());
}

export function buildFindItems(turns: readonly ThreadTurn[]): FindItem[] {
  return turns.flatMap((turn, index) => {
    const known = itemsOfTurn.get(turn);
    if (known) return known;
    const items = buildTurnFindItems(turn, index);
    itemsOfTurn.set(turn, items);
    return items;
  });
}

/** null for an empty query and for a pattern that can't be read. */
export function buildFindRegex(
  query: string,
  { matchCase, wholeWord, useRegex }: FindOptions,
): RegExp | null {
  if (!query) return null;
  const pattern = useRegex ? query : escapeRegExp(query);
  try {
    // The inner group applies the word boundaries to the whole pattern; without it, a|b would mean
    // a boundary before a or one after b. The g flag is required, as matchAll throws without it.
    return new RegExp(wholeWord ? `\\b(?:${pattern})\\b` : pattern, matchCase ? "g" : "gi");
  } catch {
    return null;
  }
}

function matchesOfItem({ id, text, turn, groupId }: FindItem, regex: RegExp): FindMatch[] {
  // A pattern such as a* also matches the empty string, and those matches are dropped. matchAll
  // works on a copy of the regex, so no lastIndex carries over from one item to the next.
  return [...text.matchAll(regex)]
    .filter(([found]) => found.length > 0)
    .map(({ index, 0: found }) => ({
      nodeId: id,
      groupId,
      turn,
      text,
      start: index,
      end: index + found.length,
    }));
}

/** Looks through each item once, however often the growing thread is searched. */
export function createFinder(
  query: string,
  options: FindOptions,
): (items: readonly FindItem[]) => FindMatch[] {
  const regex = buildFindRegex(query, options);
  if (!regex) return () => [];
  // Relies on buildFindItems returning the same item objects for an unchanged turn. The matches
  // hold for one query and one set of options, so each finder has a cache of its own.
  const known = new WeakMap<FindItem, FindMatch[]>();
  return (items) =>
    items.flatMap((item) => {
      const matches = known.get(item) ?? matchesOfItem(item, regex);
      known.set(item, matches);
      return matches;
    });
}

/**
 * The second remainder handles negative numbers: of 5 matches, index -1 becomes (-1 + 5) % 5 = 4,
 * and 5 becomes 0. A count of 0 gives 0 instead of NaN.
 */
export const wrapIndex = (index: number, count: number): number =>
  count <= 0 ? 0 : ((index % count) + count) % count;

/**
 * Takes a position counted from zero: 0 with a total of 3 reads "1 of 3".
 */
export const findCounterText = (current: number, total: number): string =>
  total === 0 ? "No results" : `${current + 1} of ${total}`;
