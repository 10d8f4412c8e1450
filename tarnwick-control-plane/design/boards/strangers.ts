/** Rows for strangers.test.ts. */

import { commentRoutes } from "../../comments/strangers.ts";
import { type Subject, secretOf } from "../../testing/strangers.ts";
import type { TestAccount } from "../../testing/testControlPlane.ts";

/**
 * Sets up a board through the API as the given account and puts that account's secret in two
 * places, the title and a comment. The ids returned fill `:id` and `:comment` in the routes below.
 */
async function makeBoard(who: TestAccount) {
  const { id } = await who.json<{ id: string }>("/v1/design/boards", { template_id: "blank" });
  const save = (version: number) =>
    who.json(`/v1/design/boards/${id}`, { ...content, title: secretOf(who), base_version: version }, "PUT");
  // The save builds on version 1, and the rows below send `base_version: 2`. Another save here
  // would mean raising their number too.
  await save(1);
  const comment = await who.json<{ id: string }>(`/v1/design/boards/${id}/comments`, { body: secretOf(who) });
  return { id, comment: comment.id };
}
/**
 * May stand below `makeBoard`, which reads it when it is called, not when it is declared.
 */
const content = { nodes: [], background: "#FFFFFF" };

export const boardSubjects: Record<string, Subject> = {
  boards: {
    make: makeBoard,
    routes: {
      "GET /v1/design/boards": {},
      "GET /v1/design/boards/:id": {},
      "PUT /v1/design/boards/:id": { body: { ...content, title: "taken", base_version: 2 } },
      "PATCH /v1/design/boards/:id": { body: { is_template: true } },
      "GET /v1/design/boards/:id/versions": {},
      "POST /v1/design/boards/:id/restore": { body: { version: 1 } },
      "POST /v1/design/boards/:id/assist": { body: { instruction: "Make it bigger", base_version: 2 } },
      "POST /v1/design/boards/:id/live/ticket": {},
      "DELETE /v1/design/boards/:id": {},
      ...commentRoutes("/v1/design/boards"),
    },
  },
  "boards and a brand": {
    async make(who) {
      // Neither request below names a kit, so this one is marked as the default.
      const kit = { name: "Ours", colors: [], fonts: [], voice: "", is_default: true };
      await who.json("/v1/design/brand-kits", kit);
      return makeBoard(who);
    },
    routes: {
      "GET /v1/design/boards/:id/brand-check": {},
      "POST /v1/design/boards/:id/apply-kit": { body: { base_version: 2 } },
    },
  },
  "boards that serve as templates": {
    async make(who) {
      const { id } = await makeBoard(who);
      await who.json(`/v1/design/boards/${id}`, { is_template: true }, "PATCH");
      // The POST route below sends this id as its `template_id`. No comment id is handed on, as no
      // route here has a place for one.
      return { id };
    },
    routes: {
      "GET /v1/design/templates": {},
      "POST /v1/design/boards": { body: ({ id = "" }) => ({ template_id: id }) },
    },
  },
};
