/*
 * Stores the words of messages and finds messages by words. Both the indexed body and each sought
 * word pass through foundWords, so that they meet in the same form.
 */
import type { SpacesSearch } from "../../src/lib/spaces/records.ts";
import type { Account } from "../accounts/accounts.ts";
import { mayReadResults } from "../agent-team/tasks/tasks.ts";
import type { Services } from "../group.ts";
import type { Database } from "../shared/database.ts";
import { foundWords } from "../shared/searchWords.ts";
import { selectMessages, tasksInMessages } from "./messages.ts";

export const indexWords = (db: Database, messageId: number, body: string) =>
  db.run("INSERT INTO spaces_words (rowid, body) VALUES (?, ?)", messageId, foundWords(body));

const MOST_FOUND = 100;

/** The newest messages that hold every word of the text, or a longer one that begins with it. */
export async function searchMessages(
  { db, search }: Pick<Services, "db" | "search">,
  account: Account,
  text: string,
): Promise<SpacesSearch> {
  const words = text.match(/[\p{L}\p{N}\p{M}]+/gu) ?? [];
  if (words.length === 0) return { messages: [] };
  // `invo muller` becomes `"invo"* AND "muller"*`; within the quotes a word such as NOT is sought
  // like others.
  const ids = await search.findMessages({
    tenantId: account.tenantId,
    accountId: account.id,
    words: words.map((word) => `"${foundWords(word)}"*`).join(" AND "),
    most: MOST_FOUND,
  });
  const messages = selectMessages(
    db,
    account,
    "m.deleted = 0 AND m.id IN (SELECT value FROM json_each(?3)) ORDER BY m.id DESC",
    JSON.stringify(ids),
  ).filter((message) => mayReadResults(db, account, tasksInMessages(db, [message])));
  // Judged by the ids found, before deleted and unreadable messages drop out, so fewer than 100
  // messages can still come with more.
  return { messages, more: ids.length === MOST_FOUND };
}
