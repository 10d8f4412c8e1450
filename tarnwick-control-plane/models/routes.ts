/*
 * Tells clients which models there are, and lets the host see, try and change the server behind
 * them. The catalog is open without `requireHost`, which the three routes for the server call
 * before anything else. Seeing and changing both answer with `describe`, which joins what
 * `models.current()` finds with the settings and says of the key just whether there is one.
 */
import { z } from "zod";
import type { ModelServer } from "../../src/lib/models/records.ts";
import { requireHost } from "../accounts/accounts.ts";
import type { Group } from "../group.ts";
import { price } from "../settings.ts";
import { failure } from "../shared/errors.ts";
import { valid } from "../shared/validation.ts";
import { addressOf, storeModelPrice, storeModelServer, tryModelServer } from "./connection.ts";
import { mountMediaRoutes } from "./media/routes.ts";

const serverChoice = z.object({
  url: z.string().max(2000),
  key: z.string().max(10_000).optional(),
  model: z.string().max(500).default(""),
  price: price.nullable().optional(),
});

export const modelsGroup: Group = {
  mount(app, services) {
    const { db, settings, models, modelKeys } = services;
    mountMediaRoutes(app, services);
    app.get("/v1/models", async (c) => {
      const catalog = await models.catalog();
      // `data` serves clients of the OpenAI protocol.
      const data = catalog.models.map(({ id }) => ({ id, object: "model", owned_by: "tarnwick" }));
      // `object` and `data` come after the spread, so they win over members of the same name in
      // the catalog.
      return c.json({ plan: "self-hosted", ...catalog, object: "list", data });
    });

    const describe = async (): Promise<ModelServer> => {
      const { server, models: offered, isPractice } = await models.current();
      const { url, key, map, prices } = settings.models;
      return {
        url: url === "practice" ? "" : url,
        has_key: key !== "",
        model: map.default ?? "",
        name: server.name,
        is_practice: isPractice,
        models: offered.map(({ id }) => id),
        prices,
      };
    };
    app.get("/v1/models/server", async (c) => {
      requireHost(db, c.var.account);
      return c.json(await describe());
    });
    app.post("/v1/models/server/test", valid("json", serverChoice), async (c) => {
      requireHost(db, c.var.account);
      return c.json(await tryModelServer(settings, modelKeys, c.req.valid("json")));
    });
    app.put("/v1/models/server", valid("json", serverChoice), async (c) => {
      requireHost(db, c.var.account);
      const choice = c.req.valid("json");
      await storeModelServer(settings, modelKeys, choice);
      models.lookAgain();
      // Left out, the price stays as it is; null is handed on. The model is looked up after
      // `lookAgain`, so the price goes to the one that the new choice leads to.
      if (choice.price !== undefined) {
        const { model } = await models.route("default");
        await storeModelPrice(settings, model, choice.price);
      }
      const now = await describe();
      // Both sides are compared in the form that `addressOf` gives. They differ when the address
      // in use isn't the one just stored.
      if (now.url !== addressOf(choice.url))
        throw failure(409, "The environment variable TARNWICK_MODELS_URL decides about the model server.");
      return c.json(now);
    });
  },
};
