import { readTargetLink, type Target, targetLink } from "../../src/lib/target.ts";
import { type Account, listMembers } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import type { LiveHub } from "../live/hub.ts";
import { membersWith, type Role } from "../rights/roles.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { newId } from "../shared/ids.ts";

export const notificationMigrations: Migrations = {
  group: "notifications",
  steps: [
    `CREATE TABLE notifications (
       id TEXT PRIMARY KEY,
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       title TEXT NOT NULL,
       body TEXT NOT NULL,
       created_at TEXT NOT NULL,
       read_at TEXT
     );
     CREATE INDEX notifications_by_account ON notifications (account_id, created_at);`,
    "ALTER TABLE notifications ADD COLUMN link TEXT",
    "CREATE INDEX notifications_unread ON notifications (account_id, created_at) WHERE read_at IS NULL",
  ],
};

interface Notice {
  title: string;
  body?: string;
  /** What a click on the notice opens. */
  target?: Target;
}

/** Open windows hear of a notice at once: each account has a channel of its own. */
export const NOTICES = "notices";
const channels = new WeakMap<Database, LiveHub>();
export function tellNotices({ db, live }: Pick<Services, "db" | "live">): void {
  live.define(NOTICES, { presence: "people", mayStay: ({ id }, accountId) => id === accountId });
  channels.set(db, live);
}

/** Shown by the bell of the application, on every computer of the account. */
export function notify(db: Database, accountId: string, { title, body = "", target }: Notice): void {
  const id = newId("ntf");
  db.run(
    "INSERT INTO notifications VALUES (?, ?, ?, ?, ?, NULL, ?)",
    id,
    accountId,
    title,
    body,
    new Date().toISOString(),
    target ? targetLink(target) : null,
  );
  channels.get(db)?.send(NOTICES, accountId, { type: "notice" });
}

/** Takes the place of what the account hasn't read about the same: said again and again, it would hide all else. */
export function notifyAgain(
  db: Database,
  accountId: string,
  notice: Notice & { target: Target },
  about: readonly Target[] = [notice.target],
): void {
  db.run(
    "DELETE FROM notifications WHERE account_id = ? AND read_at IS NULL AND link IN (SELECT value FROM json_each(?))",
    accountId,
    JSON.stringify(about.map(targetLink)),
  );
  notify(db, accountId, notice);
}

/** What the account's unread notices of this kind speak of. */
export const unreadTargets = (db: Database, accountId: string, kind: Target["kind"]): string[] =>
  db
    .all<{ link: string }>(
      "SELECT link FROM notifications WHERE account_id = ? AND read_at IS NULL AND link IS NOT NULL",
      accountId,
    )
    .flatMap(({ link }) => {
      const target = readTargetLink(link);
      return target?.kind === kind ? target.id : [];
    });

export function notifyOwners(db: Database, tenantId: string, notice: Notice): void {
  for (const { id, role } of listMembers(db, tenantId)) if (role === "owner") notify(db, id, notice);
}

export function notifyRole(db: Database, tenantId: string, role: Role, notice: Notice): void {
  for (const { id } of membersWith(db, tenantId, role)) notify(db, id, notice);
}

/** Older ones are looked through no further for those that may still be shown. */
const MOST_SEARCHED = 500;
/** More isn't counted: nobody reads the difference. */
const MOST_UNREAD = 100;

interface Listed {
  id: string;
  title: string;
  body: string;
  created_at: string;
  read_at: string | null;
  link: string | null;
}

/** A notice repeats what it is about: it is there as long as that is there, and open to its reader. */
export function listNotifications(
  { db, mayOpen }: Pick<Services, "db" | "mayOpen">,
  account: Account,
  limit: number,
) {
  const known = new Map<string, boolean>();
  const isOpen = ({ link }: Pick<Listed, "link">) => {
    const target = link && readTargetLink(link);
    if (!target) return true;
    const answer = known.get(link) ?? mayOpen(account, target);
    known.set(link, answer);
    return answer;
  };
  const newest = (condition: string, most: number) => {
    const found: Listed[] = [];
    for (let searched = 0; found.length < most && searched < MOST_SEARCHED; searched += most) {
      const next = db.all<Listed>(
        `SELECT id, title, body, created_at, read_at, link FROM notifications
         WHERE account_id = ? ${condition} ORDER BY created_at DESC, rowid DESC LIMIT ? OFFSET ?`,
        account.id,
        most,
        searched,
      );
      if (next.length === 0) break;
      found.push(...next.filter(isOpen).slice(0, most - found.length));
    }
    return found;
  };
  return { items: newest("", limit), unread: newest("AND read_at IS NULL", MOST_UNREAD).length };
}

export function markRead(db: Database, accountId: string, which: string[] | { until: string }): void {
  const now = new Date().toISOString();
  db.run(
    `UPDATE notifications SET read_at = ? WHERE account_id = ? AND read_at IS NULL
     AND (created_at <= ? OR id IN (SELECT value FROM json_each(?)))`,
    now,
    accountId,
    "until" in which ? which.until : "",
    JSON.stringify("until" in which ? [] : which),
  );
}
