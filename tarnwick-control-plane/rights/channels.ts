import type { Database } from "../shared/database.ts";

/**
 * The channels that an account may read, for a query with the workspace as ?1 and the account as ?2. Whatever is
 * asked about a conversation, its messages or its files goes through this.
 */
export const READABLE_CHANNELS = `(SELECT id FROM spaces_channels WHERE tenant_id = ?1 AND kind = 'public'
  UNION ALL SELECT channel_id FROM spaces_members WHERE account_id = ?2)`;

/** Where the message was written, also when it was deleted since. */
export const channelOf = (db: Database, messageId: string): string | undefined =>
  db.get<{ id: string }>("SELECT channel_id AS id FROM spaces_messages WHERE id = ?", Number(messageId))?.id;
