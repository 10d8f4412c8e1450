/** What is deleted with one press can be taken back: until it is certain, its row only counts as gone. */
import type { Account } from "../accounts/accounts.ts";
import type { Database } from "./database.ts";
import { failure } from "./errors.ts";

/** Tables with a `deleted_at`, in milliseconds. */
type Table = "automations" | "data_sources" | "manage_dashboards" | "obs_alerts" | "obs_schedules";

const KEPT_MS = 60 * 60 * 1000;

/** Answers the ids of what went for good by now. */
export function deleteForNow(db: Database, table: Table, id: string): string[] {
  const now = Date.now();
  const old = db.all<{ id: string }>(`SELECT id FROM ${table} WHERE deleted_at < ?`, now - KEPT_MS);
  for (const row of old) db.run(`DELETE FROM ${table} WHERE id = ?`, row.id);
  db.run(`UPDATE ${table} SET deleted_at = ? WHERE id = ?`, now, id);
  return old.map((row) => row.id);
}

export function takeBack(db: Database, table: Table, { tenantId }: Account, id: string): void {
  const sql = `UPDATE ${table} SET deleted_at = NULL WHERE tenant_id = ? AND id = ?`;
  if (db.run(sql, tenantId, id) === 0) throw failure(404, "This can't be brought back any more.");
}
