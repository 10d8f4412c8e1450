/** Requests from the help page, which count once their sender has opened the link in a mail. */
import type { Database, Migrations } from "../../../shared/database.ts";
import { hashSecret, newSecret } from "../../../shared/ids.ts";

/**
 * The secret column holds the result of hashSecret, so it has to be applied to each secret before
 * a lookup.
 */
export const confirmationMigrations: Migrations = {
  group: "it-confirmations",
  steps: [
    `CREATE TABLE it_confirmations (
       secret TEXT PRIMARY KEY,
       project_id TEXT NOT NULL REFERENCES it_projects (id) ON DELETE CASCADE,
       email TEXT NOT NULL,
       title TEXT NOT NULL,
       text TEXT NOT NULL,
       expires_at TEXT NOT NULL
     );`,
  ],
};

/**
 * What the visitor typed, kept until the link is used or has expired.
 */
export interface Unconfirmed {
  email: string;
  title: string;
  text: string;
}

/**
 * 24 × 3,600,000 = 86,400,000 milliseconds.
 */
const DAY_MS = 24 * 3600_000;

/** Answers the secret for the link. */
export function keepUnconfirmed(
  db: Database,
  projectId: string,
  { email, title, text }: Unconfirmed,
): string {
  const now = Date.now();
  const secret = newSecret("ask");
  // Expired rows go whenever a new one is kept. ISO times in UTC sort as text in order of time, so
  // comparing strings is enough.
  db.run("DELETE FROM it_confirmations WHERE expires_at < ?", new Date(now).toISOString());
  db.run(
    "INSERT INTO it_confirmations VALUES (?, ?, ?, ?, ?, ?)",
    hashSecret(secret),
    projectId,
    email,
    title,
    text,
    new Date(now + DAY_MS).toISOString(),
  );
  return secret;
}

/**
 * Reading doesn't use the link up: it can be opened repeatedly until forgetUnconfirmed is called.
 * The secret counts only for the project it was made for.
 */
export const findUnconfirmed = (db: Database, projectId: string, secret: string): Unconfirmed | undefined =>
  db.get(
    `SELECT email, title, text FROM it_confirmations
     WHERE secret = ? AND project_id = ? AND expires_at > ?`,
    hashSecret(secret),
    projectId,
    new Date().toISOString(),
  );

export const forgetUnconfirmed = (db: Database, secret: string) =>
  db.run("DELETE FROM it_confirmations WHERE secret = ?", hashSecret(secret));
