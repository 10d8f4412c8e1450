/** Runs of processes. Each keeps the steps that it began with. */
import type { OpsOverview, ProcessRun, RunStatus } from "../../../src/lib/manage/ops.ts";
import type { Account } from "../../accounts/accounts.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";
import type { Process } from "./processes.ts";

export const runMigrations: Migrations = {
  group: "ops-runs",
  steps: [
    `CREATE TABLE ops_runs (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       process_id TEXT NOT NULL REFERENCES ops_processes (id) ON DELETE CASCADE,
       -- Whose run it is: who started it, or made the process that started it
       account_id TEXT REFERENCES accounts (id) ON DELETE SET NULL,
       title TEXT NOT NULL,
       status TEXT NOT NULL,
       -- JSON
       steps TEXT NOT NULL,
       due_at TEXT,
       created_at TEXT NOT NULL,
       ended_at TEXT
     );
     CREATE INDEX ops_runs_by_tenant ON ops_runs (tenant_id, status);`,
  ],
};

/**
 * The columns that RUN selects, with the steps still as JSON text.
 */
interface Row {
  id: string;
  title: string;
  status: RunStatus;
  due_at: string | null;
  steps: string;
}
const RUN = "SELECT id, title, status, due_at, steps FROM ops_runs";

/**
 * Parses the steps and counts them, so the progress can't disagree with the list: one of two
 * ticked gives `steps_done` 1 and `steps_total` 2.
 */
const toRun = ({ steps: text, ...row }: Row): ProcessRun => {
  const steps: ProcessRun["steps"] = JSON.parse(text);
  return { ...row, steps, steps_done: steps.filter(({ done }) => done).length, steps_total: steps.length };
};

const HOUR_MS = 3600_000;

/**
 * Copies the steps into the run, each with an id of its own, so later changes to the process don't
 * reach it and two steps of the same name can be told apart. With a limit of 1.5 hours, a run
 * begun at 10:00 is due at 11:30; without a limit it is never due. Checks no access: callers must
 * have found the process properly.
 */
export function startRun(
  db: Database,
  { id: processId, tenant_id, name, steps, sla_hours }: Process,
  accountId: string | null,
  title = "",
): string {
  const id = newId("run");
  const now = new Date();
  db.run(
    "INSERT INTO ops_runs VALUES (?, ?, ?, ?, ?, 'open', ?, ?, ?, NULL)",
    id,
    tenant_id,
    processId,
    accountId,
    title || `${name} ${now.toISOString().slice(0, 10)}`,
    JSON.stringify(steps.map((step) => ({ id: newId("step"), title: step, done: false }))),
    sla_hours === null ? null : new Date(now.getTime() + sla_hours * HOUR_MS).toISOString(),
    now.toISOString(),
  );
  return id;
}

/** What is due first comes first. */
export const listRuns = (db: Database, { id, tenantId }: Account, status: RunStatus, onlyMine: boolean) =>
  db
    .all<Row>(
      `${RUN} WHERE tenant_id = ? AND status = ? AND (? = 0 OR account_id = ?)
       ORDER BY due_at IS NULL, due_at, created_at, id`,
      tenantId,
      status,
      Number(onlyMine),
      id,
    )
    .map(toRun);

/**
 * A run of another tenant looks the same as a missing one. What follows in toggleStep and
 * cancelRun updates by id alone and relies on this check.
 */
export function requireRun(db: Database, { tenantId }: Account, id: string) {
  const row = db.get<Row>(`${RUN} WHERE id = ? AND tenant_id = ?`, id, tenantId);
  if (!row) throw failure(404, "This run doesn't exist any more.");
  return toRun(row);
}

/**
 * The last step ticked finishes the run; unticked, it goes on. `done`: what the step is to be, as somebody else may
 * have ticked it already.
 */
export const toggleStep = (db: Database, account: Account, id: string, stepId: string, done?: boolean) =>
  db.transaction(() => {
    // Read inside the transaction, because the whole list of steps is written back: a tick saved
    // between reading and writing would be lost.
    const { status, steps } = requireRun(db, account, id);
    // A finished run is let through, as unticking one of its steps has to open it again.
    if (status === "cancelled") throw failure(409, "This run was cancelled.");
    const step = steps.find((one) => one.id === stepId);
    if (!step) throw failure(404, "This run has no such step.");
    // Only undefined flips the step; an explicit false unticks it, and repeating a request with
    // `done` leaves the step as it is.
    step.done = done ?? !step.done;
    // Counts the change just made. With "Count" ticked already, ticking "Report" ends the run;
    // unticking either opens it again and clears `ended_at`.
    const isDone = steps.every(({ done }) => done);
    db.run(
      "UPDATE ops_runs SET steps = ?, status = ?, ended_at = ? WHERE id = ?",
      JSON.stringify(steps),
      isDone ? "done" : "open",
      isDone ? new Date().toISOString() : null,
      id,
    );
    return requireRun(db, account, id);
  });

export function cancelRun(db: Database, account: Account, id: string): void {
  const { status } = requireRun(db, account, id);
  // A finished run keeps its result, and a run can't be cancelled twice: both answer 409.
  if (status !== "open") throw failure(409, `This run is ${status} already.`);
  db.run("UPDATE ops_runs SET status = 'cancelled', ended_at = ? WHERE id = ?", new Date().toISOString(), id);
}

/**
 * Thirty days, whatever the calendar month.
 */
const MONTH_MS = 30 * 24 * HOUR_MS;

/**
 * One query counts everything for the tenant. Times are compared as text, which works because each
 * is written by toISOString: same length, in UTC, largest unit first. A change of that format
 * would break the counts without an error.
 */
export function summarizeRuns(db: Database, { tenantId }: Account): OpsOverview {
  const now = Date.now();
  // `timed` holds the finished runs that had a due date, and is what the percentage is based on. A
  // run without one can't enter `onTime` either, as a comparison with NULL isn't true.
  const sums = db.get<Record<"open" | "overdue" | "done_30d" | "timed" | "onTime", number>>(
    `SELECT count(*) FILTER (WHERE status = 'open') AS open,
       count(*) FILTER (WHERE status = 'open' AND due_at < ?2) AS overdue,
       count(*) FILTER (WHERE status = 'done' AND ended_at >= ?3) AS done_30d,
       count(*) FILTER (WHERE status = 'done' AND ended_at >= ?3 AND due_at IS NOT NULL) AS timed,
       count(*) FILTER (WHERE status = 'done' AND ended_at >= ?3 AND ended_at <= due_at) AS onTime
     FROM ops_runs WHERE tenant_id = ?1`,
    tenantId,
    new Date(now).toISOString(),
    new Date(now - MONTH_MS).toISOString(),
  );
  const { open = 0, overdue = 0, done_30d = 0, timed = 0, onTime = 0 } = sums ?? {};
  // Two of three on time give 67. With no timed run there is nothing to divide by, and null says
  // so instead of claiming 0 percent.
  return { open, overdue, done_30d, on_time_pct: timed > 0 ? Math.round((100 * onTime) / timed) : null };
}
