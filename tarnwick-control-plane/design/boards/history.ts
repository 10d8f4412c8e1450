/** Earlier states of boards: enough to find back to, though the editors save every second. */
import type { Account } from "../../accounts/accounts.ts";
import type { Database } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { forgetOldVersions, readVersion, removeVersions, saveVersion } from "../../shared/versions.ts";
import type { BoardContent } from "./boards.ts";

const BOARD = "board";
const KEPT = 100;
/** How somebody left the board before a pause is worth keeping, and of a long session a state every few minutes. */
const PAUSE_MS = 60_000;
const INTERVAL_MS = 5 * 60_000;

interface StoredBoard {
  id: string;
  title: string;
  background: string;
  /** JSON */
  nodes: string;
  changedAt: string;
}

/** Called with the state that is about to be overwritten. */
export function keepBoardVersion(
  db: Database,
  account: Account,
  { id, title, background, nodes, changedAt }: StoredBoard,
  when: "always" | "now and then",
): void {
  if (when === "now and then") {
    const last = db.get<{ at: string }>(
      "SELECT created_at AS at FROM versions WHERE kind = ? AND item_id = ? ORDER BY version DESC LIMIT 1",
      BOARD,
      id,
    );
    const isRested = Date.now() - Date.parse(changedAt) > PAUSE_MS;
    const isDue = !last || Date.parse(changedAt) - Date.parse(last.at) > INTERVAL_MS;
    if (!isRested && !isDue) return;
  }
  const data: BoardContent = { title, background, nodes: JSON.parse(nodes) };
  saveVersion(db, { kind: BOARD, itemId: id, accountId: account.id, data, at: changedAt });
  forgetOldVersions(db, BOARD, id, KEPT);
}

/** Newest first. */
export const listBoardVersions = (db: Database, id: string) =>
  db.all<{ version: number; layers: number; created_at: string }>(
    `SELECT version, json_array_length(data, '$.nodes') AS layers, created_at FROM versions
     WHERE kind = ? AND item_id = ? ORDER BY version DESC`,
    BOARD,
    id,
  );

export function readBoardVersion(db: Database, id: string, version: number): BoardContent {
  const content = readVersion<BoardContent>(db, BOARD, id, version);
  if (!content) throw failure(404, "This version isn't kept any more.");
  return content;
}

export const forgetBoardVersions = (db: Database, id: string) => removeVersions(db, BOARD, id);
