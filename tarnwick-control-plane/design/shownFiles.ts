/** Pictures on boards and in flows: whoever may open one of these may see what it shows. */
import type { Account } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import type { LiveMessage } from "../live/room.ts";
import { levelOf } from "../rights/items.ts";
import type { Migrations } from "../shared/database.ts";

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
    // JSON: ids of the layers or nodes that show it without opening it; null: not known, so none opens it.
    "ALTER TABLE design_shown_files ADD COLUMN closed_parts TEXT;",
  ],
};

/** A file with what shows it. */
export interface Showing {
  fileId: string;
  /** Ids of the layer or node, and of what it is a copy of: editors make and change copies by themselves. */
  parts: readonly string[];
}

interface Known {
  closedBy: string | null;
  closedParts: string | null;
}

/** Of one file; with more, it stays closed for good. */
const MAX_CLOSED_PARTS = 1000;

/**
 * Puts files on a board or into a flow. That opens them to its readers only when `account` may read them itself, and
 * adds them itself: everybody's editor also stores and passes on what the others put there. So the parts are kept
 * by which somebody without the right showed the file.
 * Files stay open when they are taken off, since an undo or an earlier version brings them back.
 */
export function showFiles(
  { db, files }: Pick<Services, "db" | "files">,
  account: Account,
  itemId: string,
  showings: readonly Showing[],
): void {
  for (const [fileId, shown] of Map.groupBy(showings, (showing) => showing.fileId)) {
    const known = db.get<Known>(
      `SELECT closed_by AS closedBy, closed_parts AS closedParts FROM design_shown_files
       WHERE item_id = ? AND file_id = ?`,
      itemId,
      fileId,
    );
    if (known ? known.closedBy === null : !files.find(fileId)) continue;
    const closed: string[] | null = known ? JSON.parse(known.closedParts ?? "null") : [];
    const isAdded = ({ parts }: Showing) => closed !== null && !parts.some((part) => closed.includes(part));
    const isOpen =
      (known?.closedBy === account.id || shown.some(isAdded)) && files.isReadable(account, fileId);
    const parts = new Set([...(closed ?? []), ...shown.flatMap((showing) => showing.parts)]);
    if (known && !isOpen && (!closed || parts.size === closed.length)) continue;
    db.run(
      "INSERT OR REPLACE INTO design_shown_files (item_id, file_id, closed_by, closed_parts) VALUES (?, ?, ?, ?)",
      itemId,
      fileId,
      isOpen ? null : (known?.closedBy ?? account.id),
      isOpen || parts.size > MAX_CLOSED_PARTS ? null : JSON.stringify([...parts]),
    );
  }
}

type Members = Record<string, unknown>;
const recordsIn = (value: unknown): Members[] =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === "object" && entry !== null) : [];

/**
 * The layers or nodes that a live message brings along, as edits or as the whole state. It comes from outside, so
 * they may be anything: both names for the state are looked at, whichever one the editors read.
 */
export function partsIn({ ops, doc, graph }: LiveMessage, part: "layer" | "node"): Members[] {
  const wholes = recordsIn([doc, graph]);
  return recordsIn([
    ...recordsIn(ops).map((op) => op[part]),
    ...wholes.flatMap(({ nodes }) => recordsIn(nodes)),
  ]);
}

export const isText = (value: unknown): value is string => typeof value === "string";

export function openShownFiles({ db, files }: Services): void {
  files.allowReading("design-items", (account, fileId) =>
    db
      .all<{ id: string }>(
        "SELECT item_id AS id FROM design_shown_files WHERE file_id = ? AND closed_by IS NULL",
        fileId,
      )
      .some(({ id }) => levelOf(db, account, id) !== null),
  );
}
