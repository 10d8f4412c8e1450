/*
 * Builds what the drive shows for one view or one folder. The rights module says which items the
 * account has there and at what level; `contentsOf` then looks those ids up in three tables, and
 * the table that knows an id decides whether it is listed as a folder, a document or a file. Each
 * entry gets its level back from the rights items, never from the tables.
 */
import type { DriveFile, DriveFolder, DriveListing, DriveView } from "../../src/lib/drive/records.ts";
import { compareNames } from "../../src/lib/format/compareNames.ts";
import type { Account } from "../accounts/accounts.ts";
import { type ListedItem, levelOf, listItems } from "../rights/items.ts";
import type { Database } from "../shared/database.ts";
import { CURRENT_VERSION } from "./files.ts";
import { pathTo } from "./folders.ts";

/**
 * `isForAll` is asked first, so an account's own item that is open to the workspace lies under
 * "workspace" and not under "mine". Each item thus falls into exactly one view.
 */
const viewOf = ({ isForAll, isOwn }: ListedItem): DriveView =>
  isForAll ? "workspace" : isOwn ? "mine" : "shared";

/** What lies at the top of a view, or in a folder. */
export const listView = (db: Database, account: Account, view: DriveView): DriveListing => ({
  path: [],
  ...contentsOf(
    db,
    listItems(db, account, null).filter((item) => viewOf(item) === view),
  ),
});

export const listFolder = (db: Database, account: Account, id: string): DriveListing => {
  const path = pathTo(db, account, id);
  // The last entry of the path is the folder itself.
  return {
    folder: { ...path.at(-1), access: levelOf(db, account, id) ?? "viewer" },
    path,
    ...contentsOf(db, listItems(db, account, id)),
  };
};

function contentsOf(db: Database, listed: ListedItem[]): Pick<DriveListing, "folders" | "docs" | "files"> {
  const items = new Map(listed.map((item) => [item.id, item]));
  // All ids travel as one JSON parameter, so the SQL stays the same for any number of them, and an
  // empty list simply matches no row.
  const ids = JSON.stringify([...items.keys()]);
  const accessTo = (id: string) => items.get(id)?.level ?? "viewer";
  const THESE = "IN (SELECT value FROM json_each(?))";

  const folders = db
    .all<{ id: string; name: string }>(`SELECT id, name FROM drive_folders WHERE id ${THESE}`, ids)
    .map(
      (folder): DriveFolder => ({
        ...folder,
        access: accessTo(folder.id),
        visibility: items.get(folder.id)?.isForAll ? "workspace" : "private",
      }),
    );
  const docs = db
    .all<{ id: string; title: string; updated_at: string }>(
      `SELECT id, title, updated_at FROM documents WHERE id ${THESE}`,
      ids,
    )
    .map((doc) => ({ ...doc, access: accessTo(doc.id) }));
  // `id` is that of the current version here, while rights hang on the item. So the level is
  // looked up by `doc_id`.
  const files = db
    .all<FileRow>(
      `SELECT f.id, i.id AS doc_id, f.name, f.size_bytes, v.version_no, f.status
       FROM items i JOIN files f ON f.id = ${CURRENT_VERSION} JOIN drive_versions v ON v.file_id = f.id
       WHERE i.id ${THESE}`,
      ids,
    )
    .map((file) => ({ ...file, access: accessTo(file.doc_id) }));
  return {
    folders: folders.sort(byName(({ name }) => name)),
    docs: docs.sort(byName(({ title }) => title)),
    files: files.sort(byName(({ name }) => name)),
  };
}

type FileRow = Omit<DriveFile, "access">;

const byName =
  <T>(nameOf: (item: T) => string) =>
  (a: T, b: T) =>
    compareNames(nameOf(a), nameOf(b));
