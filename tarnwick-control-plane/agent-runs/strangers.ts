/** Rows for strangers.test.ts. */
import { randomUUID } from "node:crypto";
import { type Subject, secretOf } from "../testing/strangers.ts";
import type { TestControlPlane } from "../testing/testControlPlane.ts";

/**
 * The control plane is asked for when a subject is made, so this table can be built before one is
 * running.
 */
export const agentRunSubjects = (cloud: () => TestControlPlane): Record<string, Subject> => ({
  "cloud runs on private repositories": {
    async make(who) {
      const repository = { name: randomUUID(), visibility: "private" };
      const { slug } = await who.json<{ slug: string }>("/v1/core/repos", repository);
      const repo_url = `${cloud().url}/v1/core/git/${who.account.tenantId}/${slug}`;
      // The owner's secret is the prompt, so it is part of the run's record, which the routes
      // below are about.
      const run = await who.json<{ id: string }>("/v1/agent/sessions", { prompt: secretOf(who), repo_url });
      // Stopped at once: the record is what matters here, not the work. The sandbox goes by the
      // run's id.
      await who.json(`/v1/sandboxes/${run.id}/stop`, {});
      return { id: run.id };
    },
    routes: {
      "GET /v1/agent/sessions": { query: "scope=team" },
      "GET /v1/agent/sessions/:id": {},
      "GET /v1/agent/sessions/:id/events": {},
      "GET /v1/agent/sessions/:id/changes": {},
      "POST /v1/agent/sessions/:id/messages": { body: { content: "Hello" } },
      "POST /v1/agent/sessions/:id/resume": {},
      "DELETE /v1/agent/sessions/:id": {},
      "POST /v1/sandboxes/:id/stop": {},
    },
  },
});
