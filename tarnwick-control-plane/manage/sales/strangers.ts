/** Rows for strangers.test.ts. */
import { type Ids, type Subject, secretOf } from "../../testing/strangers.ts";
import { hire } from "../../testing/team.ts";
import type { TestAccount } from "../../testing/testControlPlane.ts";

/**
 * The deal's title carries the owner's secret, and the hired agent's id travels along for the
 * route that needs one in its body.
 */
async function makeDeal(who: TestAccount): Promise<Ids> {
  const { id } = await who.json<{ id: string }>("/v1/manage/sales/deals", { title: secretOf(who) });
  return { id, agent: (await hire(who, "Mira")).id };
}

export const salesSubjects: Record<string, Subject> = {
  deals: {
    make: makeDeal,
    routes: {
      "GET /v1/manage/sales/pipeline": { forTeammates: true },
      "GET /v1/manage/sales/deals/:id": { forTeammates: true },
      "PATCH /v1/manage/sales/deals/:id": { forTeammates: true, body: { amount: 1 } },
      "POST /v1/manage/sales/deals/:id/move": { forTeammates: true, body: { stage: "won", rank: 1 } },
      "POST /v1/manage/sales/deals/:id/agent": {
        forTeammates: true,
        // A function, since the agent's id is known only after make has run.
        body: ({ agent }) => ({ agent_id: agent }),
      },
      "DELETE /v1/manage/sales/deals/:id": {},
    },
  },
  "tasks of deals": {
    // The reply to the new task isn't used. Its id is read back from the deal, which was made just
    // before, so that the task is expected as the first activity.
    async make(who) {
      const { id: deal_id } = await makeDeal(who);
      const task = { kind: "task", body: secretOf(who), deal_id };
      await who.json("/v1/manage/sales/activities", task);
      const { activity } = await who.json<{ activity: { id: string }[] }>(
        `/v1/manage/sales/deals/${deal_id}`,
      );
      return { id: activity[0]?.id ?? "" };
    },
    routes: { "POST /v1/manage/sales/activities/:id/done": { forTeammates: true } },
  },
  companies: {
    // As with tasks, the id comes from reading the list back. The first entry is taken, so this
    // relies on the account having no other company listed before it.
    async make(who) {
      await who.json("/v1/manage/sales/accounts", { name: secretOf(who) });
      const { accounts } = await who.json<{ accounts: { id: string }[] }>("/v1/manage/sales/accounts");
      return { id: accounts[0]?.id ?? "" };
    },
    routes: {
      "GET /v1/manage/sales/accounts": { forTeammates: true },
      "GET /v1/manage/sales/accounts/:id": { forTeammates: true },
    },
  },
};
