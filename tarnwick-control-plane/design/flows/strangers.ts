/*
 * Describes a private flow for the tests on strangers: how an account makes one with a comment on
 * it, and which requests are tried on it.
 */
import { commentRoutes } from "../../comments/strangers.ts";
import { type Subject, secretOf } from "../../testing/strangers.ts";
import type { TestAccount } from "../../testing/testControlPlane.ts";

/**
 * A full body, since validation runs before the handlers: without graph or is_app, a PUT would be
 * refused for its form and never reach the check of rights.
 */
const contentOf = (name: string) => ({
  name,
  graph: { nodes: [], edges: [] },
  is_app: false,
  visibility: "private",
});

/** Rows for strangers.test.ts. */
export const flowSubjects: Record<string, Subject> = {
  "private flows": {
    async make(who: TestAccount) {
      const { id } = await who.json<{ id: string }>("/v1/design/flows", contentOf(secretOf(who)));
      const path = `/v1/design/flows/${id}/comments`;
      const comment = await who.json<{ id: string }>(path, { body: secretOf(who) });
      return { id, comment: comment.id };
    },
    routes: {
      "GET /v1/design/flows": {},
      "PUT /v1/design/flows/:id": { body: contentOf("taken") },
      "PATCH /v1/design/flows/:id": { body: { visibility: "workspace" } },
      "POST /v1/design/flows/:id/live/ticket": {},
      "DELETE /v1/design/flows/:id": {},
      ...commentRoutes("/v1/design/flows"),
    },
  },
};
