/** Work that was handed to agents, as it stands. */

import type { SQLInputValue } from "node:sqlite";
import type { RunTask, TaskProgressEntry } from "../../../src/lib/agentTeam/records.ts";
import { readTargetLink, type Target } from "../../../src/lib/target.ts";
import type { Account } from "../../accounts/accounts.ts";
import { findReadableRun } from "../../cloud-runs/records.ts";
import type { Services } from "../../group.ts";
import type { QuotedText } from "../../models/quotedData.ts";
import { channelOf } from "../../rights/channels.ts";
import { can } from "../../rights/roles.ts";
import type { FoundText } from "../../search/search.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";

/**
 * The steps build on each other: `former_result` is made in the first, copied into `result` by a
 * later one and then dropped. `Task` has to match the columns that are left at the end. Lists and
 * objects are stored as JSON text, booleans as 0 or 1.
 */
export const taskMigrations: Migrations = {
  group: "run-tasks",
  steps: [
    `CREATE TABLE run_tasks (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       -- Who handed it off and pays for it
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       agent_id TEXT NOT NULL REFERENCES run_agents (id) ON DELETE CASCADE,
       parent_task_id TEXT REFERENCES run_tasks (id) ON DELETE CASCADE,
       title TEXT NOT NULL,
       -- What the model gets: the assignment, and texts from outside as JSON
       brief TEXT NOT NULL,
       data TEXT NOT NULL,
       -- The job that goes on with the result, and its input as JSON; null: the person is told
       next_job TEXT,
       next_input TEXT,
       status TEXT NOT NULL,
       -- The one job that works on it
       job_id TEXT,
       -- 'synthesis': the parts that others did are combined
       phase TEXT,
       progress TEXT NOT NULL DEFAULT '[]',
       partial_result TEXT,
       result TEXT,
       error TEXT,
       -- An answer that should have left parts to others couldn't be followed
       alone INTEGER NOT NULL DEFAULT 0,
       -- What the reviewer wants changed
       former_result TEXT,
       review_note TEXT,
       review_due_at TEXT,
       escalated INTEGER NOT NULL DEFAULT 0,
       revisions INTEGER NOT NULL DEFAULT 0,
       cost_usd REAL NOT NULL DEFAULT 0,
       -- With what the parts of others cost
       team_cost_usd REAL NOT NULL DEFAULT 0,
       created_at TEXT NOT NULL,
       ended_at TEXT
     );
     CREATE INDEX run_tasks_by_tenant ON run_tasks (tenant_id, created_at);
     CREATE INDEX run_tasks_by_agent ON run_tasks (agent_id, created_at);
     CREATE INDEX run_tasks_by_parent ON run_tasks (parent_task_id) WHERE parent_task_id IS NOT NULL;`,
    // Somebody outside of the workspace reads the result
    "ALTER TABLE run_tasks ADD COLUMN for_outsiders INTEGER NOT NULL DEFAULT 0;",
    `-- The cloud agent that changes code for it, and what of that run's cost is booked on the task
     ALTER TABLE run_tasks ADD COLUMN build_run_id TEXT;
     ALTER TABLE run_tasks ADD COLUMN build_cost_usd REAL NOT NULL DEFAULT 0;`,
    `-- What the person has said or seen of a brief that a model wrote; null: all of it
     ALTER TABLE run_tasks ADD COLUMN own_words TEXT;`,
    `-- What its words were copied from, as a link: whoever may not open that may not read them
     ALTER TABLE run_tasks ADD COLUMN source TEXT;
     UPDATE run_tasks SET source = 'tarnwick://show?module=spaces&kind=message&id=' || (next_input ->> 'root_id')
       WHERE next_job = 'spaces-agent-answer';
     WITH RECURSIVE parts (id, source) AS (
       SELECT id, source FROM run_tasks WHERE source IS NOT NULL
       UNION ALL SELECT t.id, p.source FROM run_tasks t JOIN parts p ON t.parent_task_id = p.id
     )
     UPDATE run_tasks SET source = (SELECT source FROM parts p WHERE p.id = run_tasks.id)
       WHERE source IS NULL AND id IN (SELECT id FROM parts);`,
    `-- Earlier tasks whose results its words repeat, as a list of ids
     ALTER TABLE run_tasks ADD COLUMN retells TEXT NOT NULL DEFAULT '[]';
     WITH steps AS MATERIALIZED (
       SELECT id, next_input ->> 'run_id' AS run, build_run_id, created_at FROM run_tasks
       WHERE next_job = 'run-workflow-step'
     ), told AS MATERIALIZED (
       SELECT later.id, json_group_array(earlier.id) AS retells
       FROM steps earlier JOIN steps later ON later.run = earlier.run AND later.created_at > earlier.created_at
       WHERE earlier.build_run_id IS NOT NULL GROUP BY later.id
     )
     UPDATE run_tasks SET retells = told.retells FROM told WHERE told.id = run_tasks.id;
     WITH answers AS MATERIALIZED (
       SELECT id, next_input ->> 'root_id' AS root, result, error FROM run_tasks
       WHERE next_job = 'spaces-agent-answer'
     )
     UPDATE spaces_messages SET task_id = a.id FROM answers a
       WHERE author_kind = 'agent' AND a.root = thread_root_id
         AND body IN (a.result, 'I couldn''t do this. ' || a.error);`,
    `-- A text that is to be changed stays until there is a new one
     UPDATE run_tasks SET result = former_result WHERE result IS NULL;
     ALTER TABLE run_tasks DROP COLUMN former_result;`,
    `-- Texts of the workspace that its result may repeat, as a list
     ALTER TABLE run_tasks ADD COLUMN found TEXT NOT NULL DEFAULT '[]';`,
    `-- They have all that tasks are counted and chosen by: the tasks themselves are long texts
     CREATE INDEX run_tasks_by_end ON run_tasks
       (tenant_id, parent_task_id, ended_at, status, created_at, agent_id, account_id, escalated);
     DROP INDEX run_tasks_by_tenant;
     CREATE INDEX run_tasks_by_tenant ON run_tasks
       (tenant_id, created_at, parent_task_id, status, agent_id, account_id);`,
  ],
};

