/** Rows for strangers.test.ts. */
import { type Subject, secretOf } from "../../testing/strangers.ts";

/**
 * Keyed by method and path as the routes are registered. A route that needs a body or a query to
 * pass its schema has one here.
 */
export const dashboardSubjects: Record<string, Subject> = {
  dashboards: {
    // Creates the dashboard as the given person; id and version fill the route parameters of the
    // same names.
    async make(who) {
      const content = { title: secretOf(who), widgets: [] };
      const { id } = await who.json<{ id: string }>("/v1/manage/dashboards", content);
      return { id, version: "1" };
    },
    routes: {
      "GET /v1/manage/dashboards": {},
      "PATCH /v1/manage/dashboards/:id": { body: { shared: true } },
      "GET /v1/manage/dashboards/:id/data": { query: "days=7" },
      "PUT /v1/manage/dashboards/:id/report": { body: { cadence: null } },
      "GET /v1/manage/dashboards/:id/history": {},
      "POST /v1/manage/dashboards/:id/history/:version/restore": {},
      "DELETE /v1/manage/dashboards/:id": {},
      "POST /v1/manage/dashboards/:id/restore": {},
    },
  },
};
