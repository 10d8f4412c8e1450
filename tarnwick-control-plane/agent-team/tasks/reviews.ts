/** Finished work that a person looks at before it counts. */
import type { ReviewDecision } from "../../../src/lib/agentTeam/records.ts";
import type { Target } from "../../../src/lib/target.ts";
import { type Account, findAccount } from "../../accounts/accounts.ts";
import type { Services } from "../../group.ts";
import { notify } from "../../notifications/notifications.ts";
import { membersWith, requireRole } from "../../rights/roles.ts";
import type { Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import type { Agent } from "../agents.ts";
import { tellsClosed, writeAnew } from "./found.ts";
import { endTask, inheritTask, startWork } from "./handOff.ts";
import {
  changeTask,
  describeTask,
  findTask,
  mayReadTask,
  mayReadWish,
  requireReadableTask,
  requireTask,
  type Task,
  withStage,
} from "./tasks.ts";

/**
 * There is a row for each decision, so a task that was sent back has several. `reviewTask` inserts
 * by position, so the order of these columns matters. `on_time` is 0 or 1, and the rows go with
 * their task.
 */
export const reviewMigrations: Migrations = {
  group: "run-reviews",
  steps: [
    `CREATE TABLE run_reviews (
       task_id TEXT NOT NULL REFERENCES run_tasks (id) ON DELETE CASCADE,
       tenant_id TEXT NOT NULL,
       account_id TEXT NOT NULL,
       decision TEXT NOT NULL,
       on_time INTEGER NOT NULL,
       created_at TEXT NOT NULL
     );
     CREATE INDEX run_reviews_by_tenant ON run_reviews (tenant_id, created_at);`,
  ],
};

/**
 * The clock knows a deadline by this name and the task's id. Setting, cancelling and handling it
 * must all use the same pair.
 */
const OVERDUE = "run-review";
const HOUR = 3600_000;

/** Managers; of what was asked in a conversation that none of them reads, whoever asked, unless they have left. */
function reviewersOf(services: Services, task: Task): Account[] {
  const { db } = services;
  const readers = membersWith(db, task.tenant_id, "manager").filter((one) =>
    mayReadTask(services, one, task),
  );
  // With two managers who are both outside of the private channel, the one who asked does the
  // review. If that account is gone as well, the list is empty.
  return readers.length > 0 ? readers : [findAccount(db, task.account_id)].filter((one) => one !== undefined);
}

function tellReviewers(services: Services, task: Task, say: (title: string) => string): void {
  for (const one of reviewersOf(services, task)) {
    // A notice is there as long as what it leads to: a task goes with the words that it was asked in.
    const target: Target = mayReadWish(services, one, task)
      ? { module: "run", kind: "task", id: task.id }
      : { module: "run", kind: "member", id: task.agent_id };
    // The title is described for each reader, since a manager may be told of a task whose words
    // aren't open to them.
    notify(services.db, one.id, { title: say(describeTask(services, one, task).title), target });
  }
}

export function defineReviews(services: Services): void {
  const { db, clock } = services;
  clock.define<null>(OVERDUE, ({ key }) => {
    const task = findTask(db, key);
    // The task may be gone or decided by the time the deadline comes. Then there is nothing to
    // remind of.
    if (task?.status !== "in_review") return;
    // Without a reviewer the task would wait for good, so it fails with a reason instead.
    if (reviewersOf(services, task).length === 0)
      return endTask(services, key, { status: "failed", error: "Nobody is left who may review it." });
    // `reviewTask` reads this mark later on to record whether the decision came on time.
    changeTask(db, key, { escalated: true });
    tellReviewers(services, task, (title) => `The review of “${title}” is overdue`);
  });
}

/** What an agent has made: finished, or to be looked at first. */
export function handIn(services: Services, task: Task, agent: Agent, result: string): void {
  if (agent.review_required) askForReview(services, task, agent, result);
  else endTask(services, task.id, { status: "done", result });
}

function askForReview(services: Services, task: Task, agent: Agent, result: string): void {
  const { db, clock } = services;
  // Hours become milliseconds: 24 hours are 24 * 3,600,000 = 86,400,000 ms from now.
  const due = new Date(Date.now() + agent.review_sla_hours * HOUR);
  // The result is whole now, so what was shown while it was being written is cleared together with
  // the phase.
  changeTask(db, task.id, {
    status: "in_review",
    phase: null,
    result,
    partial_result: null,
    progress: withStage(task, "in_review"),
    review_due_at: due.toISOString(),
  });
  clock.at(OVERDUE, task.id, due);
  tellReviewers(services, task, (title) => `${agent.name} asks for a review of “${title}”`);
}

export interface Review {
  decision: ReviewDecision;
  note: string;
}

export function reviewTask(
  services: Services,
  account: Account,
  id: string,
  { decision, note }: Review,
): Task {
  const { db, clock } = services;
  const task = requireReadableTask(services, account, id);
  if (!reviewersOf(services, task).some((one) => one.id === account.id)) requireRole(db, account, "manager");
  // The record of the decision and the change to the task belong together: if a step throws, none
  // of the database changes stay.
  return db.transaction(() => {
    if (task.status !== "in_review") throw failure(409, "This task doesn't wait for a review any more.");
    if (decision === "changes" && !note) throw failure(422, "Say in a note what is to be changed.");
    clock.cancel(OVERDUE, id);
    // Whether it was on time comes from the overdue mark and not from comparing times: a task that
    // isn't escalated gets 1.
    db.run(
      "INSERT INTO run_reviews VALUES (?, ?, ?, ?, ?, ?)",
      id,
      task.tenant_id,
      account.id,
      decision,
      Number(!task.escalated),
      new Date().toISOString(),
    );
    // The owner may have left. The work has to pass to the reviewer before it is read again and
    // started below.
    inheritTask(db, account, task);
    // The next round of review starts with a clean mark and no deadline. An empty note is stored
    // as null.
    const closed = { review_note: note || null, review_due_at: null, escalated: false };
    changeTask(db, id, closed);
    // `task` is still as it was before the decision. Whatever starts the work needs the new note
    // and owner, so it gets this one.
    const now = requireTask(db, account, id);
    // Approving or revising would carry the text further, so what has been closed since then is
    // looked for first. A rejection needs no such check.
    if (decision !== "reject" && tellsClosed(db, now)) {
      writeAnew(services, now);
    } else if (decision === "approve") {
      endTask(services, id, { status: "done", result: task.result ?? "", stage: "approved" });
    } else if (decision === "reject") {
      endTask(services, id, { status: "rejected", error: null });
    } else {
      // The result stays in place, because a task with a result is worked on as a revision of it.
      // The note is kept in the progress, and the count goes from 0 to 1 the first time.
      changeTask(db, id, {
        progress: withStage(task, "revision", note),
        revisions: task.revisions + 1,
      });
      startWork(services, now);
    }
    return requireTask(db, account, id);
  });
}
