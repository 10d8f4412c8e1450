/** Runs of workflows. Each keeps the steps that it began with, whatever is published later. */
import type {
  WorkflowRun as DescribedRun,
  WorkflowDefinition,
  WorkflowStep,
} from "../../../src/lib/agentTeam/records.ts";
import type { Account } from "../../accounts/accounts.ts";
import type { Services } from "../../group.ts";
import { can } from "../../rights/roles.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { CLOSED_WORK, findTask, mayReadTask } from "../tasks/tasks.ts";

/**
 * Definition, input and steps are stored as JSON text. Deleting the workflow or the account
 * deletes its runs with it. The index on open runs holds just the rows without ended_at, so it
 * stays small however many runs have ended.
 */
export const workflowRunMigrations: Migrations = {
  group: "run-workflow-runs",
  steps: [
    `CREATE TABLE run_workflow_runs (
       id TEXT PRIMARY KEY,
       workflow_id TEXT NOT NULL REFERENCES run_workflows (id) ON DELETE CASCADE,
       tenant_id TEXT NOT NULL,
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       definition TEXT NOT NULL,
       input TEXT NOT NULL,
       trigger TEXT NOT NULL,
       -- 'running', 'waiting', 'succeeded', 'failed', 'canceled'
       status TEXT NOT NULL,
       current_step TEXT NOT NULL DEFAULT '',
       steps TEXT NOT NULL,
       -- How many steps it took, over all rounds
       taken INTEGER NOT NULL DEFAULT 0,
       cost_usd REAL NOT NULL DEFAULT 0,
       error TEXT,
       created_at TEXT NOT NULL,
       ended_at TEXT
     );
     CREATE INDEX run_workflow_runs_by_workflow ON run_workflow_runs (workflow_id, created_at);
     CREATE INDEX run_workflow_runs_open ON run_workflow_runs (workflow_id) WHERE ended_at IS NULL;
     CREATE INDEX run_workflow_runs_by_tenant ON run_workflow_runs (tenant_id, created_at);`,
  ],
};

/**
 * Progress of one step, kept in the run's steps column. Its id matches a step of the run's
 * definition, where messageOf looks up the text for approvers.
 */
export interface RunStep {
  id: string;
  name: string;
  type: WorkflowStep["type"];
  status: "pending" | "running" | "waiting" | "done" | "failed" | "canceled";
  /** Until when it waits. */
  due_at?: string;
  output?: string;
  /** Of the agent that does it. */
  task_id?: string;
}

export interface WorkflowRun {
  id: string;
  workflow_id: string;
  tenant_id: string;
  account_id: string;
  /**
   * The run's own copy, so publishing or editing the workflow doesn't reach a run under way.
   */
  definition: WorkflowDefinition;
  input: Record<string, unknown>;
  trigger: string;
  status: "running" | "waiting" | "succeeded" | "failed" | "canceled";
  current_step: string;
  steps: RunStep[];
  taken: number;
  cost_usd: number;
  error: string | null;
  created_at: string;
  /**
   * Null as long as the run is open; the index on open runs relies on this.
   */
  ended_at: string | null;
}

/**
 * The row as the database gives it: the same columns, with the three JSON fields still as text.
 */
type Row = Omit<WorkflowRun, "definition" | "input" | "steps"> &
  Record<"definition" | "input" | "steps", string>;
const toRun = (row: Row): WorkflowRun => ({
  ...row,
  definition: JSON.parse(row.definition),
  input: JSON.parse(row.input),
  steps: JSON.parse(row.steps),
});

const MOST_LISTED = 100;

/** People see the runs that they started; managers see all. */
export const listRuns = (db: Database, account: Account, workflowId: string): WorkflowRun[] =>
  db
    .all<Row>(
      `SELECT * FROM run_workflow_runs WHERE workflow_id = ? AND tenant_id = ? AND (? OR account_id = ?)
       ORDER BY created_at DESC, rowid DESC LIMIT ${MOST_LISTED}`,
      workflowId,
      account.tenantId,
      Number(can(db, account, "manager")),
      account.id,
    )
    .map(toRun);

/**
 * Checks neither tenant nor role. Code that acts for a person should use requireRun.
 */
export function findRun(db: Database, id: string): WorkflowRun | undefined {
  const row = db.get<Row>("SELECT * FROM run_workflow_runs WHERE id = ?", id);
  return row && toRun(row);
}

/**
 * A missing run, a run of another tenant and a colleague's run that the account may not see give
 * the same 410, so the answer doesn't reveal which it was.
 */
export function requireRun(db: Database, account: Account, id: string): WorkflowRun {
  const run = findRun(db, id);
  const isVisible =
    run?.tenant_id === account.tenantId && (run.account_id === account.id || can(db, account, "manager"));
  if (!run || !isVisible) throw failure(410, "This run no longer exists.");
  return run;
}

/**
 * Writes back the parts of a run that change. A change to input, trigger, workflow_id, tenant_id
 * or created_at in memory is not saved. The account is among the saved columns because a run can
 * pass to somebody else, and the definition because the run may then gain an approval step that
 * its workflow doesn't have.
 */
export const storeRun = (db: Database, run: WorkflowRun): number =>
  db.run(
    `UPDATE run_workflow_runs SET account_id = ?, definition = ?, status = ?, current_step = ?, steps = ?, taken = ?,
       cost_usd = ?, error = ?, ended_at = ? WHERE id = ?`,
    run.account_id,
    JSON.stringify(run.definition),
    run.status,
    run.current_step,
    JSON.stringify(run.steps),
    run.taken,
    run.cost_usd,
    run.error,
    run.ended_at,
    run.id,
  );

/** What an approver should check. */
function messageOf({ steps }: WorkflowDefinition, id: string): string {
  // Empty for other step types and unknown ids, and describeRun then leaves the message out.
  const step = steps.find((one) => one.id === id);
  return step?.type === "approval" ? step.message : "";
}

/** What the application reads. What came of a task is shown to those who may read the task. */
export function describeRun(
  services: Pick<Services, "db" | "mayOpen">,
  account: Account,
  { definition, id, status, current_step, trigger, created_at, cost_usd, error, steps }: WorkflowRun,
): DescribedRun {
  // A step without a task, or whose task isn't found, counts as open.
  const isClosed = ({ task_id = "" }: RunStep) => {
    const task = findTask(services.db, task_id);
    return task !== undefined && !mayReadTask(services, account, task);
  };
  // A later step works with what earlier ones have told.
  const firstClosed = steps.findIndex(isClosed);
  // With four steps of which the second is closed to this reader, firstClosed is 1 and the last
  // three are hidden, even if the reader may read the fourth one's task. The first keeps its
  // output.
  const closed = firstClosed < 0 ? [] : steps.slice(firstClosed);
  return {
    id,
    status,
    current_step,
    trigger,
    created_at,
    cost_usd,
    error: error && closed.length > 0 ? CLOSED_WORK : error,
    steps: steps.map(({ task_id: _task, ...step }, index) => {
      const message = messageOf(definition, step.id);
      // The comparison is by identity, which works because slice keeps the same step objects. A
      // step without output gets no placeholder, so it still looks like one that has told nothing.
      const output = step.output && closed.includes(steps[index] as RunStep) ? CLOSED_WORK : step.output;
      return { ...step, ...(output && { output }), ...(message && { message }) };
    }),
  };
}
