/*
 * Serves cloud runs over HTTP: starting, listing, reading, following, steering, sharing canvases
 * and ending them. A request's input is checked against a schema first, then most handlers look
 * the run up for the asking account, and the work itself is left to the `runs` service. Under
 * `/v1/agent/` a middleware learns what the account may read before any handler runs, and those
 * lookups count on that order.
 */
import { z } from "zod";
import { stillSignedIn, whileSignedIn } from "../accounts/session.ts";
import type { Group } from "../group.ts";
import { failure } from "../shared/errors.ts";
import { eventStreamResponse } from "../shared/eventStream.ts";
import { valid } from "../shared/validation.ts";
import { listCanvases, shareCanvas } from "./canvases.ts";
import { learnReadable } from "./readers.ts";
import {
  findReadableRun,
  isActive,
  listRuns,
  mayReadArtifact,
  requireOwnRun,
  requireRun,
  runMigrations,
  toRecord,
} from "./records.ts";
import { maySteer } from "./steering.ts";

/**
 * Trimming comes before the length check, so surrounding blanks don't count towards the 2000. A
 * value of only blanks passes as an empty string.
 */
const optionalText = z.string().trim().max(2000).nullish();
const launch = z.object({
  prompt: z.string(),
  repo_url: optionalText,
  branch: optionalText,
  environment_id: optionalText,
  model_class: optionalText,
  model_override: optionalText,
  record: z.boolean().default(false),
  subscribe: z.boolean().default(false),
  source: z.string().max(40).default("desktop"),
});
/**
 * Query values arrive as text, so the limit is converted first: "20" becomes 20, while "0", "2.5"
 * and "5001" are refused. Without one it is 50.
 */
const list = z.object({
  scope: z.enum(["mine", "team"]).default("mine"),
  limit: z.coerce.number().int().min(1).max(5000).default(50),
});
const message = z.object({ content: z.string().max(100_000) });

export const cloudRunsGroup: Group = {
  migrations: [runMigrations],
  mount(app, services) {
    const { db, runs, files } = services;
    const sessions = "/v1/agent/sessions";
    files.allowReading("cloud-runs", (account, fileId) => mayReadArtifact(db, account, fileId));

    // It has to be awaited before `next()`, since the handlers look runs up synchronously and
    // can't wait for it themselves. `maySteer` keeps the same order.
    app.use("/v1/agent/*", async (c, next) => {
      await learnReadable(services, c.var.account);
      await next();
    });

    app.post(sessions, valid("json", launch), (c) => {
      const body = c.req.valid("json");
      // `||` instead of `??` turns null and the empty string alike into undefined, so a form field
      // left blank counts as not given.
      const id = runs.launch(c.var.account, {
        prompt: body.prompt,
        repoUrl: body.repo_url || undefined,
        branch: body.branch || undefined,
        environmentId: body.environment_id || undefined,
        modelClass: body.model_class || undefined,
        modelOverride: body.model_override || undefined,
        record: body.record,
        subscribe: body.subscribe,
        source: body.source,
      });
      return c.json({ id });
    });

    app.get(sessions, valid("query", list), (c) => {
      const { scope, limit } = c.req.valid("query");
      const { account } = c.var;
      // Their first step is their title.
      return c.json(listRuns(db, account, scope, limit).map((run) => toRecord(services, run, account.id, 1)));
    });

    app.get(`${sessions}/:id`, (c) => {
      const run = requireRun(db, c.var.account, c.req.param("id"));
      // A run can have reached its final state while work on it still goes on. `ending` is sent
      // only then; otherwise `false` is spread, which adds no field.
      const ending = !isActive(run) && runs.isAtWork(run.id);
      return c.json({ ...toRecord(services, run, c.var.account.id), ...(ending && { ending }) });
    });

    app.get(`${sessions}/:id/events`, (c) => {
      const { account } = c.var;
      const { id } = requireRun(db, account, c.req.param("id"));
      // A function, not an answer worked out once, so that `follow` can ask again while the stream
      // is open: a run may stop being readable after the first check.
      const mayGoOn = () => findReadableRun(db, account, id) !== undefined;
      return eventStreamResponse(runs.follow(id, whileSignedIn(c, services.db), mayGoOn));
    });

    app.get(`${sessions}/:id/changes`, async (c) =>
      c.json(await runs.changes(requireRun(db, c.var.account, c.req.param("id")))),
    );

    app.get(`${sessions}/:id/canvases`, (c) => {
      const { id } = requireRun(db, c.var.account, c.req.param("id"));
      return c.json({ canvases: listCanvases(services, c.var.account, id) });
    });

    app.post("/v1/agent/canvases/:id/share", valid("json", z.object({ shared: z.boolean() })), (c) =>
      c.json(shareCanvas(services, c.var.account, c.req.param("id"), c.req.valid("json").shared)),
    );

    app.post(`${sessions}/:id/messages`, valid("json", message), async (c) => {
      const { account } = c.var;
      const run = requireRun(db, account, c.req.param("id"));
      // Being able to read a run isn't enough to write to it. The run's user passes at once,
      // others only if nothing of its environment is withheld from them. The check comes before
      // `followUp`, so a refused message never reaches the run.
      if (!(await stillSignedIn(c, db, maySteer(services, account, run))))
        throw failure(403, "This run works with credentials that you may not use. Start a run of your own.");
      runs.followUp(account, run.id, c.req.valid("json").content);
      return c.json({});
    });

    app.post(`${sessions}/:id/resume`, (c) => {
      runs.resume(c.var.account, c.req.param("id"));
      return c.json({});
    });

    app.delete(`${sessions}/:id`, async (c) => {
      // Stricter than the `requireRun` of the reading routes: someone who may merely read a run
      // can't delete it.
      const { id } = requireOwnRun(db, c.var.account, c.req.param("id"));
      await runs.remove(c.var.account, id);
      return c.json({});
    });

    // The id is a run's id. The path lies outside `/v1/agent/`, so the middleware above doesn't
    // run for it.
    app.post("/v1/sandboxes/:id/stop", (c) => {
      runs.stop(c.var.account, c.req.param("id"));
      return c.json({});
    });
  },
};
