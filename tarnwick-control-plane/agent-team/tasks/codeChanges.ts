/** Changes of code that an agent of the team leaves to a cloud agent. */
import type { Services } from "../../shared/group.ts";
import { findAgent } from "../agents.ts";
import { recordSpending } from "../spending.ts";
import { endTask, payerOf } from "./handOff.ts";
import { handIn } from "./reviews.ts";
import { addCost, changeTask, findTask, type Task, withStage } from "./tasks.ts";

const CAUSE = "run-task";

/** With the rights of whoever handed off the task. After a review the same run goes on, on the same pull request. */
export function haveCodeChanged(
  services: Services,
  task: Task,
  { repository, instructions }: { repository: string; instructions: string },
): void {
  const { db, runs } = services;
  const account = payerOf(db, task);
  let runId = task.build_run_id;
  if (runId && runs.find(runId)) runs.followUp(account, runId, instructions);
  else {
    runId = runs.launch(account, {
      prompt: instructions,
      repoUrl: addressOf(services, repository),
      source: "web",
      cause: { kind: CAUSE, id: task.id },
    });
    changeTask(db, task.id, { build_run_id: runId, build_cost_usd: 0 });
  }
  const progress = withStage(task, "building", repository);
  changeTask(db, task.id, { status: "building", partial_result: null, progress });
}

const addressOf = ({ address }: Services, repository: string): string =>
  repository.startsWith("ws_") ? `${address()}/v1/core/git/${repository}` : `github.com/${repository}`;

export function defineCodeChanges(services: Services): void {
  const { db, runs } = services;
  runs.onEnded(({ id, cause, state, pr_url, cost_usd = 0 }, summary) => {
    const task = cause?.kind === CAUSE ? findTask(db, cause.id) : undefined;
    const agent = task && findAgent(db, task.agent_id);
    // People may go on with the run themselves, after the task has ended.
    if (!agent || task.status !== "building" || task.build_run_id !== id) return;
    const cost = cost_usd - task.build_cost_usd;
    changeTask(db, task.id, { build_cost_usd: cost_usd });
    addCost(db, task, cost);
    recordSpending(db, payerOf(db, task), agent.id, "task", cost);
    if (state !== "succeeded") endTask(services, task.id, { status: "failed", error: summary });
    else handIn(services, task, agent, pr_url ? `${summary}\n\n[Pull request](${pr_url})` : summary);
  });
}
