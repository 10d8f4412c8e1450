/** Clears up what is older than the workspace keeps. */
import type { Database } from "../../../shared/database.ts";
import { slotOf } from "./requests.ts";
import { MINUTE } from "./times.ts";

/** Rows that one deletion takes, so that what arrives meanwhile waits for milliseconds only. */
const SLICE = 5000;

export const createPrune = (db: Database) => {
  const cut = (before: number, table: string, where: string, ...values: string[]): boolean => {
    const last = db.get<{ at: number }>(
      `SELECT at FROM ${table} WHERE ${where} AND at < ? ORDER BY at LIMIT 1 OFFSET ${SLICE}`,
      ...values,
      before,
    );
    db.run(`DELETE FROM ${table} WHERE ${where} AND at < ?`, ...values, last ? last.at + 0.001 : before);
    return last !== undefined;
  };

  /** Answers whether there may be more. */
  const cutPoints = (tenant: string, before: number): boolean => {
    const minute = Math.floor(before / MINUTE);
    const old = db.get<{ name: string }>(
      "SELECT name FROM counts WHERE tenant = ? AND kind = 'point' AND minute < ? LIMIT 1",
      tenant,
      minute,
    );
    if (!old) return false;
    if (!cut(before, "points", "tenant = ? AND name = ?", tenant, old.name)) {
      db.run(
        "DELETE FROM counts WHERE tenant = ? AND kind = 'point' AND minute < ? AND name = ?",
        tenant,
        minute,
        old.name,
      );
    }
    return true;
  };

  return {
    /** Deletes one slice of what is older; answers whether there may be more. */
    prune: (tenant: string, before: number): boolean =>
      db.transaction(() => {
        const more = ["logs", "spans", "traces"].map((table) => cut(before, table, "tenant = ?", tenant));
        if (more.includes(true) || cutPoints(tenant, before)) return true;
        db.run("DELETE FROM totals WHERE tenant = ? AND seen < ?", tenant, before);
        db.run("DELETE FROM requests_in_slots WHERE tenant = ? AND slot < ?", tenant, slotOf(before));
        const minute = Math.floor(before / MINUTE);
        for (const kind of ["log", "error_log", "span", "error_span"])
          db.run("DELETE FROM counts WHERE tenant = ? AND kind = ? AND minute < ?", tenant, kind, minute);
        return false;
      }),
  };
};
