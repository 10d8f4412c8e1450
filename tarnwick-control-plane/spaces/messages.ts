import type { SQLInputValue } from "node:sqlite";
import type { SpacesMessage } from "../../src/lib/spaces/records.ts";
import type { Account } from "../accounts/accounts.ts";
import { readCopy } from "../agent-team/tasks/tasks.ts";
import { READABLE_CHANNELS } from "../rights/channels.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { messageDays } from "./messageDays.ts";

const NOT_ENGLISH = "body GLOB '*[^' || char(1) || '-~]*'";

export const messageMigrations: Migrations = {
  group: "spaces-messages",
  steps: [
    `CREATE TABLE spaces_messages (
       -- The time in microseconds, or a little later: the order of a conversation, also for messages that are imported
       id INTEGER PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       channel_id TEXT NOT NULL REFERENCES spaces_channels (id) ON DELETE CASCADE,
       thread_root_id INTEGER,
       -- Null for somebody without an account here
       author_id TEXT,
       author_name TEXT NOT NULL,
       author_kind TEXT NOT NULL,
       body TEXT NOT NULL,
       created_at TEXT NOT NULL,
       edited INTEGER NOT NULL DEFAULT 0,
       deleted INTEGER NOT NULL DEFAULT 0,
       pinned INTEGER NOT NULL DEFAULT 0,
       -- Rises over the workspace with everything that happens to a message after it was sent
       change INTEGER,
       -- What an imported message was called where it comes from
       source_id TEXT
     );
     CREATE INDEX spaces_messages_by_channel ON spaces_messages (channel_id, id) WHERE thread_root_id IS NULL;
     CREATE INDEX spaces_messages_by_thread ON spaces_messages (thread_root_id, id) WHERE thread_root_id IS NOT NULL;
     CREATE INDEX spaces_messages_unread ON spaces_messages (channel_id, id) WHERE source_id IS NULL;
     CREATE INDEX spaces_messages_new ON spaces_messages (tenant_id, id) WHERE source_id IS NULL;
     CREATE INDEX spaces_messages_changed ON spaces_messages (tenant_id, change) WHERE change IS NOT NULL;
     CREATE INDEX spaces_messages_pinned ON spaces_messages (channel_id) WHERE pinned = 1;
     CREATE UNIQUE INDEX spaces_messages_source ON spaces_messages (channel_id, source_id) WHERE source_id IS NOT NULL;
     CREATE TABLE spaces_reactions (
       message_id INTEGER NOT NULL REFERENCES spaces_messages (id) ON DELETE CASCADE,
       emoji TEXT NOT NULL,
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       PRIMARY KEY (message_id, emoji, account_id)
     );
     CREATE TABLE spaces_files (
       file_id TEXT PRIMARY KEY REFERENCES files (id) ON DELETE CASCADE,
       message_id INTEGER NOT NULL REFERENCES spaces_messages (id) ON DELETE CASCADE
     );
     CREATE INDEX spaces_files_by_message ON spaces_files (message_id);
     CREATE VIRTUAL TABLE spaces_words USING fts5 (body, content = '', contentless_delete = 1, tokenize = 'unicode61');
     CREATE TRIGGER spaces_message_removed AFTER DELETE ON spaces_messages BEGIN
       DELETE FROM spaces_words WHERE rowid = old.id;
     END;`,
    // What its writer's window called it: sent again because the answer was lost, it is still the same message.
    `ALTER TABLE spaces_messages ADD COLUMN draft_id TEXT;
     CREATE UNIQUE INDEX spaces_messages_draft ON spaces_messages (author_id, draft_id) WHERE draft_id IS NOT NULL;`,
    `-- The agent's task whose result it is
     ALTER TABLE spaces_messages ADD COLUMN task_id TEXT;`,
    messageDays,
    // All that the numbers of unread messages ask for: the messages themselves lie far apart.
    `DROP INDEX spaces_messages_unread;
     CREATE INDEX spaces_messages_unread ON spaces_messages (channel_id, id, deleted, author_id) WHERE source_id IS NULL;`,
    // Finds all messages of a channel as well, imported ones too: without it, each imported channel had those of all
    // others read. An index for that alone would be taken where a better one fits.
    `DROP INDEX spaces_messages_unread;
     CREATE INDEX spaces_messages_of_channel ON spaces_messages (channel_id, source_id, id, deleted, author_id);`,
    // The index itself knows only some accents, and not that Łukasz is looked for as "lukasz".
    `DELETE FROM spaces_words WHERE rowid IN (SELECT id FROM spaces_messages WHERE ${NOT_ENGLISH});
     INSERT INTO spaces_words (rowid, body)
       SELECT id, found_words(body) FROM spaces_messages WHERE ${NOT_ENGLISH};`,
  ],
};

