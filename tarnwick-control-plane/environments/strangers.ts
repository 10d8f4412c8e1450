/** Rows for strangers.test.ts. */
import { type Call, type Subject, secretOf } from "../testing/strangers.ts";

/**
 * Marks the calls that routes.ts serves to whoever may see the environment; the unmarked ones
 * there need the right to change it or to keep its credentials.
 */
const forTeammates = { forTeammates: true } as const satisfies Call;

export const environmentSubjects: Record<string, Subject> = {
  "cloud environments": {
    // Saves a credential as well, so that the route deleting one has something to name. The
    // returned members match the path parameters :id, :version and :name.
    async make(who) {
      // The address points at the machine itself, so the lookup on saving asks no outside host.
      const spec = { repos: [{ url: "http://127.0.0.1:9/ada/totals.git" }] };
      const { id } = await who.json<{ id: string }>("/v1/environments", { name: secretOf(who), spec });
      await who.json(`/v1/environments/${id}/secrets`, { name: "NPM_TOKEN", value: "abc" }, "PUT");
      return { id, version: "1", name: "NPM_TOKEN" };
    },
    routes: {
      "GET /v1/environments": forTeammates,
      "PATCH /v1/environments/:id": { body: { description: "changed" } },
      "GET /v1/environments/:id/versions": forTeammates,
      "POST /v1/environments/:id/rollback/:version": {},
      "POST /v1/environments/:id/restore": {},
      "PUT /v1/environments/:id/secrets": { body: { name: "KEY", value: "abc" } },
      "GET /v1/environments/:id/audit": forTeammates,
      "GET /v1/environments/:id/builds": forTeammates,
      "POST /v1/environments/:id/builds": { body: {} },
      "POST /v1/environments/:id/validate": forTeammates,
      "GET /v1/environments/:id/setup-agent": forTeammates,
      "POST /v1/environments/:id/setup-agent": {},
      "DELETE /v1/environments/:id/secrets/:name": {},
      "DELETE /v1/environments/:id": {},
    },
  },
};
