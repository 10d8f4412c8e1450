/** Rows for strangers.test.ts. */
import { newId } from "../shared/ids.ts";
import { type Ids, type Subject, secretOf } from "../testing/strangers.ts";
import { handOffTo, hire, taskWith } from "../testing/team.ts";
import type { TestAccount, TestControlPlane } from "../testing/testControlPlane.ts";

/**
 * Makes a workflow with a single approval step and publishes it. The words of `secretOf(who)`
 * stand in its name and in the step's message, so both can be traced to the owner. "runs of
 * workflows" builds on this too, and its approve route names the step by the same id,
 * `approval_1`.
 */
async function makeWorkflow(who: TestAccount): Promise<Ids> {
  const approval = { id: "approval_1", type: "approval", message: secretOf(who) };
  const definition = { trigger: { kind: "webhook" }, steps: [approval] };
  const { id } = await who.json<{ id: string }>("/v1/run/workflows", { name: secretOf(who), definition });
  // There is no body to send, so the method has to be named.
  await who.json(`/v1/run/workflows/${id}/publish`, undefined, "POST");
  return { id };
}

/**
 * Takes a function instead of the control plane itself: the table can be built before there is
 * one, as `cloud()` is called only while a `make` runs. What `make` returns is named like the
 * placeholders in the routes beside it, such as `:id`.
 */
export const runSubjects = (cloud: () => TestControlPlane): Record<string, Subject> => ({
  "members of the team": {
    async make(who) {
      const { id } = await hire(who, secretOf(who));
      // `version` is for the restore route, the one path here that needs more than the id.
      return { id, version: "1" };
    },
    routes: {
      "GET /v1/run/agents": { forTeammates: true },
      "PATCH /v1/run/agents/:id": { body: { review_required: true } },
      "GET /v1/run/agents/:id/history": { forTeammates: true },
      "POST /v1/run/agents/:id/history/:version/restore": {},
      "GET /v1/run/agents/:id/messages": { forTeammates: true },
      "POST /v1/run/agents/:id/chat": { body: { message: "Hi" }, forTeammates: true },
      "POST /v1/run/agents/:id/tasks": { body: { title: "a", instructions: "b" }, forTeammates: true },
      "GET /v1/run/agents/:id/connectors": { forTeammates: true },
    },
  },
  "chat apps of the team": {
    async make(who) {
      const { id: agentId } = await hire(who, secretOf(who));
      const id = newId("link");
      const { tenantId, id: accountId } = who.account;
      // The JSON is put together as text, so `secretOf(who)` must hold no quotation mark or
      // backslash.
      const credentials = cloud().services.vault.seal(`{"bot_token": "${secretOf(who)}"}`);
      // Written straight into the table, so no chat app has to be reached.
      cloud().services.db.run(
        `INSERT INTO run_connectors (id, tenant_id, agent_id, account_id, kind, label, credentials, allowed_senders, created_at)
         VALUES (?, ?, ?, ?, 'slack', 'Slack', ?, '[]', '')`,
        id,
        tenantId,
        agentId,
        accountId,
        credentials,
      );
      return { id };
    },
    routes: {
      "PATCH /v1/run/connectors/:id": { body: { enabled: false } },
      "DELETE /v1/run/connectors/:id": {},
    },
  },
  "tasks of the team": {
    async make(who) {
      // With `review_required` the finished work stops at `in_review`, the state that the review
      // route decides on.
      const { id: agentId } = await hire(who, "Mia", { review_required: true });
      const { id } = await handOffTo(who, agentId, secretOf(who));
      await taskWith(who, id, "in_review");
      return { id };
    },
    routes: {
      "GET /v1/run/tasks": {},
      "POST /v1/run/tasks/:id/review": { body: { decision: "approve" } },
    },
  },
  "failed tasks of the team": {
    async make(who) {
      const { id: agentId } = await hire(who, "Mia");
      const { id } = await handOffTo(who, agentId, secretOf(who));
      await taskWith(who, id, "done");
      // The task has ended by now, so its job no longer overwrites the status. The result and
      // `ended_at` stay as they were.
      cloud().services.db.run("UPDATE run_tasks SET status = 'failed' WHERE id = ?", id);
      return { id };
    },
    routes: { "POST /v1/run/tasks/:id/repeat": {} },
  },
  workflows: {
    make: makeWorkflow,
    routes: {
      "GET /v1/run/workflows": { forTeammates: true },
      "PATCH /v1/run/workflows/:id": { body: { name: "renamed" } },
      "POST /v1/run/workflows/:id/publish": {},
      "POST /v1/run/workflows/:id/hook": {},
      "POST /v1/run/workflows/:id/runs": { body: {}, forTeammates: true },
    },
  },
  "runs of workflows": {
    async make(who) {
      const { id: workflow } = await makeWorkflow(who);
      return { id: (await who.json<{ id: string }>(`/v1/run/workflows/${workflow}/runs`, {})).id };
    },
    routes: {
      "POST /v1/run/workflow-runs/:id/approve": { body: { decision: "approve", step_id: "approval_1" } },
      "POST /v1/run/workflow-runs/:id/cancel": {},
    },
  },
});
