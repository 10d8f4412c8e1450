/** The mail about an issue: which answers belong to it, and what came in already. */
import { randomBytes } from "node:crypto";
import type { Database, Migrations } from "../../../shared/database.ts";

export const threadMigrations: Migrations = {
  group: "it-threads",
  steps: [
    `CREATE TABLE it_threads (
       issue_id TEXT PRIMARY KEY REFERENCES it_issues (id) ON DELETE CASCADE,
       -- Stands in the address for answers, and is known only to who had mail from it
       token TEXT NOT NULL UNIQUE,
       last_message_id TEXT
     );
     CREATE TABLE it_mails (
       project_id TEXT NOT NULL REFERENCES it_projects (id) ON DELETE CASCADE,
       message_id TEXT NOT NULL,
       PRIMARY KEY (project_id, message_id)
     );`,
  ],
};

export interface MailThread {
  token: string;
  /** Of the requester's latest mail; null when they didn't begin by mail. */
  last_message_id: string | null;
}

/** Addresses may come back in lower case. */
const newToken = () => randomBytes(10).toString("hex");

export function threadOf(db: Database, issueId: string): MailThread {
  db.run("INSERT INTO it_threads VALUES (?, ?, NULL) ON CONFLICT (issue_id) DO NOTHING", issueId, newToken());
  return db.get<MailThread>(
    "SELECT token, last_message_id FROM it_threads WHERE issue_id = ?",
    issueId,
  ) as MailThread;
}

export const findThread = (db: Database, token: string): string | undefined =>
  db.get<{ issue_id: string }>("SELECT issue_id FROM it_threads WHERE token = ?", token)?.issue_id;

export function continueThread(db: Database, issueId: string, messageId: string): void {
  threadOf(db, issueId);
  db.run("UPDATE it_threads SET last_message_id = ? WHERE issue_id = ?", messageId || null, issueId);
}

export const isKnownMail = (db: Database, projectId: string, messageId: string): boolean =>
  db.get("SELECT 1 FROM it_mails WHERE project_id = ? AND message_id = ?", projectId, messageId) !==
  undefined;

/** A message without an id can't be told from another one. */
export function rememberMail(db: Database, projectId: string, messageId: string): void {
  if (messageId) db.run("INSERT INTO it_mails VALUES (?, ?)", projectId, messageId);
}
