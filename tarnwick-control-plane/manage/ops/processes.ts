/** What a team does again and again, and when the next run begins by itself. */
import type { NewProcess, ProcessDefinition } from "../../../src/lib/manage/ops.ts";
import type { Account } from "../../accounts/accounts.ts";
import { nextTime } from "../../clock/clock.ts";
import type { Services } from "../../group.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";
import { startRun } from "./runs.ts";

export const processMigrations: Migrations = {
  group: "ops-processes",
  steps: [
    `CREATE TABLE ops_processes (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       -- Who gets the runs that begin by themselves
       account_id TEXT REFERENCES accounts (id) ON DELETE SET NULL,
       name TEXT NOT NULL,
       -- JSON
       steps TEXT NOT NULL,
       sla_hours REAL,
       schedule TEXT NOT NULL,
       created_at TEXT NOT NULL
     );
     CREATE INDEX ops_processes_by_tenant ON ops_processes (tenant_id);`,
  ],
};

/** In UTC: early in the day, the week on Monday. */
const TIMES = { daily: "0 6 * * *", weekly: "0 6 * * 1", monthly: "0 6 1 * *" };

export interface Process extends NewProcess {
  id: string;
  tenant_id: string;
  account_id: string | null;
}

/**
 * As stored: the steps are still JSON text, which toProcess parses.
 */
type Row = Omit<Process, "steps"> & { steps: string };
const PROCESS = "SELECT id, tenant_id, account_id, name, steps, sla_hours, schedule FROM ops_processes";
const toProcess = (row: Row): Process => ({ ...row, steps: JSON.parse(row.steps) });

/**
 * What clients get: the tenant and the owner are left out. The next run is computed from the
 * schedule at each call, not read from the clock's entry, so both must use the same TIMES. For
 * "daily", asked at 07:30 UTC, it is 06:00 on the next day.
 */
const describe = ({ id, name, steps, sla_hours, schedule }: Process): ProcessDefinition => ({
  id,
  name,
  steps,
  sla_hours,
  schedule,
  next_run_at: schedule === "none" ? null : nextTime(TIMES[schedule], new Date()).toISOString(),
});

export const listProcesses = (db: Database, { tenantId }: Account) =>
  db
    .all<Row>(`${PROCESS} WHERE tenant_id = ? ORDER BY name COLLATE NOCASE, id`, tenantId)
    .map((row) => describe(toProcess(row)));

/**
 * Doesn't check the tenant, because the clock has only an id and no account. Whatever serves a
 * request goes through requireProcess.
 */
function findProcess(db: Database, id: string): Process | undefined {
  const row = db.get<Row>(`${PROCESS} WHERE id = ?`, id);
  return row && toProcess(row);
}

export function requireProcess(db: Database, { tenantId }: Account, id: string): Process {
  const process = findProcess(db, id);
  // Covers both a missing process, whose tenant reads as undefined, and one of another tenant. The
  // answer is the same, so it doesn't tell that a foreign id exists.
  if (process?.tenant_id !== tenantId) throw failure(404, "This process doesn't exist any more.");
  return process;
}

const SCHEDULED_RUN = "ops-run";

/**
 * The clock hands back the key given to `clock.every`, which is the process id. The process is
 * read anew each time, so a run gets its present steps and limit.
 */
export const defineScheduledRuns = ({ db, clock }: Services): void =>
  clock.define(SCHEDULED_RUN, ({ key }) => {
    const process = findProcess(db, key);
    // The owner is null once that account was deleted; the run then begins without one. When the
    // process itself is gone, its clock entry is removed instead.
    if (process) startRun(db, process, process.account_id);
    else clock.cancel(SCHEDULED_RUN, key);
  });

export const createProcess = ({ db, clock }: Services, account: Account, process: NewProcess) =>
  db.transaction(() => {
    const id = newId("proc");
    // Names no columns, so the values must keep the order of the table's definition.
    db.run(
      "INSERT INTO ops_processes VALUES (?, ?, ?, ?, ?, ?, ?, ?)",
      id,
      account.tenantId,
      account.id,
      process.name,
      JSON.stringify(process.steps),
      process.sla_hours,
      process.schedule,
      new Date().toISOString(),
    );
    // TIMES has no entry for "none": such a process gets no clock entry and is only started by
    // hand.
    if (process.schedule !== "none") clock.every(SCHEDULED_RUN, id, TIMES[process.schedule]);
    return describe(requireProcess(db, account, id));
  });

/** Runs that have begun go on, and it can still be started by hand. */
export const stopRepeating = ({ db, clock }: Services, account: Account, id: string) =>
  db.transaction(() => {
    // Must come before the update, which looks at the id alone and would otherwise reach other
    // tenants' processes.
    requireProcess(db, account, id);
    db.run("UPDATE ops_processes SET schedule = 'none' WHERE id = ?", id);
    // The column is what clients see, the clock entry is what begins runs; both have to go
    // together.
    clock.cancel(SCHEDULED_RUN, id);
    return describe(requireProcess(db, account, id));
  });