/**
 * The names are those of the columns. `toTask` copies them from the row and `changeTask` writes
 * them into its statement, so a field can't be renamed here alone.
 */
export interface Task {
  id: string;
  tenant_id: string;
  account_id: string;
  agent_id: string;
  /**
   * Null for a task that stands by itself, otherwise the task that this is a part of. Costs are
   * passed up along this link, and the search for cloud runs goes down along it.
   */
  parent_task_id: string | null;
  title: string;
  brief: string;
  own_words: string | null;
  /** What its words were copied from. */
  source: Target | null;
  /** Earlier tasks whose results its words repeat. */
  retells: string[];
  /** Texts that a search has found for it: its result may repeat them. */
  found: FoundText[];
  data: QuotedText[];
  for_outsiders: boolean;
  next_job: string | null;
  next_input: object | null;
  status: RunTask["status"];
  job_id: string | null;
  phase: "synthesis" | null;
  progress: TaskProgressEntry[];
  /**
   * What there is of an answer that isn't finished. It is cleared when a whole result waits for
   * review, and withheld from those who may not read the result.
   */
  partial_result: string | null;
  /** The last whole version. Work on a task that has one is a revision, by `review_note`. */
  result: string | null;
  error: string | null;
  alone: boolean;
  /**
   * This decides who may read results. `runsToldIn` starts from some tasks, goes down to their
   * parts and back through `retells`, and collects these runs; tasks without one add nothing. A
   * task reached twice is taken up once, so the walk comes to an end.
   */
  build_run_id: string | null;
  build_cost_usd: number;
  review_note: string | null;
  /**
   * An ISO time while the task is in review. Each decision sets it back to null.
   */
  review_due_at: string | null;
  /**
   * True once the deadline has passed without a decision. Each decision clears it for the next
   * round.
   */
  escalated: boolean;
  revisions: number;
  cost_usd: number;
  /**
   * The task's own cost is in here too, so it must not be added to `cost_usd` again.
   */
  team_cost_usd: number;
  created_at: string;
  ended_at: string | null;
}

/**
 * A new field that holds a list or an object has to be named here, or it comes out of the database
 * as a string. `source` is missing on purpose: it is stored as a link and read by
 * `readTargetLink`.
 */
const AS_JSON = ["data", "found", "next_input", "progress", "retells"] as const;
type Row = Record<keyof Task, string | number | null>;

