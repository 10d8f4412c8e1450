import { z } from "zod";
import type { Group } from "../shared/group.ts";
import { valid } from "../shared/validation.ts";
import {
  addEnvironment,
  archiveEnvironment,
  changeEnvironment,
  environmentMigrations,
  listActivity,
  listEnvironments,
  listEnvironmentVersions,
  requireEnvironment,
  rollBack,
} from "./records.ts";
import { removeSecret, saveSecret } from "./secrets.ts";
import { environmentSpec, variableName } from "./spec.ts";

const name = z.string().trim().min(1, "Give the environment a name.").max(200, "The name is too long.");
const description = z.string().trim().max(2000, "The description is too long.");
const newEnvironment = z.object({ name, description: description.default(""), spec: environmentSpec });
const changes = z.object({
  name: name.optional(),
  description: description.optional(),
  spec: environmentSpec.optional(),
  note: z.string().trim().max(1000, "The note is too long.").optional(),
  is_default: z.boolean().optional(),
});
const secret = z.object({
  name: variableName,
  value: z.string().min(1, "Give the value.").max(100_000, "The value is too long."),
  build_only: z.boolean().default(false),
});

export const environmentsGroup: Group = {
  migrations: [environmentMigrations],
  mount(app, services) {
    const { db } = services;

    app.get("/v1/environments", (c) => c.json(listEnvironments(db, c.var.account)));
    app.post("/v1/environments", valid("json", newEnvironment), (c) =>
      c.json(addEnvironment(db, c.var.account, c.req.valid("json")), 201),
    );
    app.patch("/v1/environments/:id", valid("json", changes), (c) =>
      c.json(changeEnvironment(db, c.var.account, c.req.param("id"), c.req.valid("json"))),
    );
    app.delete("/v1/environments/:id", (c) => {
      archiveEnvironment(db, c.var.account, c.req.param("id"));
      return c.body(null, 204);
    });

    app.get("/v1/environments/:id/versions", (c) =>
      c.json(listEnvironmentVersions(db, requireEnvironment(db, c.var.account, c.req.param("id")).id)),
    );
    app.post("/v1/environments/:id/rollback/:version", (c) =>
      c.json(rollBack(db, c.var.account, c.req.param("id"), Number(c.req.param("version")))),
    );

    app.put("/v1/environments/:id/secrets", valid("json", secret), (c) => {
      const { name, value, build_only: buildOnly } = c.req.valid("json");
      saveSecret(services, c.var.account, c.req.param("id"), { name, value, buildOnly });
      return c.json({ name });
    });
    app.delete("/v1/environments/:id/secrets/:name", (c) => {
      removeSecret(services, c.var.account, c.req.param("id"), c.req.param("name"));
      return c.body(null, 204);
    });

    app.get("/v1/environments/:id/audit", (c) =>
      c.json(listActivity(db, requireEnvironment(db, c.var.account, c.req.param("id")).id)),
    );
  },
};
