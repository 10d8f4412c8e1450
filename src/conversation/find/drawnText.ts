/** The text that an entry shows when it is drawn, for entries that aren't at the moment. */

import { plainText } from "../../lib/format/plainText.ts";
import { baseName } from "../../lib/paths.ts";
import { rowFindText } from "../rows/rowFindText.ts";
import { stepGroupSummary } from "../rows/stepGroups.ts";
import type { ThreadRow } from "../rows/types.ts";
import type { ThreadItem } from "../state/threadItems.ts";

/**
 * The order of the tests matters: text and reasoning rows are settled by their type before a card
 * is looked at, and a terminal card counts only with its command, while other cards use the text
 * of the full search.
 */
function rowText(row: ThreadRow): string {
  const { type, text = "", verb, target, path, note, symbol, card } = row;
  if (type === "text") return plainText(text);
  if (type === "reasoning") return "Thought";
  if (card?.kind === "terminal") return card.command;
  if (card) return rowFindText(row);
  // Parts that are undefined join as empty strings, so they add spaces but never the word
  // "undefined".
  return [verb, path ? baseName(path) : target, note, symbol].join(" ");
}

export function drawnTextOf(item: ThreadItem): string {
  const digest = item.turn.digest;
  switch (item.kind) {
    case "prompt":
      return item.turn.prompt;
    case "note":
      return item.text;
    case "row":
      return rowText(item.row);
    case "group":
      // The entries hold indexes into the digest's rows, not the rows themselves, so each has to
      // be looked up first.
      return stepGroupSummary(
        item.entries.map(({ index }) => digest?.rows[index] as ThreadRow),
        item.entries.map(({ repeat }) => repeat),
      );
    case "ready":
      return digest?.readyPath ?? "";
    case "answer":
      return plainText(digest?.final ?? "");
    case "failure":
      return digest?.failed ?? "";
  }
}