function toTask(row: Row): Task {
  // A null in `next_input` needs no case of its own: it becomes the string "null", which is parsed
  // to null again.
  const parsed = AS_JSON.map((name) => [name, JSON.parse(String(row[name]))]);
  return {
    ...row,
    ...Object.fromEntries(parsed),
    source: row.source === null ? null : readTargetLink(String(row.source)),
    escalated: row.escalated === 1,
    alone: row.alone === 1,
    for_outsiders: row.for_outsiders === 1,
  } as Task;
}

/**
 * The condition becomes part of the statement, so it has to be text from this code. Whatever comes
 * from outside belongs in the values.
 */
const selectTasks = (db: Database, condition: string, ...values: SQLInputValue[]) =>
  db.all<Row>(`SELECT * FROM run_tasks WHERE ${condition}`, ...values).map(toTask);

/**
 * It doesn't ask who wants to know. Whatever answers to an account goes through `requireTask` or
 * one of the stricter checks.
 */
export const findTask = (db: Database, id: string): Task | undefined => selectTasks(db, "id = ?", id)[0];

/**
 * Parts that were made in the same millisecond keep the order in which they were inserted.
 */
export const partsOf = (db: Database, id: string): Task[] =>
  selectTasks(db, "parent_task_id = ? ORDER BY created_at, rowid", id);

/** People see what they handed off themselves; managers see everything. */
const VISIBLE = "tenant_id = ? AND (? OR account_id = ?)";
/**
 * The values stand in the order of the three placeholders in VISIBLE. For a manager the second is
 * 1, which makes the account in the third irrelevant; the workspace has to match in either case.
 */
const viewer = (db: Database, account: Account) => [
  account.tenantId,
  Number(can(db, account, "manager")),
  account.id,
];

const MOST_LISTED = 200;

/**
 * VISIBLE takes up the first three parameters, so the filters are numbers 4 and 5. Each is named
 * twice, and null switches it off. The newest come first, and beyond the limit older ones are left
 * out.
 */
export const listTasks = (
  db: Database,
  account: Account,
  { agent_id, parent_task_id }: { agent_id?: string | undefined; parent_task_id?: string | undefined },
): Task[] =>
  selectTasks(
    db,
    `${VISIBLE} AND (?4 IS NULL OR agent_id = ?4) AND (?5 IS NULL OR parent_task_id = ?5)
     ORDER BY created_at DESC, rowid DESC LIMIT ${MOST_LISTED}`,
    ...viewer(db, account),
    agent_id ?? null,
    parent_task_id ?? null,
  );

export function requireTask(db: Database, account: Account, id: string): Task {
  // A task of another workspace or of a colleague is reported just like one that doesn't exist, so
  // the answer doesn't give away that it is there.
  const [task] = selectTasks(db, `${VISIBLE} AND id = ?`, ...viewer(db, account), id);
  if (!task) throw failure(410, "That task no longer exists.");
  return task;
}

/**
 * There are two reasons for being closed: this one is about the place where somebody asked, the
 * other about what the agent has read. The checks below test the place first.
 */
const CLOSED_TASK = "This was asked in a conversation that isn't open to you.";
export const CLOSED_WORK = "This was made in a repository that isn't open to you.";

/**
 * The checks need two things: `mayOpen` for the place that the words came from, and the database
 * for the cloud runs behind a result. A task has to pass both, and whoever started a run may read
 * what it tells.
 */
type Reading = Pick<Services, "db" | "mayOpen">;

/**
 * The cloud runs that the results of these tasks may tell of: such an agent says in its result what it has read in its
 * repositories, and whatever is made of that result may repeat it.
 */
export const runsToldIn = (db: Database, taskIds: readonly string[]): { run: string; starter: string }[] =>
  db.all(
    `WITH RECURSIVE told (id) AS (
       SELECT value FROM json_each(?)
       UNION SELECT t.id FROM told JOIN run_tasks t ON t.parent_task_id = told.id
       UNION SELECT r.value FROM told JOIN run_tasks t ON t.id = told.id JOIN json_each(t.retells) r
     ) SELECT DISTINCT t.build_run_id AS run, coalesce(r.account_id, t.account_id) AS starter
     FROM run_tasks t LEFT JOIN agent_runs r ON r.id = t.build_run_id
     WHERE t.id IN (SELECT id FROM told) AND t.build_run_id IS NOT NULL`,
    JSON.stringify(taskIds),
  );

