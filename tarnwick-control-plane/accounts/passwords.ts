import type { Services } from "../group.ts";
import type { Database } from "../shared/database.ts";
import { hashSecret, newSecret } from "../shared/ids.ts";
import { hashPassword, verifyPassword } from "../shared/passwordHash.ts";
import { type Account, findAccount } from "./accounts.ts";

/** The account when the password is right. Takes equally long for an address that nobody has. */
export async function checkPassword(db: Database, email: string, password: string): Promise<Account | null> {
  const find = () =>
    db.get<{ id: string; password: string }>("SELECT id, password FROM accounts WHERE email = ?", email);
  const row = find();
  const right = await verifyPassword(password, row?.password);
  // Checking takes a while, in which another one may have been set.
  return row && right && find()?.password === row.password ? (findAccount(db, row.id) ?? null) : null;
}

/** Whoever knew the old one may be signed in somewhere: only the sign-in that is named here stays. */
export async function setPassword(
  { db, settings }: Pick<Services, "db" | "settings">,
  accountId: string,
  password: string,
  /** `requireAllowed` fails when the right to do this has ended meanwhile. */
  { keptSignIn = "", requireAllowed }: { keptSignIn?: string; requireAllowed?: () => void },
): Promise<void> {
  const stored = await hashPassword(password, settings.passwordCost);
  db.transaction(() => {
    requireAllowed?.();
    db.run("UPDATE accounts SET password = ? WHERE id = ?", stored, accountId);
    db.run("DELETE FROM password_links WHERE account_id = ?", accountId);
    db.run("DELETE FROM device_tickets WHERE account_id = ?", accountId);
    db.run("DELETE FROM tokens WHERE account_id = ? AND grant_id <> ?", accountId, keptSignIn);
  });
}

const LINK_MS = 24 * 3600 * 1000;
export const LINK_IS_OVER = "This link isn't valid any more. Ask the owner of your workspace for a new one.";

/** Whoever opens the link within a day may set a new password, once. A newer link ends the older one. */
export function createPasswordLink(db: Database, accountId: string): string {
  const secret = newSecret("twpwd");
  db.run("DELETE FROM password_links WHERE account_id = ? OR expires_at < ?", accountId, Date.now());
  db.run("INSERT INTO password_links VALUES (?, ?, ?)", hashSecret(secret), accountId, Date.now() + LINK_MS);
  return secret;
}

export function findPasswordLink(db: Database, secret: string): Account | undefined {
  const link = db.get<{ id: string }>(
    "SELECT account_id AS id FROM password_links WHERE hash = ? AND expires_at > ?",
    hashSecret(secret),
    Date.now(),
  );
  return link && findAccount(db, link.id);
}
