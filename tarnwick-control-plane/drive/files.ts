import type { DriveFileVersion } from "../../src/lib/drive/records.ts";
/**
 * Files with their versions. Each version is a stored file of its own; the item, which shares and folders know, is
 * the same for all of them. The latest that has passed the check is the current one, so an upload that fails or is
 * never completed changes nothing.
 */
import type { Account } from "../accounts/accounts.ts";
import type { StoredFile } from "../files/records.ts";
import type { Services } from "../group.ts";
import { addItem, type Level, levelOf, reaches, requireLevel, shareItem } from "../rights/items.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { newId } from "../shared/ids.ts";
import { requireRoom } from "./usage.ts";

const MODULE = "drive";

export const driveFileMigrations: Migrations = {
  group: "drive-files",
  steps: [
    `CREATE TABLE drive_versions (
       file_id TEXT PRIMARY KEY REFERENCES files (id) ON DELETE CASCADE,
       item_id TEXT NOT NULL,
       version_no INTEGER NOT NULL,
       -- The last one counts: a version that is restored goes to the end.
       place INTEGER NOT NULL
     );
     CREATE INDEX drive_versions_by_item ON drive_versions (item_id, place);
     CREATE TRIGGER drive_file_gone AFTER DELETE ON drive_versions
       WHEN NOT EXISTS (SELECT 1 FROM drive_versions WHERE item_id = old.item_id)
     BEGIN
       DELETE FROM items WHERE id = old.item_id;
       DELETE FROM drive_trash WHERE id = old.item_id;
     END;`,
    // All that the room they take is counted by: that happens with every upload, and for everybody who looks at Drive.
    `CREATE INDEX files_in_drive ON files (tenant_id, status, expires_at, size_bytes) WHERE module = 'drive';`,
  ],
};

/** The current version of the item `i`. */
export const CURRENT_VERSION = `(SELECT v.file_id FROM drive_versions v JOIN files f ON f.id = v.file_id
  WHERE v.item_id = i.id ORDER BY f.status = 'clean' DESC, v.place DESC LIMIT 1)`;

export const currentVersion = (db: Database, itemId: string): string | undefined =>
  db.get<{ id: string | null }>(`SELECT ${CURRENT_VERSION} AS id FROM (SELECT ? AS id) i`, itemId)?.id ??
  undefined;

const itemOf = (db: Database, fileId: string): string | undefined =>
  db.get<{ item_id: string }>("SELECT item_id FROM drive_versions WHERE file_id = ?", fileId)?.item_id;

/** The item of a file that is named by the id of any of its versions. */
export function requireFile(
  db: Database,
  account: Account,
  fileId: string,
  needed: Level = "viewer",
): string {
  const itemId = itemOf(db, fileId) ?? "";
  requireLevel(db, account, itemId, needed);
  return itemId;
}

/** Undefined for a file that isn't in Drive. In the trash, nobody may. */
export function mayOpenFile(
  db: Database,
  account: Account,
  fileId: string,
  needed: Level,
): boolean | undefined {
  const itemId = itemOf(db, fileId);
  return itemId === undefined ? undefined : reaches(levelOf(db, account, itemId), needed);
}

export interface NewUpload {
  name: string;
  sizeBytes: number;
  contentType: string;
  folderId: string | null;
  visibility: "private" | "workspace";
  /** The file that this becomes a new version of. */
  replaces: string | null;
}

export function registerUpload(services: Services, account: Account, upload: NewUpload) {
  const { db, files } = services;
  const { folderId, visibility, replaces, ...content } = upload;
  const known = replaces && requireFile(db, account, replaces, "editor");
  const name = (known && files.find(currentVersion(db, known) ?? "")?.name) || content.name;
  return db.transaction(() => {
    // Items say who may read it, whatever folder it comes to lie in.
    const ticket = files.register(account, { ...content, name, module: MODULE, visibility: "private" });
    const itemId = known || newId("item");
    if (!known) {
      addItem(db, { id: itemId, owner: account, parentId: folderId });
      if (!folderId && visibility === "workspace") shareItem(db, itemId, "workspace", "editor");
    }
    db.run(
      `INSERT INTO drive_versions SELECT ?, ?, coalesce(max(version_no), 0) + 1, coalesce(max(place), 0) + 1
       FROM drive_versions WHERE item_id = ?`,
      ticket.file.id,
      itemId,
      itemId,
    );
    requireRoom(services, account);
    return ticket;
  });
}

const versionIds = (db: Database, itemId: string): string[] =>
  db
    .all<{ file_id: string }>("SELECT file_id FROM drive_versions WHERE item_id = ?", itemId)
    .map(({ file_id }) => file_id);

export function renameFile({ db, files }: Services, itemId: string, name: string): void {
  for (const id of versionIds(db, itemId)) files.rename(id, name);
}

/** With all versions. */
export function removeFile({ db, files }: Services, itemId: string): void {
  for (const id of versionIds(db, itemId)) files.remove(id, MODULE);
}

/** Newest first. An upload that didn't pass the check is no version. */
export function listFileVersions(db: Database, itemId: string): DriveFileVersion[] {
  const current = currentVersion(db, itemId);
  const isOnItsWay = (status: StoredFile["status"]) => status === "pending" || status === "scanning";
  return db
    .all<{ id: string; version_no: number; status: StoredFile["status"]; uploaded_at: string }>(
      `SELECT f.id, v.version_no, f.status, f.created_at AS uploaded_at
       FROM drive_versions v JOIN files f ON f.id = v.file_id WHERE v.item_id = ? ORDER BY v.version_no DESC`,
      itemId,
    )
    .filter(({ id, status }) => id === current || status === "clean" || isOnItsWay(status))
    .map((version) => ({
      ...version,
      state: version.id === current ? "current" : isOnItsWay(version.status) ? "pending" : "old",
    }));
}

export function restoreVersion({ db, files }: Services, fileId: string): void {
  if (files.find(fileId)?.status !== "clean")
    throw failure(409, "This version didn't pass the safety check.");
  makeCurrent(db, fileId);
}

/** Does nothing for what is no version of a file here. */
export const makeCurrent = (db: Database, fileId: string): void =>
  void db.run(
    `UPDATE drive_versions SET place = (SELECT max(o.place) + 1 FROM drive_versions o
     WHERE o.item_id = drive_versions.item_id) WHERE file_id = ?`,
    fileId,
  );
