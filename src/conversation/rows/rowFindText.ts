/*
 * Joins the texts of a row and its card into one string for searching, going down into the rows of
 * sub-agents, and remembers the string for each row object.
 */
import type { ThreadCard, ThreadRow } from "./types.ts";

function cardTexts(card: ThreadCard): unknown[] {
  switch (card.kind) {
    case "terminal":
      return [card.command, ...card.chunks.map(({ text }) => text)];
    case "todos":
      return card.items.map(({ title }) => title);
    case "confirm":
      return [card.title, card.detail, card.command, card.tool];
    case "question":
      return [
        ...card.prompts.flatMap(({ question, options }) => [question, ...options.map(({ label }) => label)]),
        ...(card.answers ?? []).map((answer) => answer?.custom),
      ];
    case "elicit":
      return [card.server, card.message];
    case "iterate":
      return [card.reason];
    case "explore":
      return [card.name, card.description, ...card.children.map(rowFindText)];
  }
}

/**
 * Keyed by the object, which works because rows that were handed out are replaced and not changed.
 * A row that is still being edited in place would keep its old text here.
 */
const textOfRow = new WeakMap<ThreadRow, string>();

/** Everything in a row that can be searched, also what it hides while it is closed. */
export function rowFindText(row: ThreadRow): string {
  const known = textOfRow.get(row);
  if (known !== undefined) return known;
  const { verb, target, path, note, detail, symbol, text, card } = row;
  const texts = [
    verb,
    target,
    path !== target && path,
    note,
    detail,
    symbol,
    text,
    ...(card ? cardTexts(card) : []),
  ];
  // Drops the `false` of a path that equals its target, absent fields and blanks, so no double
  // spaces arise.
  const found = texts.filter((value) => typeof value === "string" && value.trim() !== "").join(" ");
  textOfRow.set(row, found);
  return found;
}
