/*
 * Serves the HTTP API for environments: reading and changing them, their versions, credentials,
 * builds and setup agent. Mounting first defines the background work, then the routes. Reading
 * goes through environmentOf, while most changes go through changeable, which asks for more than
 * being able to see the environment. Saving a credential has a stricter check of its own. Lookups
 * that must be awaited finish before changeWhole is called, because its callback is synchronous.
 */
import { z } from "zod";
import { MACHINE_SIZES } from "../../src/lib/cloudRuns/records.ts";
import { sameValue } from "../../src/lib/sameValue.ts";
import type { Account } from "../accounts/accounts.ts";
import { stillSignedIn } from "../accounts/session.ts";
import type { Group } from "../group.ts";
import { canLimit } from "../sandbox/sandbox.ts";
import { changeWhole } from "../shared/answerOnce.ts";
import { applyChange } from "../shared/joinChanges.ts";
import { valid } from "../shared/validation.ts";
import { readBuildLog, toReply } from "./buildLogs.ts";
import { listBuilds } from "./buildRecords.ts";
import { defineBuilds, keepBuildsFresh, removeBuilds, startBuild } from "./builds.ts";
import {
  addEnvironment,
  archiveEnvironment,
  changeEnvironment,
  environmentMigrations,
  listActivity,
  listEnvironments,
  listEnvironmentVersions,
  requireEnvironment,
  restoreEnvironment,
  rollBack,
} from "./records.ts";
import {
  isSpecOpen,
  keepsEnvironment,
  mayChange,
  refusal,
  requireChangeable,
  requireSeen,
} from "./rights.ts";
import { removeSecret, saveSecret } from "./secrets.ts";
import { defineSetupAgent, readSetup, startSetup } from "./setupAgent.ts";
import { environmentSpec, variableName } from "./spec.ts";
import { findProblems } from "./validation.ts";

const name = z.string().trim().min(1, "Give the environment a name.").max(200, "The name is too long.");
const description = z.string().trim().max(2000, "The description is too long.");
const newEnvironment = z.object({ name, description: description.default(""), spec: environmentSpec });
/**
 * No default for the description here, unlike in newEnvironment: an omitted description must stay
 * undefined, or every change of the name alone would also clear it. A spec that is sent still gets
 * the defaults of its own members, so leaving out setup_commands there means an empty list.
 */
const content = z.object({ name, description, spec: environmentSpec }).partial();
/**
 * What the client had read travels beside what it sends, so that applyChange can tell its edits
 * from members it merely sent back.
 */
const changes = content.extend({
  read: content.optional(),
  note: z.string().trim().max(1000, "The note is too long.").optional(),
  is_default: z.boolean().optional(),
});
const secret = z.object({
  name: variableName,
  value: z.string().min(1, "Give the value.").max(100_000, "The value is too long."),
  build_only: z.boolean().default(false),
});
const newBuild = z.object({ kind: z.enum(["image", "snapshot"]).default("image") });

