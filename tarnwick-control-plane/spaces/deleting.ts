/** A message is deleted with one press, so its writer can bring it back until what it held goes for good. */
import type { Account } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { isSent, SPACES_FILES } from "./attachments.ts";
import { requireMessage, requirePresent } from "./messages.ts";
import { indexWords } from "./search.ts";
import { noteChange } from "./writing.ts";

/** Kept apart from the messages, so that nothing that reads these ever finds it. */
export const deletedMigrations: Migrations = {
  group: "spaces-deleted",
  steps: ["CREATE TABLE spaces_deleted (message_id INTEGER PRIMARY KEY, content TEXT NOT NULL)"],
};

/**
 * Stored as JSON and read back with a cast, so rows already kept must still fit when a field
 * changes. pinned stays a number, 0 or 1, because it goes straight back into an integer column.
 */
interface Content {
  body: string;
  pinned: number;
  reactions: { emoji: string; account_id: string }[];
  files: string[];
}

/**
 * The clock's job: deleteMessage sets it and restoreMessage cancels it, both with the message's id
 * as the key.
 */
const CERTAIN = "spaces-deleted-message";
/**
 * 10 * 60,000 ms are ten minutes: what is deleted at 12:00 can come back until the job runs at
 * about 12:10.
 */
const KEPT_MS = 10 * 60_000;

/**
 * Undefined once the row is gone, whether by restoring or by the clock; restoreMessage goes by
 * that and compares no times.
 */
const findContent = (db: Database, id: number): Content | undefined => {
  const row = db.get<{ content: string }>("SELECT content FROM spaces_deleted WHERE message_id = ?", id);
  return row && (JSON.parse(row.content) as Content);
};

export const defineDeleting = ({ db, clock, files }: Services): void =>
  clock.define(CERTAIN, ({ key }) => {
    const id = Number(key);
    // The message's writer may have sent a file again since.
    const unused = findContent(db, id)?.files.filter((file) => !isSent(db, file)) ?? [];
    for (const file of unused) files.remove(file, SPACES_FILES);
    db.run("DELETE FROM spaces_deleted WHERE message_id = ?", id);
  });

/** The message stays as a place in the conversation. */
export function deleteMessage({ db, clock }: Services, account: Account, id: number): void {
  // A second deletion ends here with 410, before its INSERT could collide with the row kept from
  // the first.
  const { author_user_id, files, thread_root_id, pinned } = requirePresent(db, account, id);
  if (author_user_id !== account.id) throw failure(403, "You can delete only what you wrote yourself.");
  db.transaction(() => {
    // Gathered before the statements below empty the tables. The body comes from the table itself,
    // since the one in the message has passed through readCopy for this account.
    const content: Content = {
      body: db.get<{ body: string }>("SELECT body FROM spaces_messages WHERE id = ?", id)?.body ?? "",
      pinned: Number(pinned),
      reactions: db.all(
        "SELECT emoji, account_id FROM spaces_reactions WHERE message_id = ? ORDER BY rowid",
        id,
      ),
      files: files.map((file) => file.id),
    };
    db.run("INSERT INTO spaces_deleted VALUES (?, ?)", id, JSON.stringify(content));
    clock.at(CERTAIN, String(id), new Date(Date.now() + KEPT_MS));
    db.run("UPDATE spaces_messages SET deleted = 1, pinned = 0, body = '' WHERE id = ?", id);
    db.run("DELETE FROM spaces_words WHERE rowid = ?", id);
    db.run("DELETE FROM spaces_reactions WHERE message_id = ?", id);
    db.run("DELETE FROM spaces_files WHERE message_id = ?", id);
    noteChange(db, id);
    // The root's reply_count leaves out deleted replies, so the root has changed as well.
    if (thread_root_id !== null) noteChange(db, thread_root_id);
  });
}

export function restoreMessage({ db, clock }: Services, account: Account, id: number): void {
  const { author_user_id, thread_root_id } = requireMessage(db, account, id);
  const content = author_user_id === account.id ? findContent(db, id) : undefined;
  if (!content) throw failure(404, "This message can't be brought back any more.");
  const { body, pinned, reactions, files } = content;
  db.transaction(() => {
    db.run("UPDATE spaces_messages SET deleted = 0, pinned = ?, body = ? WHERE id = ?", pinned, body, id);
    indexWords(db, id, body);
    // Inserted in the order they were saved in: a message lists its emojis by their lowest rowid.
    for (const { emoji, account_id } of reactions)
      db.run("INSERT INTO spaces_reactions VALUES (?, ?, ?)", id, emoji, account_id);
    // A file belongs to one message, by its primary key: if it was sent with another one
    // meanwhile, it stays there.
    for (const file of files) db.run("INSERT OR IGNORE INTO spaces_files VALUES (?, ?)", file, id);
    db.run("DELETE FROM spaces_deleted WHERE message_id = ?", id);
    clock.cancel(CERTAIN, String(id));
    noteChange(db, id);
    if (thread_root_id !== null) noteChange(db, thread_root_id);
  });
}
