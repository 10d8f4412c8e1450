import type { Group } from "../shared/group.ts";

export const modelsGroup: Group = {
  mount(app, { models }) {
    app.get("/v1/models", async (c) => {
      const catalog = await models.catalog();
      // `data` serves clients of the OpenAI protocol.
      const data = catalog.models.map(({ id }) => ({ id, object: "model", owned_by: "tarnwick" }));
      return c.json({ plan: "self-hosted", ...catalog, object: "list", data });
    });
  },
};
