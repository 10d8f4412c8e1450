/** Pictures on boards and in flows: whoever may open one of these may see what it shows. */
import type { Account } from "../accounts/accounts.ts";
import { READABLE_ITEMS } from "../rights/items.ts";
import type { Migrations } from "../shared/database.ts";
import type { Services } from "../shared/group.ts";

export const shownFileMigrations: Migrations = {
  group: "design-shown-files",
  steps: [
    `CREATE TABLE design_shown_files (
       item_id TEXT NOT NULL REFERENCES items (id) ON DELETE CASCADE,
       file_id TEXT NOT NULL,
       PRIMARY KEY (item_id, file_id)
     ) WITHOUT ROWID;
     CREATE INDEX design_shown_files_by_file ON design_shown_files (file_id, item_id);`,
  ],
};

/**
 * Whoever stores a board or flow opens to its readers only what they may read themselves: other ids grant nothing
 * until somebody with the right stores them, as when a teammate's new picture is saved along by others first.
 * Files stay open when they are taken off, since an undo or an earlier version brings them back.
 */
export function showFiles(
  { db, files }: Pick<Services, "db" | "files">,
  account: Account,
  itemId: string,
  fileIds: Iterable<string>,
): void {
  const isKnown = (id: string) =>
    db.get("SELECT 1 FROM design_shown_files WHERE item_id = ? AND file_id = ?", itemId, id);
  for (const id of new Set(fileIds)) {
    if (isKnown(id) || !files.isReadable(account, id)) continue;
    db.run("INSERT INTO design_shown_files VALUES (?, ?)", itemId, id);
  }
}

export function openShownFiles({ db, files }: Services): void {
  files.allowReading("design-items", (account, fileId) => {
    const readable = READABLE_ITEMS(account);
    const found = db.get(
      `SELECT 1 FROM design_shown_files WHERE file_id = ? AND item_id IN (${readable.sql})`,
      fileId,
      ...readable.values,
    );
    return found !== undefined;
  });
}
