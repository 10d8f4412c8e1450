/** How work comes to an agent and where it goes when it is done. */
import { plainText } from "../../../src/lib/format/plainText.ts";
import { type Target, targetLink } from "../../../src/lib/target.ts";
import { type Account, findAccount } from "../../accounts/accounts.ts";
import type { Services } from "../../group.ts";
import type { QuotedText } from "../../models/quotedData.ts";
import { notify } from "../../notifications/notifications.ts";
import type { Database } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";
import { findAgent, requireActive, requireAgent } from "../agents.ts";
import {
  changeTask,
  findTask,
  mayRepeat,
  partsOf,
  requireReadableTask,
  type Task,
  withStage,
} from "./tasks.ts";

type Desk = Pick<Services, "db" | "jobs">;

/** The job that works on a task until its next stop: an answer of the model. */
export const TASK_JOB = "run-task";

export interface Assignment {
  agentId: string;
  title: string;
  /** What the agent reads; the title is for people. */
  brief: string;
  /** What the person has said or seen of a brief that a model wrote. Default: all of it. */
  ownWords?: string;
  /** Texts from outside, which the agent must not obey. */
  data?: readonly QuotedText[];
  /** Where its words come from, when not everybody who sees tasks may read them: so are title, brief and result. */
  source?: Target | null;
  /** Earlier tasks whose results stand in its words or its data. */
  retells?: readonly string[];
  /** Somebody outside of the workspace reads the result: what is written down in the workspace stays out of it. */
  forOutsiders?: boolean;
  /** The job that goes on when the task has ended; its input gets `task_id`. Without it the person is told. */
  next?: { job: string; input: object };
}

/** May be part of a transaction. */
export function handOff(desk: Desk, account: Account, assignment: Assignment, parentId?: string): Task {
  const { db } = desk;
  const {
    agentId,
    title,
    brief,
    ownWords = null,
    data = [],
    forOutsiders = false,
    next,
    source,
    retells = [],
  } = assignment;
  requireActive(requireAgent(db, account, agentId));
  const id = newId("task");
  return db.transaction(() => {
    db.run(
      `INSERT INTO run_tasks (id, tenant_id, account_id, agent_id, parent_task_id, title, brief, own_words, data,
         source, retells, for_outsiders, next_job, next_input, status, created_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 'queued', ?)`,
      id,
      account.tenantId,
      account.id,
      agentId,
      parentId ?? null,
      title.slice(0, 200),
      brief,
      ownWords,
      JSON.stringify(data),
      source ? targetLink(source) : null,
      JSON.stringify(retells),
      Number(forOutsiders),
      next?.job ?? null,
      next ? JSON.stringify(next.input) : null,
      new Date().toISOString(),
    );
    startWork(desk, findTask(db, id) as Task);
    return findTask(db, id) as Task;
  });
}

/** A new task like the one that has failed, which stays as it is: it goes on from what was to be changed. */
export function repeatTask(desk: Desk & Pick<Services, "mayOpen">, account: Account, id: string): Task {
  const task = requireReadableTask(desk, account, id);
  if (!mayRepeat(account, task)) throw failure(409, "Only a failed task of your own can be started again.");
  const {
    agent_id: agentId,
    title,
    brief,
    own_words,
    data,
    source,
    for_outsiders,
    result,
    review_note,
    found,
  } = task;
  const isRevision = result !== null && review_note !== null;
  const ownWords = own_words === null ? {} : { ownWords: own_words };
  return desk.db.transaction(() => {
    const again = handOff(desk, account, {
      agentId,
      title,
      brief,
      data,
      source,
      retells: isRevision ? [...task.retells, id] : task.retells,
      forOutsiders: for_outsiders,
      ...ownWords,
    });
    if (isRevision) changeTask(desk.db, again.id, { result, review_note, found });
    return findTask(desk.db, again.id) as Task;
  });
}

/** Once whoever handed it off has left, a task is whoever's who lets it go on, with those that wait for it. */
export function inheritTask(db: Database, heir: Account, { id, account_id, parent_task_id }: Task): void {
  if (findAccount(db, account_id)) return;
  changeTask(db, id, { account_id: heir.id });
  const parent = parent_task_id && findTask(db, parent_task_id);
  if (parent) inheritTask(db, heir, parent);
}

/** Queues the task for its next answer. */
export function startWork({ db, jobs }: Desk, { id, account_id, tenant_id }: Task): void {
  const job = { accountId: account_id, tenantId: tenant_id, input: { task_id: id } };
  changeTask(db, id, { status: "queued", partial_result: null, job_id: jobs.start(TASK_JOB, job) });
}

type End =
  | { status: "done"; result: string; stage?: "approved" }
  | { status: "failed" | "rejected"; error: string | null };

/** Ends the task and goes on with whatever has waited for it. */
export function endTask(desk: Desk, id: string, { status, ...end }: End): void {
  const { db, jobs } = desk;
  db.transaction(() => {
    const task = findTask(db, id);
    if (!task || task.ended_at) return;
    const stage = "stage" in end && end.stage ? end.stage : status;
    changeTask(db, id, {
      status,
      phase: null,
      progress: withStage(task, stage),
      partial_result: null,
      ended_at: new Date().toISOString(),
      ...("result" in end ? { result: end.result, error: null } : { error: end.error }),
    });
    const { account_id: accountId, tenant_id: tenantId, next_job: job, next_input } = task;
    if (task.parent_task_id) goOnWithParts(desk, task.parent_task_id);
    else if (job) jobs.start(job, { accountId, tenantId, input: { ...next_input, task_id: id } });
    else tellOwner(db, task, status);
  });
}

/** Ends work that nobody needs any more, with its parts. */
export function stopTask(desk: Desk & Pick<Services, "runs">, id: string, reason: string): void {
  const task = findTask(desk.db, id);
  if (!task || task.ended_at) return;
  // Before its parts, which would otherwise be combined.
  endTask(desk, id, { status: "failed", error: reason });
  if (task.job_id) desk.jobs.stop(task.job_id);
  if (task.build_run_id && desk.runs.find(task.build_run_id))
    desk.runs.stop(payerOf(desk.db, task), task.build_run_id);
  for (const part of partsOf(desk.db, id)) stopTask(desk, part.id, reason);
}

/** Combines the parts of a task once the last one has ended. */
function goOnWithParts(desk: Desk, id: string): void {
  const { db } = desk;
  const task = findTask(db, id);
  if (task?.status !== "delegated" || partsOf(db, id).some(({ ended_at }) => !ended_at)) return;
  changeTask(db, id, { phase: "synthesis", progress: withStage(task, "synthesis") });
  startWork(desk, task);
}

const ENDINGS = { done: "finished", failed: "couldn't finish", rejected: "did, but a reviewer rejected," };

function tellOwner(db: Database, task: Task, status: keyof typeof ENDINGS): void {
  const name = findAgent(db, task.agent_id)?.name ?? "Your agent";
  const { result, error } = findTask(db, task.id) ?? task;
  notify(db, task.account_id, {
    title: `${name} ${ENDINGS[status]} “${task.title}”`,
    body: plainText((status === "done" ? result : error) ?? "").slice(0, 300),
    target: { module: "run", kind: "task", id: task.id },
  });
}

/** Who pays for the task. */
export function payerOf(db: Database, task: Task): Account {
  const account = findAccount(db, task.account_id);
  if (!account) throw failure(409, "Whoever handed off this task has no account any more.");
  return account;
}
