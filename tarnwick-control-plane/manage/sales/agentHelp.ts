/** Team members that are agents look at deals; what they write stands among the activities. */
import type { Account } from "../../accounts/accounts.ts";
import { handOff } from "../../agent-team/tasks/handOff.ts";
import { readableResults } from "../../agent-team/tasks/tasks.ts";
import type { Services } from "../../group.ts";
import { readWork } from "../agentWork.ts";
import { addActivity, listActivities, tasksInActivities } from "./activities.ts";
import { type Deal, findDeal } from "./deals.ts";

/**
 * Handed over with each task as its next job, and also written out in a migration of the deals
 * that looks for earlier answers. Under a new name, tasks still under way would ask for a job that
 * isn't defined.
 */
const ANSWER_JOB = "sales-agent-answer";

/**
 * Second half of `askAgent`: the job gets the deal's id that was handed over there, and the task
 * whose text it adds to the deal.
 */
export function defineAgentHelp({ db, jobs }: Services): void {
  jobs.define<{ dealId: string; task_id: string }, true>(
    ANSWER_JOB,
    async ({ input, tenantId, state, save }) => {
      const deal = findDeal(db, tenantId, input.dealId);
      // The deal may have been deleted while the agent worked, and with a saved state the answer
      // stands there already. Either way nothing is added.
      const work = deal && !state && readWork(db, input.task_id);
      if (!work) return;
      // Entry and state are written together. Otherwise a stop between them could make a repeated
      // run add the answer twice.
      db.transaction(() => {
        addActivity(db, tenantId, deal, {
          kind: "agent",
          body: work.text,
          agentId: work.agentId,
          taskId: input.task_id,
        });
        save(true);
      });
    },
  );
}

/** Nothing asked: the next step is wanted. */
export function askAgent(services: Services, account: Account, deal: Deal, agentId: string, ask: string) {
  const { title, stage, amount, currency, close_date, account_name } = deal;
  const facts = [
    `Deal: ${title}`,
    account_name && `Company: ${account_name}`,
    `Stage: ${stage}`,
    `Amount: ${amount} ${currency}`,
    close_date && `Expected to close on ${close_date}`,
  ];
  // The newest come first, so the cut at 40,000 characters below costs the oldest entries.
  const history = listActivities(services.db, account, deal).map(
    ({ kind, created_at, body }) => `${created_at.slice(0, 10)} ${kind}: ${body}`,
  );
  handOff(services, account, {
    agentId,
    title: `Deal: ${title}`,
    brief: `A deal of your team\n\n${ask || "Suggest and draft the next step."}`,
    data: [
      { title: "Deal", text: facts.filter(Boolean).join("\n") },
      { title: "What happened so far, newest first", text: history.join("\n\n").slice(0, 40_000) },
    ],
    retells: readableResults(services.db, account, tasksInActivities(services.db, deal)),
    next: { job: ANSWER_JOB, input: { dealId: deal.id } },
  });
}
