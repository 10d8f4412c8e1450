/** Pictures on boards and in flows: whoever may open one of these may see what it shows. */
import type { Account } from "../accounts/accounts.ts";
import type { LiveMessage } from "../live/room.ts";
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
    // Whoever put the file there without being allowed to open it; null: it is open to all readers.
    "ALTER TABLE design_shown_files ADD COLUMN closed_by TEXT;",
  ],
};

/**
 * Puts files on a board or into a flow. That opens them to its readers only when `account` may read them itself: who
 * did it first counts, for everybody's editor stores and passes on what the others put there.
 * Files stay open when they are taken off, since an undo or an earlier version brings them back.
 */
export function showFiles(
  { db, files }: Pick<Services, "db" | "files">,
  account: Account,
  itemId: string,
  fileIds: Iterable<string>,
): void {
  for (const id of new Set(fileIds)) {
    const known = db.get<{ closedBy: string | null }>(
      "SELECT closed_by AS closedBy FROM design_shown_files WHERE item_id = ? AND file_id = ?",
      itemId,
      id,
    );
    if (known ? known.closedBy !== account.id : !files.find(id)) continue;
    const closedBy = files.isReadable(account, id) ? null : account.id;
    db.run("INSERT OR REPLACE INTO design_shown_files VALUES (?, ?, ?)", itemId, id, closedBy);
  }
}

type Members = Record<string, unknown>;
const recordsIn = (value: unknown): Members[] =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === "object" && entry !== null) : [];

/**
 * The layers or nodes that a live message brings along, as edits or as the whole state. It comes from outside, so
 * they may be anything.
 */
export function partsIn({ ops, doc, graph }: LiveMessage, part: "layer" | "node"): Members[] {
  const whole = (doc ?? graph) as { nodes?: unknown } | undefined;
  return recordsIn([...recordsIn(ops).map((op) => op[part]), ...recordsIn(whole?.nodes)]);
}

export const isText = (value: unknown): value is string => typeof value === "string";

export function openShownFiles({ db, files }: Services): void {
  files.allowReading("design-items", (account, fileId) => {
    const readable = READABLE_ITEMS(account);
    const found = db.get(
      `SELECT 1 FROM design_shown_files WHERE file_id = ? AND closed_by IS NULL AND item_id IN (${readable.sql})`,
      fileId,
      ...readable.values,
    );
    return found !== undefined;
  });
}
