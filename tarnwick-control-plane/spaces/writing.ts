/** What people do with messages: write, react, pin. */
import type { Account } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import type { Database } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { type Channel, join } from "./channels.ts";
import { type Message, requireMessage } from "./messages.ts";
import { tellOfReply, tellOthers } from "./notices.ts";
import { indexWords } from "./search.ts";

export interface NewMessage {
  body: string;
  thread_root_id: number | null;
  file_ids: string[];
  draft_id?: string | undefined;
}

/** The message that an earlier try has left; undefined when none got here. */
export function findSent(db: Database, account: Account, draftId: string | undefined): Message | undefined {
  const sent = db.get<{ id: number }>(
    "SELECT id FROM spaces_messages WHERE author_id = ? AND draft_id = ?",
    account.id,
    draftId ?? null,
  );
  return sent && requireMessage(db, account, sent.id);
}

/** The files must be the account's own. Whoever it concerns hears of it. */
export function postMessage(
  services: Services,
  account: Account,
  channel: Channel,
  { body, thread_root_id, file_ids, draft_id }: NewMessage,
): Message {
  const { db } = services;
  return db.transaction(() => {
    if (thread_root_id !== null) {
      const root = requireMessage(db, account, thread_root_id);
      if (root.channel_id !== channel.id || root.thread_root_id !== null) {
        throw failure(422, "Only a message of this conversation can be replied to.");
      }
    }
    if (!channel.member) join(db, account.id, channel.id);
    const id = nextId(db);
    addMessage(db, {
      id,
      tenant_id: account.tenantId,
      channel_id: channel.id,
      thread_root_id,
      author_id: account.id,
      author_name: account.name,
      author_kind: "user",
      body,
      created_at: new Date().toISOString(),
    });
    db.run("UPDATE spaces_messages SET draft_id = ? WHERE id = ?", draft_id ?? null, id);
    for (const fileId of file_ids) db.run("INSERT INTO spaces_files VALUES (?, ?)", fileId, id);
    if (thread_root_id !== null) noteChange(db, thread_root_id);
    const message = requireMessage(db, account, id);
    tellOthers(services, account, channel, message);
    return message;
  });
}

export interface Author {
  tenantId: string;
  name: string;
  kind: Exclude<Message["author_kind"], "user">;
  /** The agent's task whose result is said. */
  taskId?: string;
  /** Hears of it in another way. */
  askerId?: string;
}

/** What somebody without an account says under a message. Answers false when the message is gone with its channel. */
export function postReply(
  services: Services,
  author: Author,
  channelId: string,
  rootId: number,
  body: string,
): boolean {
  const { db } = services;
  return db.transaction(() => {
    const channel = db.get<{ kind: string }>(
      "SELECT c.kind FROM spaces_messages s JOIN spaces_channels c ON c.id = s.channel_id WHERE s.id = ? AND c.id = ?",
      rootId,
      channelId,
    );
    if (!channel) return false;
    const id = nextId(db);
    addMessage(db, {
      id,
      tenant_id: author.tenantId,
      channel_id: channelId,
      thread_root_id: rootId,
      author_id: null,
      author_name: author.name,
      author_kind: author.kind,
      body,
      created_at: new Date().toISOString(),
      ...(author.taskId && { task_id: author.taskId }),
    });
    noteChange(db, rootId);
    if (channel.kind === "dm") {
      // An agent's answer may close with what it tells of; a copy wouldn't.
      const said = { id, channel_id: channelId, author: author.name, body: author.taskId ? "" : body };
      tellOfReply(services, author, said);
    }
    return true;
  });
}

/** Rises with each message, whatever the clock does. */
function nextId(db: Database): number {
  const newest = db.get<{ id: number | null }>("SELECT max(id) AS id FROM spaces_messages")?.id ?? 0;
  return Math.max(Date.now() * 1000, newest + 1);
}

export interface StoredMessage {
  id: number;
  tenant_id: string;
  channel_id: string;
  thread_root_id: number | null;
  /** Null for somebody without an account here. */
  author_id: string | null;
  author_name: string;
  author_kind: Message["author_kind"];
  body: string;
  created_at: string;
  edited?: boolean;
  deleted?: boolean;
  pinned?: boolean;
  /** What an imported message was called where it comes from. */
  source_id?: string;
  task_id?: string;
}

export function addMessage(db: Database, message: StoredMessage): void {
  db.run(
    `INSERT INTO spaces_messages (id, tenant_id, channel_id, thread_root_id, author_id, author_name, author_kind,
       body, created_at, edited, deleted, pinned, source_id, task_id) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    message.id,
    message.tenant_id,
    message.channel_id,
    message.thread_root_id,
    message.author_id,
    message.author_name,
    message.author_kind,
    message.body,
    message.created_at,
    Number(message.edited ?? false),
    Number(message.deleted ?? false),
    Number(message.pinned ?? false),
    message.source_id ?? null,
    message.task_id ?? null,
  );
  indexWords(db, message.id, message.body);
}

/** Everybody who has the message on the screen gets it anew. */
export const noteChange = (db: Database, messageId: number) =>
  db.run(
    `UPDATE spaces_messages SET change = 1 + coalesce(
       (SELECT max(change) FROM spaces_messages o
          WHERE o.tenant_id = spaces_messages.tenant_id AND o.change IS NOT NULL), 0)
     WHERE id = ?`,
    messageId,
  );

/** `on`: whether it is to be there, as the sender's page may be behind. */
export function toggleReaction(
  db: Database,
  account: Account,
  id: number,
  emoji: string,
  on?: boolean,
): void {
  db.transaction(() => {
    const removed = db.run(
      "DELETE FROM spaces_reactions WHERE message_id = ? AND emoji = ? AND account_id = ?",
      id,
      emoji,
      account.id,
    );
    if (on ?? removed === 0) db.run("INSERT INTO spaces_reactions VALUES (?, ?, ?)", id, emoji, account.id);
    noteChange(db, id);
  });
}

export function pinMessage(db: Database, id: number, pinned: boolean): void {
  db.transaction(() => {
    db.run("UPDATE spaces_messages SET pinned = ? WHERE id = ?", Number(pinned), id);
    noteChange(db, id);
  });
}
