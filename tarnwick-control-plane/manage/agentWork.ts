import { findAgent } from "../agent-team/agents.ts";
import { findTask } from "../agent-team/tasks/tasks.ts";
import { notify } from "../notifications/notifications.ts";
import type { Database } from "../shared/database.ts";

export interface FinishedWork {
  agentId: string;
  text: string;
  /** A person has looked at it and approved. */
  isReviewed: boolean;
}

/** What came of a task that a suite has handed off. When it is nothing, whoever asked for it is told. */
export function readWork(db: Database, taskId: string): FinishedWork | null {
  const task = findTask(db, taskId);
  if (!task) return null;
  const { agent_id: agentId, account_id, title, status, result, error, progress } = task;
  if (status === "done" && result) {
    return { agentId, text: result, isReviewed: progress.some(({ stage }) => stage === "approved") };
  }
  const name = findAgent(db, agentId)?.name ?? "The agent";
  notify(db, account_id, {
    title: `${name} has no answer to “${title}”`,
    body: error ?? "A reviewer rejected the work.",
    target: { module: "run", kind: "task", id: taskId },
  });
  return null;
}
