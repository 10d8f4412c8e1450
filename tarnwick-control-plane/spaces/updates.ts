/*
 * Hands a client what is new since its cursor, as two streams: new messages in the order of their
 * ids, and changed ones in the order of their change numbers. The returned cursor goes back in as
 * `since` on the next call, at once if `more` is true.
 */
import type { SpacesUpdates, SpacesUpdatesCursor } from "../../src/lib/spaces/records.ts";
import type { Account } from "../accounts/accounts.ts";
import type { Database } from "../shared/database.ts";
import { selectMessages } from "./messages.ts";

export type { SpacesUpdates as Updates, SpacesUpdatesCursor as UpdatesCursor };

export const readCursor = (db: Database, { tenantId }: Account): SpacesUpdatesCursor => {
  const newest = <T>(column: string, condition: string) =>
    db.get<{ value: T | null }>(
      `SELECT max(${column}) AS value FROM spaces_messages WHERE tenant_id = ? AND ${condition}`,
      tenantId,
    )?.value ?? 0;
  return {
    latest_id: newest("id", "source_id IS NULL"),
    changes_latest: newest("change", "change IS NOT NULL"),
  };
};

const MOST_AT_ONCE = 500;

/**
 * What was said and changed since, in every conversation that the account may read. Imported messages are old:
 * they come with their conversation.
 */
export function readUpdates(db: Database, account: Account, since: SpacesUpdatesCursor): SpacesUpdates {
  // Read before the lists, so that a message landing in between comes again next time rather than
  // being skipped.
  const newest = readCursor(db, account);
  const messages = selectMessages(
    db,
    account,
    `m.tenant_id = ?1 AND m.source_id IS NULL AND m.id > ?3 ORDER BY m.id LIMIT ${MOST_AT_ONCE}`,
    since.latest_id,
  );
  const changes = db.all<{ id: number; change: number }>(
    `SELECT id, change FROM spaces_messages WHERE tenant_id = ? AND change > ? ORDER BY change LIMIT ${MOST_AT_ONCE}`,
    account.tenantId,
    since.changes_latest,
  );
  const changed = selectMessages(
    db,
    account,
    "m.id IN (SELECT value FROM json_each(?3)) ORDER BY m.change",
    JSON.stringify(changes.map(({ id }) => id)),
  );
  // A full list moves its cursor only to its own last row. With 700 changes waiting, the first
  // call stops at the 500th and the next brings the other 200.
  const isCut = (list: readonly unknown[]) => list.length === MOST_AT_ONCE;
  return {
    latest_id: (isCut(messages) && messages.at(-1)?.id) || newest.latest_id,
    changes_latest: (isCut(changes) && changes.at(-1)?.change) || newest.changes_latest,
    messages,
    changed,
    more: isCut(messages) || isCut(changes),
  };
}
