/** Changes of code that an agent of the team leaves to a cloud agent. */
import { z } from "zod";
import { type Account, findAccount } from "../../accounts/accounts.ts";
import { findReadableRun, findRun } from "../../cloud-runs/records.ts";
import type { Services } from "../../group.ts";
import { askForRecord, type Question } from "../../models/ask.ts";
import { type QuotedText, withQuotedData } from "../../models/quotedData.ts";
import { everybodyIn } from "../../rights/items.ts";
import { findAgent } from "../agents.ts";
import { recordSpending } from "../spending.ts";
import { CODE_SYSTEM } from "./brief.ts";
import { endTask, payerOf } from "./handOff.ts";
import { handIn } from "./reviews.ts";
import { addCost, changeTask, findTask, mayReadWish, type Task, withStage } from "./tasks.ts";

const CAUSE = "run-task";

interface CodeChange {
  /** "owner/name" */
  repository: string;
  instructions: string;
}

const codeChange = z.object({ repository: z.string().default(""), instructions: z.string().default("") });

/**
 * Whether the task wants code changed. Only the words of whoever gave it decide: an agent that changes code has rights
 * of its own, and neither a document that a search has found nor what came from outside may set it going.
 */
export async function readCodeChange(
  services: Services,
  task: Task,
  repositories: readonly string[],
  question: Pick<Question, "signal" | "onCost">,
): Promise<CodeChange | null> {
  if (repositories.length === 0) return null;
  // Colleagues who have read such texts wrote what a part says.
  let given = task;
  while (given.parent_task_id) given = findTask(services.db, given.parent_task_id) as Task;
  const note = task.result !== null && `The reviewer of the first version wants:\n${task.review_note}`;
  const { repository, instructions } = await askForRecord(services, payerOf(services.db, task), {
    ...question,
    system: CODE_SYSTEM,
    prompt: [
      given.own_words ?? given.brief,
      note,
      `Repositories:\n${repositories.map((name) => `- ${name}`).join("\n")}`,
    ]
      .filter(Boolean)
      .join("\n\n"),
    schema: codeChange,
  });
  return instructions && repositories.includes(repository) ? { repository, instructions } : null;
}

/** With the rights of whoever handed off the task. After a review the same run goes on, on the same pull request. */
export function haveCodeChanged(
  services: Services,
  task: Task,
  { repository, instructions }: CodeChange,
): void {
  const { db, runs } = services;
  const isOwn = task.own_words === null && task.parent_task_id === null;
  const details = isOwn ? [] : [{ title: task.title, text: task.brief }];
  const prompt = (more: readonly QuotedText[] = []) =>
    withQuotedData(instructions, [...details, ...task.data, ...more]);
  const account = payerOf(db, task);
  const everybody: Account = { ...account, ...everybodyIn(task.tenant_id), role: "member" };
  const former = findRun(db, task.build_run_id ?? "");
  if (former && findAccount(db, former.accountId)) runs.followUp(account, former.id, prompt());
  else {
    // Whoever started that one has left, or it was deleted.
    const first = task.result === null ? [] : [{ title: "What the first version did", text: task.result }];
    const isOpen = !former || findReadableRun(db, everybody, former.id) !== undefined;
    const runId = runs.launch(account, {
      prompt: prompt(first),
      repoUrl: addressOf(services, repository),
      source: "web",
      isClosed: !isOpen || !mayReadWish(services, everybody, task),
      cause: { kind: CAUSE, id: task.id },
    });
    changeTask(db, task.id, { build_run_id: runId, build_cost_usd: 0 });
  }
  const progress = withStage(task, "building", repository);
  changeTask(db, task.id, { status: "building", partial_result: null, progress });
}

const addressOf = ({ address, settings }: Services, repository: string): string =>
  repository.startsWith("ws_")
    ? `${address()}/v1/core/git/${repository}`
    : `${settings.github.host}/${repository}`;

export function defineCodeChanges(services: Services): void {
  const { db, runs } = services;
  runs.onEnded(({ id, cause, state, pr_url, cost_usd = 0 }, summary) => {
    const task = cause?.kind === CAUSE ? findTask(db, cause.id) : undefined;
    const agent = task && findAgent(db, task.agent_id);
    if (!agent || task.build_run_id !== id) return;
    // Somebody may mend the run by hand. What they do with it after the task was done is their own.
    const isMended = task.status === "failed" && state === "succeeded";
    if (task.status !== "building" && !isMended) return;
    if (isMended) changeTask(db, task.id, { status: "building", error: null, ended_at: null });
    const cost = cost_usd - task.build_cost_usd;
    changeTask(db, task.id, { build_cost_usd: cost_usd });
    addCost(db, task, cost);
    recordSpending(db, payerOf(db, task), agent.id, "task", cost);
    if (state !== "succeeded") endTask(services, task.id, { status: "failed", error: summary });
    else handIn(services, task, agent, pr_url ? `${summary}\n\n[Pull request](${pr_url})` : summary);
  });
}
