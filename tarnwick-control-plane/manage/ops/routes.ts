/*
 * Puts processes and their runs on the HTTP interface. Bodies and queries are checked by the
 * schemas first, then the handlers pass the caller's account on to the functions that limit
 * everything to its tenant. Mounting also tells the clock how to begin scheduled runs.
 */
import { z } from "zod";
import { RUN_STATUSES, SCHEDULES } from "../../../src/lib/manage/ops.ts";
import type { Group } from "../../group.ts";
import { valid } from "../../shared/validation.ts";
import {
  createProcess,
  defineScheduledRuns,
  listProcesses,
  processMigrations,
  requireProcess,
  stopRepeating,
} from "./processes.ts";
import {
  cancelRun,
  listRuns,
  requireRun,
  runMigrations,
  startRun,
  summarizeRuns,
  toggleStep,
} from "./runs.ts";

/**
 * Trimmed before the length is checked, so a name of blanks alone is refused.
 */
const step = z.string().trim().min(1, "A step needs a name.").max(500, "A step's name is too long.");
/**
 * `sla_hours` may be null for no limit but can't be left out. Fractions are fine: 0.5 is half an
 * hour.
 */
const newProcess = z.object({
  name: z.string().trim().min(1, "Give the process a name.").max(200, "The name is too long."),
  steps: z.array(step).min(1, "A process needs at least one step.").max(200, "These are too many steps."),
  sla_hours: z
    .number()
    .positive("The hours must be more than 0.")
    .max(10_000, "These are too many hours.")
    .nullable(),
  schedule: z.enum(SCHEDULES),
});
/**
 * An empty title is allowed: startRun then makes one from the process name and the date.
 */
const newRun = z.object({ title: z.string().trim().max(200, "The title is too long.").default("") });
/**
 * Reads the text "false" as false, where a plain conversion to boolean would make it true. Left
 * out, it stays undefined, which means flip.
 */
const ticked = z.object({ done: z.stringbool().optional() });
const filter = z.object({ status: z.enum(RUN_STATUSES).default("open"), mine: z.string().optional() });

export const opsGroup: Group = {
  migrations: [processMigrations, runMigrations],
  mount(app, services) {
    const { db } = services;
    defineScheduledRuns(services);

    app.get("/v1/manage/ops/overview", (c) => c.json(summarizeRuns(db, c.var.account)));
    app.get("/v1/manage/ops/processes", (c) => c.json({ processes: listProcesses(db, c.var.account) }));
    app.post("/v1/manage/ops/processes", valid("json", newProcess), (c) =>
      c.json(createProcess(services, c.var.account, c.req.valid("json")), 201),
    );
    app.post("/v1/manage/ops/processes/:id/stop", (c) =>
      c.json(stopRepeating(services, c.var.account, c.req.param("id"))),
    );
    app.post("/v1/manage/ops/processes/:id/runs", valid("json", newRun), (c) => {
      const { account } = c.var;
      // startRun checks no account and takes the tenant from the process, so this lookup is what
      // keeps other tenants' processes out.
      const process = requireProcess(db, account, c.req.param("id"));
      const id = startRun(db, process, account.id, c.req.valid("json").title);
      return c.json(requireRun(db, account, id), 201);
    });

    app.get("/v1/manage/ops/runs", valid("query", filter), (c) => {
      const { status, mine } = c.req.valid("query");
      // Only the exact text "true" narrows the list to the caller's runs; other values are
      // accepted and list the whole team's.
      return c.json({ runs: listRuns(db, c.var.account, status, mine === "true") });
    });
    app.get("/v1/manage/ops/runs/:id", (c) => c.json(requireRun(db, c.var.account, c.req.param("id"))));
    app.post("/v1/manage/ops/runs/:id/steps/:step/toggle", valid("query", ticked), (c) => {
      const { id, step } = c.req.param();
      return c.json(toggleStep(db, c.var.account, id, step, c.req.valid("query").done));
    });
    app.post("/v1/manage/ops/runs/:id/cancel", (c) => {
      cancelRun(db, c.var.account, c.req.param("id"));
      return c.json({});
    });
  },
};
