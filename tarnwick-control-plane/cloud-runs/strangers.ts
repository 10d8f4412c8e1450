/** Rows for strangers.test.ts. */
import { randomUUID } from "node:crypto";
import { type Subject, secretOf } from "../testing/strangers.ts";
import type { TestControlPlane } from "../testing/testControlPlane.ts";
import { keepCanvases, listCanvases } from "./canvases.ts";

/**
 * Both kinds of runs are tried on these routes. One id serves them all, the sandbox route too,
 * because a sandbox is stopped by the id of its run.
 */
const RUN_ROUTES: Subject["routes"] = {
  "GET /v1/agent/sessions": { query: "scope=team" },
  "GET /v1/agent/sessions/:id": {},
  "GET /v1/agent/sessions/:id/events": {},
  "GET /v1/agent/sessions/:id/changes": {},
  "GET /v1/agent/sessions/:id/canvases": {},
  "POST /v1/agent/sessions/:id/messages": { body: { content: "Hello" } },
  "POST /v1/agent/sessions/:id/resume": {},
  "DELETE /v1/agent/sessions/:id": {},
  "POST /v1/sandboxes/:id/stop": {},
};

/**
 * cloud is called inside the make functions and not here, so the table can be built before there
 * is a control plane.
 */
export const agentRunSubjects = (cloud: () => TestControlPlane): Record<string, Subject> => ({
  "cloud runs on private repositories": {
    async make(who) {
      const repository = { name: randomUUID(), visibility: "private" };
      const { slug } = await who.json<{ slug: string }>("/v1/core/repos", repository);
      const repo_url = `${cloud().url}/v1/core/git/${who.account.tenantId}/${slug}`;
      // The secret goes in as the prompt, so an answer that repeats the prompt gives it away.
      const run = await who.json<{ id: string }>("/v1/agent/sessions", { prompt: secretOf(who), repo_url });
      await who.json(`/v1/sandboxes/${run.id}/stop`, {});
      return { id: run.id };
    },
    routes: RUN_ROUTES,
  },
  "cloud runs on repositories elsewhere": {
    async make(who) {
      // Nobody knows who may read it.
      const repo_url = "http://127.0.0.1:9/ada/totals";
      // Unlike the repository above, this one has no entry under /v1/core, so there is no
      // visibility to go by.
      const run = await who.json<{ id: string }>("/v1/agent/sessions", { prompt: secretOf(who), repo_url });
      await who.json(`/v1/sandboxes/${run.id}/stop`, {});
      return { id: run.id };
    },
    routes: RUN_ROUTES,
  },
  "canvases of cloud runs": {
    async make(who) {
      // Goes straight to the services, since a canvas is cut out of text that an agent would have
      // to write first.
      const { db, runs } = cloud().services;
      const run = runs.launch(who.account, {
        prompt: "Draw",
        repoUrl: "https://example.com/a/b",
        source: "web",
      });
      runs.stop(who.account, run);
      // The fenced svg block is what becomes a canvas, and its title carries the secret.
      keepCanvases(db, run, `\`\`\`svg\n<svg><title>${secretOf(who)}</title></svg>\n\`\`\``);
      return { id: listCanvases(cloud().services, who.account, run)[0]?.id ?? "" };
    },
    routes: { "POST /v1/agent/canvases/:id/share": { body: { shared: true } } },
  },
});