/** Whether the account may read what came of these tasks, wherever it was copied to. */
export const mayReadResults = (db: Database, account: Account, taskIds: readonly string[]): boolean =>
  taskIds.length === 0 ||
  runsToldIn(db, taskIds).every(
    ({ run, starter }) => starter === account.id || findReadableRun(db, account, run) !== undefined,
  );

/** The tasks among these whose results the account may read. */
export const readableResults = (db: Database, account: Account, taskIds: readonly string[]): string[] =>
  taskIds.filter((id) => mayReadResults(db, account, [id]));

/** A text that was copied out of a task's result, or what stands in its place for those who may not read that. */
export const readCopy = (db: Database, account: Account, text: string, taskId: string | null): string =>
  taskId === null || mayReadResults(db, account, [taskId]) ? text : CLOSED_WORK;

/** Where it was asked and answered. Whoever deletes the question takes back its words, and not the work on it. */
function isAskedOpenly({ db, mayOpen }: Reading, account: Account, { source }: Task): boolean {
  // A task without a source wasn't copied from anywhere and is open in this respect. Other sources
  // than messages are asked about directly.
  if (source?.kind !== "message") return source === null || mayOpen(account, source);
  // The channel is looked up instead of the message, so that a deleted question doesn't close the
  // work on it. If no channel is found, the task counts as closed.
  const id = channelOf(db, source.id);
  return id !== undefined && mayOpen(account, { module: "spaces", kind: "channel", id });
}

/**
 * Here the message itself has to be open. When the place is open and this fails, the question was
 * deleted; `describeTask` and `requireReadableWish` both draw that conclusion.
 */
const isWishThere = ({ mayOpen }: Reading, account: Account, { source }: Task): boolean =>
  source === null || mayOpen(account, source);

/** What the task is about. */
export const mayReadWish = (services: Reading, account: Account, task: Task): boolean =>
  isWishThere(services, account, task) && mayReadResults(services.db, account, task.retells);

/** What came of it. */
export const mayReadTask = (services: Reading, account: Account, task: Task): boolean =>
  isAskedOpenly(services, account, task) && mayReadResults(services.db, account, [task.id]);

/** For whatever names what the task is about. */
export function requireReadableWish(services: Reading, account: Account, id: string): Task {
  const task = requireTask(services.db, account, id);
  // This has to come before the next check: somebody outside of the conversation shouldn't learn
  // that a question in it was deleted.
  if (!isAskedOpenly(services, account, task)) throw failure(403, CLOSED_TASK);
  if (!isWishThere(services, account, task)) throw failure(410, "The question was deleted.");
  // The source has passed by now, so what can still fail are the results that the words repeat.
  // That is why the message speaks of a repository.
  if (!mayReadWish(services, account, task)) throw failure(403, CLOSED_WORK);
  return task;
}

/** For whatever shows what came of a task or decides about it. */
export function requireReadableTask(services: Reading, account: Account, id: string): Task {
  const task = requireTask(services.db, account, id);
  if (!isAskedOpenly(services, account, task)) throw failure(403, CLOSED_TASK);
  // The place has passed already, so it is a cloud run that closes the task. A deleted question
  // doesn't matter here, and its task can still be reviewed.
  if (!mayReadTask(services, account, task)) throw failure(403, CLOSED_WORK);
  return task;
}

/** Of others' tasks the words are theirs, and what waited for a task has gone on without it. */
export const mayRepeat = (account: Account, task: Task): boolean =>
  task.status === "failed" && task.account_id === account.id && !task.parent_task_id && !task.next_job;

/** What the application reads: of what isn't open to the account, that it was done and what it cost. */
export function describeTask(services: Reading, account: Account, task: Task): RunTask {
  const described = describeWhole(account, task);
  const isAskedHere = isAskedOpenly(services, account, task);
  // Result and words are withheld independently of each other. A step that reads a repository
  // keeps its title and loses its result; one whose title quotes that step loses both.
  const shown = mayReadTask(services, account, task) ? described : withoutResult(described, isAskedHere);
  if (mayReadWish(services, account, task)) return shown;
  // The instructions say the same as the title, and at greater length, so they go along with it.
  const { instructions: _instructions, ...rest } = shown;
  // A question counts as deleted only for those who may open its channel. The others get the
  // origin "private conversation", whether it is still there or not.
  const isDeleted = isAskedHere && !isWishThere(services, account, task);
  const origin = isDeleted ? "deleted message" : isAskedHere ? "private repository" : "private conversation";
  return { ...rest, title: `From a ${origin}` };
}