export type Message = SpacesMessage;

type Flag = "edited" | "deleted" | "pinned";
type MessageRow = Omit<Message, Flag | "reactions" | "files"> &
  Record<Flag, number> & { reactions: string; files: string; task_id: string | null };

const MESSAGE = `SELECT m.id, m.channel_id, m.thread_root_id, coalesce(a.name, m.author_name) AS author,
    coalesce(m.author_id, '') AS author_user_id, m.author_kind, m.body, m.created_at, m.edited, m.deleted, m.pinned, m.task_id, m.draft_id,
    (SELECT count(*) FROM spaces_messages r WHERE r.thread_root_id = m.id AND r.deleted = 0) AS reply_count,
    (SELECT json_group_array(json_array(emoji, count, mine)) FROM (
       SELECT emoji, count(*) AS count, max(account_id = ?2) AS mine FROM spaces_reactions
       WHERE message_id = m.id GROUP BY emoji ORDER BY min(rowid))) AS reactions,
    (SELECT json_group_array(json_object('id', f.id, 'name', f.name, 'size_bytes', f.size_bytes, 'status', f.status))
       FROM spaces_files s JOIN files f ON f.id = s.file_id WHERE s.message_id = m.id) AS files,
    c.name AS channel_name
  FROM spaces_messages m JOIN spaces_channels c ON c.id = m.channel_id LEFT JOIN accounts a ON a.id = m.author_id
  WHERE m.channel_id IN ${READABLE_CHANNELS} AND`;

const toMessage = (db: Database, account: Account, { task_id, ...row }: MessageRow): Message => ({
  ...row,
  body: readCopy(db, account, row.body, task_id),
  edited: row.edited === 1,
  deleted: row.deleted === 1,
  pinned: row.pinned === 1,
  reactions: (JSON.parse(row.reactions) as [string, number, number][]).map(([emoji, count, mine]) => ({
    emoji,
    count,
    mine: mine === 1,
  })),
  files: JSON.parse(row.files),
});

/** Messages as the account sees them, none of which it may not. The values of the condition begin with ?3. */
export const selectMessages = (
  db: Database,
  account: Account,
  condition: string,
  ...values: SQLInputValue[]
) =>
  db
    .all<MessageRow>(`${MESSAGE} ${condition}`, account.tenantId, account.id, ...values)
    .map((row) => toMessage(db, account, row));

/** The tasks whose results are among the messages. */
export const tasksInMessages = (db: Database, messages: readonly Pick<Message, "id">[]): string[] =>
  db
    .all<{ id: string }>(
      `SELECT task_id AS id FROM spaces_messages
       WHERE task_id IS NOT NULL AND id IN (SELECT value FROM json_each(?))`,
      JSON.stringify(messages.map(({ id }) => id)),
    )
    .map(({ id }) => id);

const PAGE = 100;
const NEWEST = Number.MAX_SAFE_INTEGER;

/** The newest top-level messages before the given one, the oldest of them first. */
export const listMessages = (db: Database, account: Account, channelId: string, beforeId = NEWEST) =>
  selectMessages(
    db,
    account,
    `m.channel_id = ?3 AND m.thread_root_id IS NULL AND m.id < ?4 ORDER BY m.id DESC LIMIT ${PAGE}`,
    channelId,
    beforeId,
  ).reverse();

/** The newest replies before the given one, and with the first page what they reply to. */
export function listThread(db: Database, account: Account, rootId: number, beforeId = NEWEST): Message[] {
  const replies = selectMessages(
    db,
    account,
    `m.thread_root_id = ?3 AND m.id < ?4 ORDER BY m.id DESC LIMIT ${PAGE}`,
    rootId,
    beforeId,
  ).reverse();
  return beforeId === NEWEST ? [requireMessage(db, account, rootId), ...replies] : replies;
}

export const listPins = (db: Database, account: Account, channelId: string) =>
  selectMessages(db, account, "m.channel_id = ?3 AND m.pinned = 1 ORDER BY m.id DESC", channelId);

/** Fails in the same way for a message that isn't there and one in a conversation of others. */
export function requireMessage(db: Database, account: Account, id: number): Message {
  const [message] = selectMessages(db, account, "m.id = ?3", id);
  if (!message) throw failure(404, "That message isn't available to you.");
  return message;
}

/** For everything that can be done to a message: nothing any more once it was deleted. */
export function requirePresent(db: Database, account: Account, id: number): Message {
  const message = requireMessage(db, account, id);
  if (message.deleted) throw failure(410, "That message was deleted.");
  return message;
}
