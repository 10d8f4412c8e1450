/**
 * Addresses with which anybody can download a file, for some days and as long as whoever made them may give them out.
 * In the trash a file has none.
 */
import { type Account, findAccount } from "../accounts/accounts.ts";
import { sendFile } from "../files/storage.ts";
import type { App, Services } from "../group.ts";
import { itemsInside, levelOf, reaches } from "../rights/items.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { hashSecret, newSecret } from "../shared/ids.ts";
import { currentVersion, mayOpenFile } from "./files.ts";

export const linkMigrations: Migrations = {
  group: "drive-links",
  steps: [
    `CREATE TABLE drive_links (
       hash TEXT PRIMARY KEY,
       item_id TEXT NOT NULL REFERENCES items (id) ON DELETE CASCADE,
       expires_at INTEGER NOT NULL
     );
     CREATE INDEX drive_links_by_item ON drive_links (item_id);`,
    `-- Who made it
     ALTER TABLE drive_links ADD COLUMN account_id TEXT;
     UPDATE drive_links SET account_id = (SELECT owner_id FROM items WHERE id = item_id);`,
  ],
};

const DAY_MS = 24 * 3600_000;

export function createLink(
  db: Database,
  account: Account,
  itemId: string,
  days: number,
): { secret: string; expiresAt: Date } {
  const secret = newSecret("link");
  const expiresAt = new Date(Date.now() + days * DAY_MS);
  db.run("DELETE FROM drive_links WHERE expires_at < ?", Date.now());
  db.run(
    "INSERT INTO drive_links VALUES (?, ?, ?, ?)",
    hashSecret(secret),
    itemId,
    expiresAt.getTime(),
    account.id,
  );
  return { secret, expiresAt };
}

const findLink = (db: Database, secret: string) =>
  db.get<{ item_id: string; account_id: string }>(
    "SELECT item_id, account_id FROM drive_links WHERE hash = ? AND expires_at > ?",
    hashSecret(secret),
    Date.now(),
  );

/** Whoever owns the file may see and end them, whoever made them. */
export const listLinks = (db: Database, itemId: string) =>
  db.all<{ hash: string; expires_at: number; maker: string | null }>(
    `SELECT l.hash, l.expires_at, a.name AS maker FROM drive_links l LEFT JOIN accounts a ON a.id = l.account_id
     WHERE l.item_id = ? AND l.expires_at > ? ORDER BY l.expires_at`,
    itemId,
    Date.now(),
  );

/** Of the item and all inside it: ends those of people who may make none any more. */
export function endLinksInside(db: Database, tenantId: string, itemId: string): void {
  const links = db.all<{ hash: string; id: string; maker: string }>(
    `SELECT hash, item_id AS id, account_id AS maker FROM drive_links
     WHERE item_id IN (SELECT value FROM json_each(?))`,
    JSON.stringify(itemsInside(db, itemId)),
  );
  for (const { hash, id, maker } of links)
    if (!reaches(levelOf(db, { id: maker, tenantId }, id), "editor")) removeLink(db, id, hash);
}

/** For whoever leaves: what they gave out doesn't open again when they come back. */
export const removeLinksOf = (db: Database, accountId: string) =>
  db.run("DELETE FROM drive_links WHERE account_id = ?", accountId);

export const removeLink = (db: Database, itemId: string, hash: string) =>
  db.run("DELETE FROM drive_links WHERE item_id = ? AND hash = ?", itemId, hash);

/** The file itself and no other address of it, which would go on when the link ends. Mounted with the storage. */
export function mountDriveLinks(app: App, { db, files }: Pick<Services, "db" | "files">): void {
  app.get("/drive/:secret", (c) => {
    const find = () => {
      const link = findLink(db, c.req.param("secret"));
      const maker = link && findAccount(db, link.account_id);
      const file = link && files.find(currentVersion(db, link.item_id) ?? "");
      return file?.status === "clean" && maker && mayOpenFile(db, maker, file.id, "editor")
        ? file
        : undefined;
    };
    const file = find();
    if (!file) throw failure(404, "This link has expired, or its file isn't shared any more.");
    return sendFile(c.req, files, file, () => find() !== undefined, { "cache-control": "private, no-cache" });
  });
}
