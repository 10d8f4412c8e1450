import type { ThreadCard, ThreadRow } from "./types.ts";

export interface TurnEnd {
  /** The agents came to their end themselves; only then may a command of theirs go on. */
  completed: boolean;
  /** Whether an answer to a question would still be heard. */
  hearsAnswers: boolean;
}

function endCard(card: ThreadCard, end: TurnEnd): ThreadCard {
  switch (card.kind) {
    case "terminal":
      return card.done ? card : { ...card, done: true, outcome: end.completed ? "left running" : "stopped" };
    case "explore": {
      const children = endRows(card.children, end);
      if (card.done) return children === card.children ? card : { ...card, children };
      return { ...card, children, done: true, ok: false };
    }
    case "question":
      return card.answered || end.hearsAnswers ? card : { ...card, expired: true };
    case "confirm":
    case "iterate":
    case "elicit":
      return card.resolved === undefined ? { ...card, expired: true } : card;
    default:
      return card;
  }
}

/**
 * The rows of a turn that is over. Calls, commands and requests that were open then stay without an event of
 * their end, and would seem to go on for ever.
 */
export function endRows(rows: ThreadRow[], end: TurnEnd): ThreadRow[] {
  const next = rows.map((row) => {
    const card = row.card && endCard(row.card, end);
    const isCut = row.type === "action" && row.inflight && row.ok === undefined;
    if (card === row.card && !isCut) return row;
    return { ...row, ...(card && { card }), ...(isCut && { inflight: false, unfinished: true }) };
  });
  return next.some((row, i) => row !== rows[i]) ? next : rows;
}
