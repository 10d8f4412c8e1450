/** When telemetry could arrive: a window in which this server was away says nothing about "too few". */
import type { Database, Migrations } from "../../shared/database.ts";

export const watchMigrations: Migrations = {
  group: "observability-watch",
  steps: [
    `CREATE TABLE obs_watched (since INTEGER PRIMARY KEY, until INTEGER NOT NULL);
     INSERT INTO obs_watched VALUES (0, unixepoch() * 1000);`,
  ],
};

const MINUTE = 60_000;
/** Older periods reach into no window, however seldom the server runs. */
const KEPT = 31 * 24 * 60 * MINUTE;

/** Begins a period. Answers what says, every minute, that it still lasts. */
export function startWatching(db: Database): () => void {
  let since = Date.now();
  let last = since;
  const goOn = () => {
    const now = Date.now();
    // The computer slept.
    if (now - last > 3 * MINUTE) since = now;
    last = now;
    db.run("INSERT OR REPLACE INTO obs_watched VALUES (?, ?)", since, now);
  };
  db.run("DELETE FROM obs_watched WHERE until < ?", since - KEPT);
  goOn();
  return goOn;
}

/** Whether anything could be missed within this time. */
export const wasAwayWithin = (db: Database, length: number): boolean =>
  db.get("SELECT 1 FROM obs_watched WHERE since > ?", Date.now() - length) !== undefined;

/**
 * Where a window of this length begins that leaves out the times away; before all times when there were no others.
 * What was on its way when the server stopped is lost, so the last minute before that counts as away, too.
 */
export function startOfWatched(db: Database, until: number, length: number): number {
  let left = length;
  const periods = db.all<{ since: number; until: number }>(
    "SELECT since, until FROM obs_watched ORDER BY since DESC",
  );
  for (const [age, period] of periods.entries()) {
    const end = Math.min(age === 0 ? period.until : period.until - MINUTE, until);
    if (end <= period.since) continue;
    if (end - period.since >= left) return end - left;
    left -= end - period.since;
  }
  return Number.NEGATIVE_INFINITY;
}
