/** Finished work that a person looks at before it counts. */
import type { ReviewDecision } from "../../../src/lib/agentTeam/records.ts";
import type { Account } from "../../accounts/accounts.ts";
import type { Services } from "../../group.ts";
import { notifyRole } from "../../notifications/notifications.ts";
import { requireRole } from "../../rights/roles.ts";
import type { Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import type { Agent } from "../agents.ts";
import { endTask, startWork } from "./handOff.ts";
import { changeTask, findTask, requireTask, type Task, withStage } from "./tasks.ts";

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

const OVERDUE = "run-review";
const HOUR = 3600_000;

export function defineReviews({ db, clock }: Services): void {
  clock.define<null>(OVERDUE, ({ key }) => {
    const task = findTask(db, key);
    if (task?.status !== "in_review") return;
    changeTask(db, key, { escalated: true });
    notifyRole(db, task.tenant_id, "manager", {
      title: `The review of “${task.title}” is overdue`,
      target: { module: "run", kind: "task", id: key },
    });
  });
}

/** What an agent has made: finished, or to be looked at first. */
export function handIn(services: Services, task: Task, agent: Agent, result: string): void {
  if (agent.review_required) askForReview(services, task, agent, result);
  else endTask(services, task.id, { status: "done", result });
}

function askForReview({ db, clock }: Services, task: Task, agent: Agent, result: string): void {
  const due = new Date(Date.now() + agent.review_sla_hours * HOUR);
  changeTask(db, task.id, {
    status: "in_review",
    phase: null,
    result,
    partial_result: null,
    progress: withStage(task, "in_review"),
    review_due_at: due.toISOString(),
  });
  clock.at(OVERDUE, task.id, due);
  notifyRole(db, task.tenant_id, "manager", {
    title: `${agent.name} asks for a review of “${task.title}”`,
    target: { module: "run", kind: "task", id: task.id },
  });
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
  const task = requireTask(db, account, id);
  requireRole(db, account, "manager");
  return db.transaction(() => {
    if (task.status !== "in_review") throw failure(409, "This task doesn't wait for a review any more.");
    if (decision === "changes" && !note) throw failure(422, "Say in a note what is to be changed.");
    clock.cancel(OVERDUE, id);
    db.run(
      "INSERT INTO run_reviews VALUES (?, ?, ?, ?, ?, ?)",
      id,
      task.tenant_id,
      account.id,
      decision,
      Number(!task.escalated),
      new Date().toISOString(),
    );
    const closed = { review_note: note || null, review_due_at: null, escalated: false };
    changeTask(db, id, closed);
    if (decision === "approve") {
      endTask(services, id, { status: "done", result: task.result ?? "", stage: "approved" });
    } else if (decision === "reject") {
      endTask(services, id, { status: "rejected", error: null });
    } else {
      changeTask(db, id, {
        progress: withStage(task, "revision", note),
        former_result: task.result,
        result: null,
        revisions: task.revisions + 1,
      });
      startWork(services, task);
    }
    return requireTask(db, account, id);
  });
}
