/** Rows for strangers.test.ts. */
import { type Subject, secretOf } from "../../testing/strangers.ts";
import { addDays } from "./workingDays.ts";

/** Nobody is away twice on the same day. */
let monday = "2030-01-07";

export const hrSubjects: Record<string, Subject> = {
  "time off": {
    async make(who) {
      // Moves on by a week before the request is sent, so each leave made here lies on its own
      // Monday: the first on 2030-01-14, the next on 2030-01-21.
      monday = addDays(monday, 7);
      const leave = { type: "other", starts_on: monday, ends_on: monday, note: secretOf(who) };
      return { id: (await who.json<{ id: string }>("/v1/manage/hr/leave", leave)).id };
    },
    routes: {
      "GET /v1/manage/hr/leave": {},
      "POST /v1/manage/hr/leave/:id/decide": { body: { approve: true } },
      "POST /v1/manage/hr/leave/:id/cancel": {},
    },
  },
  checklists: {
    async make(who) {
      const started = { kind: "onboarding", subject_name: secretOf(who) };
      const { id } = await who.json<{ id: string }>("/v1/manage/hr/checklists", started);
      const { checklists } = await who.json<{ checklists: { id: string; items: { id: string }[] }[] }>(
        "/v1/manage/hr/checklists",
      );
      // The answer to the POST is read for `id` alone, so the item that fills `:item` is looked up
      // in the list afterwards. A checklist that isn't found or has no items gives an empty
      // string.
      return { id, item: checklists.find((checklist) => checklist.id === id)?.items[0]?.id ?? "" };
    },
    routes: {
      "GET /v1/manage/hr/checklists": { forTeammates: true },
      "POST /v1/manage/hr/checklists/:id/items/:item/toggle": { forTeammates: true },
    },
  },
};
