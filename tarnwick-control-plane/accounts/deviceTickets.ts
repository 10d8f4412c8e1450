/*
 * Keeps sign-ins that wait for approval in one table and takes them from open to approved to
 * redeemed. startTicket stores a row without an account, approveTicket fills the account in, and
 * redeemTicket turns such a row into tokens. A null account_id is what marks a ticket as open. The
 * device code is stored only as a hash, the user code as it is.
 */
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { hashSecret, newHumanCode, newId, newSecret } from "../shared/ids.ts";
import type { Account } from "./accounts.ts";
import { issueToken } from "./tokens.ts";

/**
 * Sign-in of a computer: it holds the long device code, its user sees the short code and approves it on the page.
 */
export const ticketMigrations: Migrations = {
  group: "device-tickets",
  steps: [
    `CREATE TABLE device_tickets (
     id TEXT PRIMARY KEY,
     device_hash TEXT NOT NULL UNIQUE,
     user_code TEXT NOT NULL UNIQUE,
     account_id TEXT REFERENCES accounts (id) ON DELETE CASCADE,
     label TEXT NOT NULL,
     expires_at INTEGER NOT NULL
   );`,
  ],
};

const LIFETIME_S = 600;
/** After its tokens went out once, a computer may ask again: the first reply may have been lost. */
const REDEMPTION_MS = 60_000;
const MAX_OPEN_TICKETS = 1000;

export function startTicket(db: Database, label: string) {
  const now = Date.now();
  db.run("DELETE FROM device_tickets WHERE expires_at < ?", now);
  // Approved and redeemed tickets count too until they run out, since only expired rows were
  // deleted above.
  const open = db.get<{ n: number }>("SELECT count(*) AS n FROM device_tickets")?.n ?? 0;
  if (open >= MAX_OPEN_TICKETS)
    throw failure(429, "Too many sign-ins are waiting. Try again in a few minutes.");
  const ticket = {
    device_code: newSecret("twdev"),
    user_code: newHumanCode(),
    interval: 2,
    expires_in: LIFETIME_S,
  };
  db.run(
    "INSERT INTO device_tickets VALUES (?, ?, ?, NULL, ?, ?)",
    newId("grant"),
    hashSecret(ticket.device_code),
    ticket.user_code,
    label,
    now + LIFETIME_S * 1000,
  );
  return ticket;
}

/** Whether the code waits for somebody's approval. */
export const isTicketOpen = (db: Database, userCode: string): boolean =>
  db.get(
    "SELECT 1 FROM device_tickets WHERE user_code = ? AND account_id IS NULL AND expires_at > ?",
    userCode,
    Date.now(),
  ) !== undefined;

/**
 * The conditions stand in the UPDATE itself, so of two approvals for one code only the first
 * changes a row and gets true. An expired or unknown code gives false.
 */
export const approveTicket = (db: Database, userCode: string, account: Account): boolean =>
  db.run(
    "UPDATE device_tickets SET account_id = ? WHERE user_code = ? AND account_id IS NULL AND expires_at > ?",
    account.id,
    userCode,
    Date.now(),
  ) === 1;

export const refuseTicket = (db: Database, userCode: string) =>
  db.run("DELETE FROM device_tickets WHERE user_code = ? AND account_id IS NULL", userCode);

export type Redemption = "pending" | "expired" | { access_token: string; api_token: string };

export function redeemTicket(db: Database, deviceCode: string): Redemption {
  return db.transaction(() => {
    const now = Date.now();
    const ticket = db.get<{ id: string; account_id: string | null; label: string; expires_at: number }>(
      "SELECT id, account_id, label, expires_at FROM device_tickets WHERE device_hash = ?",
      hashSecret(deviceCode),
    );
    if (!ticket || ticket.expires_at < now) return "expired";
    if (!ticket.account_id) return "pending";
    // The ticket's id is the grant of its tokens. When a computer asks again, the pair issued
    // before is deleted, so the new one replaces it.
    db.run("DELETE FROM tokens WHERE grant_id = ?", ticket.id);
    // The smaller value wins, so asking again never prolongs the window: first redeemed at 100 s
    // of 600, the ticket ends at 160 s, and asking again at 130 s leaves it at 160 s, not 190 s.
    const expiry = Math.min(ticket.expires_at, now + REDEMPTION_MS);
    db.run("UPDATE device_tickets SET expires_at = ? WHERE id = ?", expiry, ticket.id);
    const token = { accountId: ticket.account_id, grantId: ticket.id, label: ticket.label };
    return {
      access_token: issueToken(db, { ...token, kind: "access" }),
      api_token: issueToken(db, { ...token, kind: "api" }),
    };
  });
}
