/** Earlier states of boards: enough to find back to, though the editors save every second. */
import { indexLayers, type Layers } from "../../../src/lib/design/layers/index.ts";
import { sameValue } from "../../../src/lib/sameValue.ts";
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

/** Called with the state that is about to be overwritten; `next`: with what, in a regular save. */
export function keepBoardVersion(
  db: Database,
  account: Account,
  { id, title, background, nodes, changedAt }: StoredBoard,
  next?: Layers,
): void {
  const data: BoardContent = { title, background, nodes: JSON.parse(nodes) };
  if (next && !isWorthKeeping(db, id, data.nodes, changedAt, next)) return;
  saveVersion(db, { kind: BOARD, itemId: id, accountId: account.id, data, at: changedAt });
  forgetOldVersions(db, BOARD, id, KEPT);
}

function isWorthKeeping(db: Database, id: string, now: Layers, changedAt: string, next: Layers): boolean {
  const changed = Date.parse(changedAt);
  if (Date.now() - changed > PAUSE_MS) return true;
  const last = db.get<{ at: string; data: string }>(
    "SELECT created_at AS at, data FROM versions WHERE kind = ? AND item_id = ? ORDER BY version DESC LIMIT 1",
    BOARD,
    id,
  );
  if (!last || changed - Date.parse(last.at) > INTERVAL_MS) return true;
  const left = new Set(next.map((layer) => layer.id));
  const removed = now.filter((layer) => !left.has(layer.id));
  if (removed.length === 0) return false;
  // However fast it went: what was saved once and is taken away must be somewhere.
  const kept = indexLayers((JSON.parse(last.data) as BoardContent).nodes);
  return removed.some((layer) => !sameValue(kept.get(layer.id), layer));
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
