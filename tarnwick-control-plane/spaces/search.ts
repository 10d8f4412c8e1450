import type { Account } from "../accounts/accounts.ts";
import { mayReadResults } from "../agent-team/tasks/tasks.ts";
import type { Database } from "../shared/database.ts";
import { withSpaces } from "../shared/searchWords.ts";
import { type Message, selectMessages, tasksInMessages } from "./messages.ts";

export const indexWords = (db: Database, messageId: number, body: string) =>
  db.run("INSERT INTO spaces_words (rowid, body) VALUES (?, ?)", messageId, withSpaces(body));

const MOST_FOUND = 100;

/** The newest messages that hold every word of the text, or a longer one that begins with it. */
export function searchMessages(db: Database, account: Account, text: string): Message[] {
  const words = text.match(/[\p{L}\p{N}\p{M}]+/gu) ?? [];
  if (words.length === 0) return [];
  return selectMessages(
    db,
    account,
    `m.id IN (SELECT rowid FROM spaces_words WHERE spaces_words MATCH ?3) ORDER BY m.id DESC LIMIT ${MOST_FOUND}`,
    words.map((word) => `"${withSpaces(word)}"*`).join(" AND "),
  ).filter((message) => mayReadResults(db, account, tasksInMessages(db, [message])));
}