/**
 * The stages and their times stay, since they don't tell what was written. Notes, the unfinished
 * text and the error could repeat it. `can_repeat` is set to false only where it was there before,
 * so that tasks that haven't failed don't gain the field.
 */
const withoutResult = (described: RunTask, isAskedHere: boolean): RunTask => ({
  ...described,
  progress: described.progress.map(({ note: _note, ...entry }) => entry),
  partial_result: null,
  // Shown as what there is to read of the task, and not as a failure.
  result: isAskedHere ? CLOSED_WORK : CLOSED_TASK,
  error: null,
  review_note: null,
  ...("can_repeat" in described && { can_repeat: false }),
});

function describeWhole(account: Account, described: Task): RunTask {
  // What is named here stays on the server, and the rest goes to the application. A new field of
  // `Task` is therefore sent along unless it is added to this list.
  const {
    tenant_id: _tenant,
    account_id: _account,
    brief,
    own_words: _words,
    source: _source,
    retells: _retells,
    found: _found,
    data: _data,
    for_outsiders: _outsiders,
    next_job: _job,
    next_input: _input,
    job_id: _work,
    alone: _alone,
    build_run_id: _run,
    build_cost_usd: _runCost,
    ...task
  } = described;
  // Instructions and the question whether it can be repeated are there for failed tasks alone.
  if (task.status !== "failed") return task;
  // A brief may begin with the title and an empty line. For the title "Refused" that head is cut
  // off and what follows is shown; a brief that begins otherwise is shown whole.
  const head = `${task.title}\n\n`;
  const instructions = brief.startsWith(head) ? brief.slice(head.length) : brief;
  return { ...task, instructions, can_repeat: mayRepeat(account, described) };
}

export function changeTask(db: Database, id: string, change: Partial<Task>): void {
  // Values are put into the form of their columns: `{ escalated: false, review_note: null }` gives
  // 0 and null, and a list becomes JSON. A field that is present but undefined is written as null,
  // so leave out what shouldn't change.
  const entries = Object.entries(change).map(([name, value]): [string, SQLInputValue] => [
    name,
    typeof value === "boolean"
      ? Number(value)
      : typeof value === "object" && value
        ? JSON.stringify(value)
        : (value ?? null),
  ]);
  // The names go into the statement as text, so they have to be columns, and at least one is
  // needed. A `Task` that was read before isn't updated; read it again to see the change.
  db.run(
    `UPDATE run_tasks SET ${entries.map(([name]) => `${name} = ?`).join(", ")} WHERE id = ?`,
    ...entries.map(([, value]) => value),
    id,
  );
}

/** A step that begins anew after an interruption is noted once. */
export function withStage(task: Task, stage: string, note?: string): TaskProgressEntry[] {
  // If the last stage is "revision" and "revision" comes again, the list is returned as it is and
  // a new note is dropped. The same stage further back doesn't count, so a second review is noted
  // again.
  if (task.progress.at(-1)?.stage === stage) return task.progress;
  // This makes a new list and leaves the task's own alone. The caller has to store it with
  // `changeTask`. An empty note adds no field.
  return [...task.progress, { at: new Date().toISOString(), stage, ...(note && { note }) }];
}

/** Books on the task what an answer for it cost, and on those that it is a part of. */
export function addCost(db: Database, task: Task, usd: number): void {
  // The database does the adding, and not this function with the values in `task`, which may be
  // older than the last booking.
  db.run(
    "UPDATE run_tasks SET cost_usd = cost_usd + ?1, team_cost_usd = team_cost_usd + ?1 WHERE id = ?2",
    usd,
    task.id,
  );
  // Each task further up gets the amount in `team_cost_usd` only. If a part of a part costs 0.20,
  // both tasks above it gain 0.20 there, and their own `cost_usd` stays. The loop ends at the task
  // that has no parent.
  for (let id = task.parent_task_id; id; id = findTask(db, id)?.parent_task_id ?? null) {
    db.run("UPDATE run_tasks SET team_cost_usd = team_cost_usd + ? WHERE id = ?", usd, id);
  }
}