export const environmentsGroup: Group = {
  migrations: [environmentMigrations],
  mount(app, services) {
    const { db } = services;
    defineBuilds(services);
    keepBuildsFresh(services);
    // Registers the kind of job that the setup-agent route queues later, so it has to run at
    // mounting.
    defineSetupAgent(services);
    const environmentOf = (c: { var: { account: Account }; req: { param(name: "id"): string } }) =>
      requireEnvironment(db, c.var.account, c.req.param("id"));
    const changeable = (c: Parameters<typeof environmentOf>[0]) =>
      requireChangeable(services, c.var.account, c.req.param("id"));

    app.get("/v1/environments", (c) =>
      c.json(
        listEnvironments(db, c.var.account).map((environment) => ({
          ...environment,
          can_change: mayChange(db, c.var.account, environment),
        })),
      ),
    );
    app.post("/v1/environments", valid("json", newEnvironment), async (c) => {
      const fields = c.req.valid("json");
      const isOpen = await stillSignedIn(c, db, isSpecOpen(services, fields.spec));
      return changeWhole(db, () => c.json(addEnvironment(db, c.var.account, { ...fields, isOpen }), 201));
    });
    // Only sizes that are held are offered.
    app.get("/v1/environments/machines", (c) => c.json(canLimit() ? MACHINE_SIZES : []));
    app.patch("/v1/environments/:id", valid("json", changes), async (c) => {
      const { read, note, is_default, ...sent } = c.req.valid("json");
      // Reads the environment afresh and checks the rights again on each call, which is what makes
      // calling it a second time after the lookup worthwhile.
      const join = () => {
        const environment = changeable(c);
        const { id, name, description, spec } = environment;
        const joined = applyChange({ name, description, spec }, { ...sent, read });
        requireSeen(db, c.var.account, environment, sent.spec, joined);
        // The spec is left out unless one was sent. A change of the name alone therefore skips the
        // repository lookup and writes no spec.
        return { id, name: joined.name, description: joined.description, spec: sent.spec && joined.spec };
      };
      // Optimistic retry: join, look up, join again, and write only if both joins agree. If
      // another request changes the description during the lookup, the second join can differ, and
      // the round starts over with the new state. No await stands between the second join and the
      // write, so no other request of this process gets in between.
      for (;;) {
        const { id, ...fields } = join();
        const isOpen = fields.spec && (await stillSignedIn(c, db, isSpecOpen(services, fields.spec)));
        // Somebody else may have saved while the repositories were looked up.
        if (!sameValue(join(), { id, ...fields })) continue;
        return changeWhole(db, () =>
          c.json(changeEnvironment(db, c.var.account, id, { ...fields, isOpen, note, is_default })),
        );
      }
    });
    app.delete("/v1/environments/:id", async (c) => {
      // The id is taken and the rights are checked before anything changes. Archiving precedes the
      // await, so the environment is already archived while its builds are being removed.
      const { id } = changeable(c);
      archiveEnvironment(db, c.var.account, id);
      await removeBuilds(services, id);
      return c.body(null, 204);
    });
    app.post("/v1/environments/:id/restore", (c) =>
      c.json(restoreEnvironment(db, c.var.account, changeable(c).id)),
    );

    app.get("/v1/environments/:id/versions", (c) => c.json(listEnvironmentVersions(db, environmentOf(c).id)));
    app.post("/v1/environments/:id/rollback/:version", (c) =>
      c.json(rollBack(db, c.var.account, changeable(c).id, Number(c.req.param("version")))),
    );

    app.put("/v1/environments/:id/secrets", valid("json", secret), (c) => {
      // environmentOf runs before keepsEnvironment, so an id that the account can't see fails
      // there and not with the refusal.
      const { name, value, build_only: buildOnly } = c.req.valid("json");
      // Whoever may change the environment can have any of its credentials printed.
      if (!keepsEnvironment(db, c.var.account, environmentOf(c).id)) throw refusal();
      saveSecret(services, c.var.account, c.req.param("id"), { name, value, buildOnly });
      // Only the name is sent back; the value doesn't appear in the reply.
      return c.json({ name });
    });
    app.delete("/v1/environments/:id/secrets/:name", (c) => {
      removeSecret(services, c.var.account, changeable(c).id, c.req.param("name"));
      return c.body(null, 204);
    });

    app.get("/v1/environments/:id/audit", (c) => c.json(listActivity(db, environmentOf(c).id)));

    // Each build is turned into a reply for the asking account, so what is shown can depend on who
    // reads it.
    app.get("/v1/environments/:id/builds", (c) =>
      c.json(listBuilds(db, environmentOf(c).id).map((build) => toReply(services, c.var.account, build))),
    );
    app.post("/v1/environments/:id/builds", valid("json", newBuild), (c) =>
      c.json(
        {
          id: startBuild(services, c.var.account, changeable(c), c.req.valid("json").kind, c.var.account),
        },
        201,
      ),
    );
    // No account is handed on here: the secret in the path is all that readBuildLog gets to find
    // the log by.
    app.get("/environment-logs/:secret", (c) => c.text(readBuildLog(services, c.req.param("secret"))));

    app.post("/v1/environments/:id/validate", async (c) =>
      c.json({ findings: await findProblems(services, c.var.account, environmentOf(c)) }),
    );
    app.get("/v1/environments/:id/setup-agent", (c) =>
      c.json(readSetup(services, c.var.account, environmentOf(c).id)),
    );
    app.post("/v1/environments/:id/setup-agent", (c) =>
      c.json(startSetup(services, c.var.account, changeable(c))),
    );
  },
};
