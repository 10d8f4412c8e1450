/*
 * Serves the signed-in side of observability over HTTP: signals, incidents, alert rules, on-call
 * schedules, settings and ingest keys. The zod schemas at the top check and normalise input, so
 * handlers work on trimmed, defaulted values and leave storage work to the imported modules.
 * Incidents, rules, schedules, settings and keys go through db, while logs, metrics and traces are
 * asked of telemetry. Handlers take the tenant from c.var.account, which has to be set earlier in
 * the request. Changes to rules, schedules, settings and keys ask for the manager role before
 * anything is written.
 */
import { z } from "zod";
import { COMPARATORS, SERVICE_MEASURES } from "../../../src/lib/manage/alerts.ts";
import {
  AGGREGATIONS,
  INCIDENT_FILTERS,
  LOG_LEVELS,
  type ObsOverview,
  SEVERITIES,
} from "../../../src/lib/manage/observability.ts";
import { listMembers } from "../../accounts/accounts.ts";
import { whileSignedIn } from "../../accounts/session.ts";
import type { App, Group, Services } from "../../group.ts";
import { requireRole } from "../../rights/roles.ts";
import { failure } from "../../shared/errors.ts";
import { withRead } from "../../shared/joinChanges.ts";
import { takeBack } from "../../shared/takeBack.ts";
import { timeZone } from "../../shared/timeZones.ts";
import { valid } from "../../shared/validation.ts";
import {
  alertMigrations,
  changeRule,
  createRule,
  defineAlerts,
  deleteRule,
  listRules,
  type NewRule,
  requireRule,
  testRule,
} from "./alerts.ts";
import {
  acknowledge,
  addEntry,
  countOpen,
  fileIssue,
  incidentMigrations,
  listIncidents,
  openIncident,
  requireIncident,
  resolve,
} from "./incidents.ts";
import { mountIngest } from "./ingest.ts";
import { createKey, keyMigrations, listKeys, restoreKey, revokeKey } from "./keys.ts";
import {
  createRotation,
  deleteRotation,
  listRotations,
  listShifts,
  requireRotation,
  scheduleMigrations,
} from "./schedules.ts";
import { defineRetention, describeSettings, saveSettings, settingsMigrations } from "./settings.ts";
import { triage } from "./triage.ts";
import { watchMigrations } from "./watched.ts";

const BASE = "/v1/manage/observability";
/**
 * Counted in minutes, 31 × 24 × 60 = 44,640, because it caps the minutes field below.
 */
const MONTH = 31 * 24 * 60;

const name = z.string().trim().min(1, "Enter a name.").max(200, "The name is too long.");
/**
 * Query values arrive as text, hence the coercion: "90" becomes 90. A missing value gives 60, but
 * an empty one coerces to 0 and is refused by the minimum.
 */
const minutes = z.coerce.number().int().min(1).max(MONTH).default(60);
const service = z.string().trim().max(200).optional();
/**
 * Has no minimum, so an incident can be resolved without a note. The notes route adds its own
 * min(1), which runs after the trim and so refuses text made of spaces.
 */
const text = z.string().trim().max(20_000, "The text is too long.");
/**
 * Accepts Z or an explicit offset such as +02:00. A time with neither is refused, since it
 * wouldn't name one instant.
 */
const moment = z.iso.datetime({ offset: true, error: "This isn't a time." });

const logQuery = z.object({
  minutes,
  service,
  level: z.enum(LOG_LEVELS).optional(),
  q: z.string().trim().max(1000).optional(),
});
/**
 * errors_only stays an enum of two strings because coercing to a boolean would turn the text
 * "false" into true. The traces route makes the boolean itself.
 */
const traceQuery = z.object({
  minutes,
  service: service.default(""),
  errors_only: z.enum(["true", "false"]).default("false"),
});
const metricQuery = z.object({
  name: z.string(),
  agg: z.enum(AGGREGATIONS).default("avg"),
  minutes,
  service,
  step_s: z.coerce.number().int().min(60).default(60),
});
/**
 * One request changes one setting. The union takes the first shape that fits and drops the other
 * keys, so a body with both a valid retention_days and an it_project_id yields only
 * retention_days. Unlinking the project has its own flag, which becomes it_project_id: null, as
 * the plain it_project_id shape accepts only strings.
 */
const settings = z.union([
  z.object({
    retention_days: z.literal([1, 3, 7, 14, 30], "Telemetry is kept for 1, 3, 7, 14 or 30 days."),
  }),
  z.object({ it_project_id: z.string() }),
  z.object({ clear_it_project: z.literal(true) }).transform(() => ({ it_project_id: null })),
]);
const newIncident = z.object({ title: name, severity: z.enum(SEVERITIES) });

/**
 * Spread into each variant of the rule schema, so a field added here applies to all three sources.
 * schedule_id may be null but can't be left out.
 */
const ruleFields = {
  name,
  comparator: z.enum(COMPARATORS),
  threshold: z.number("Enter a number as the threshold."),
  window_minutes: z
    .number()
    .int()
    .min(1, "The window is at least a minute.")
    .max(1440, "The window is at most a day."),
  severity: z.enum(SEVERITIES),
  schedule_id: z.string().nullable(),
  notify_user_ids: z.array(z.string()).max(100),
  enabled: z.boolean(),
};
/**
 * The source picks which query shape applies, then the transform moves it inside query: source
 * "apm" with query {} becomes query { source: "apm", measure: "error_rate" }. The query is spread
 * after source, which is harmless only while the query schemas drop unknown keys and define no
 * source of their own. The cast means the compiler won't catch every mismatch with NewRule, so
 * keep the two in step by hand.
 */
const rule = z
  .discriminatedUnion("source", [
    z.object({
      ...ruleFields,
      source: z.literal("log"),
      query: z.object({
        level: z.enum(LOG_LEVELS).optional(),
        contains: z.string().trim().max(1000).optional(),
        service,
      }),
    }),
    z.object({
      ...ruleFields,
      source: z.literal("metric"),
      query: z.object({
        name: z.string("Enter the name of a metric.").trim().min(1, "Enter the name of a metric."),
        agg: z.enum(AGGREGATIONS).default("avg"),
        service,
      }),
    }),
    z.object({
      ...ruleFields,
      source: z.literal("apm"),
      query: z.object({ measure: z.enum(SERVICE_MEASURES).default("error_rate"), service }),
    }),
  ])
  .transform(({ source, query, ...rest }) => ({ ...rest, query: { source, ...query } }) as NewRule);

/**
 * The upper limits are 8,784 hours, which is 366 days, and 10,080 minutes, which is 7 days. An
 * omitted time_zone is passed on as null.
 */
const rotation = z.object({
  name,
  member_ids: z.array(z.string()).min(1, "Choose at least one person.").max(100),
  rotation_hours: z.number().int().min(1, "A shift lasts at least an hour.").max(8784),
  escalate_after_minutes: z
    .number()
    .int()
    .min(1, "Escalate after at least a minute.")
    .max(10_080, "Escalate within a week."),
  handoff_at: moment,
  time_zone: timeZone.nullable().default(null),
  overrides: z.array(z.object({ user_id: z.string(), starts_at: moment, ends_at: moment })).max(100),
});

export const observabilityGroup: Group = {
  migrations: [
    settingsMigrations,
    keyMigrations,
    scheduleMigrations,
    alertMigrations,
    incidentMigrations,
    watchMigrations,
  ],
  mount(app, services) {
    defineRetention(services);
    defineAlerts(services);
    mountIngest(app, services);
    mountSignals(app, services);
    mountIncidents(app, services);
    mountAlerts(app, services);
    mountSetup(app, services);
  },
};

/**
 * Each telemetry question carries account.tenantId as its own argument, taken from the account and
 * not from the query, so a caller can't choose another tenant's data.
 */
function mountSignals(app: App, { db, telemetry }: Services): void {
  app.get(`${BASE}/overview`, async (c) => {
    const { account } = c.var;
    // A disabled rule isn't counted as firing even if its stored state still says so, and has_keys
    // is false once all keys are revoked. An on_call id without an entry in names gives person
    // null, so the rotation is still listed.
    return c.json({
      open_incidents: countOpen(db, account),
      alerts_firing: listRules(db, account).filter(({ enabled, state }) => enabled && state === "firing")
        .length,
      last_hour: await telemetry.ask("countLastHour", account.tenantId),
      on_call: listRotations(db, account.tenantId).map(({ name, on_call, names }) => ({
        name,
        person: names[on_call ?? ""] ?? null,
      })),
      has_keys: listKeys(db, account).some(({ revoked }) => !revoked),
    } satisfies ObsOverview);
  });
  app.get(`${BASE}/metrics`, async (c) =>
    c.json({ metrics: await telemetry.ask("listMetrics", c.var.account.tenantId) }),
  );
  app.get(`${BASE}/metrics/query`, valid("query", metricQuery), async (c) =>
    c.json({ points: await telemetry.ask("queryMetric", c.var.account.tenantId, c.req.valid("query")) }),
  );
  app.get(`${BASE}/logs`, valid("query", logQuery), async (c) =>
    c.json({ logs: await telemetry.ask("searchLogs", c.var.account.tenantId, c.req.valid("query")) }),
  );
  app.get(`${BASE}/traces`, valid("query", traceQuery), async (c) => {
    // Swaps the text flag for a boolean under another name: { minutes: 60, errors_only: "true" }
    // is passed on with minutes 60 and onlyErrors true, without errors_only.
    const { errors_only, ...filter } = c.req.valid("query");
    const onlyErrors = errors_only === "true";
    return c.json({
      traces: await telemetry.ask("listTraces", c.var.account.tenantId, { ...filter, onlyErrors }),
    });
  });
  app.get(`${BASE}/traces/:id`, async (c) => {
    const trace = await telemetry.ask("readTrace", c.var.account.tenantId, c.req.param("id"));
    // Spans and logs are added up so that a trace with 0 spans and 2 logs is still shown. Only
    // when both are empty is the answer a 404.
    if (trace.spans.length + trace.logs.length === 0) throw failure(404, "This trace isn't stored any more.");
    return c.json(trace);
  });
  app.get(`${BASE}/apm`, valid("query", z.object({ minutes })), async (c) =>
    c.json({
      services: await telemetry.ask("measureServices", c.var.account.tenantId, c.req.valid("query").minutes),
    }),
  );
}

/**
 * Routes that change an incident read it again afterwards with requireIncident, so the client gets
 * the stored state after the change and not an echo of what it sent.
 */
function mountIncidents(app: App, services: Services): void {
  const { db } = services;
  const filter = z.object({ status: z.enum(INCIDENT_FILTERS).default("open") });
  app.get(`${BASE}/incidents`, valid("query", filter), (c) =>
    c.json({ incidents: listIncidents(db, c.var.account, c.req.valid("query").status) }),
  );
  app.post(`${BASE}/incidents`, valid("json", newIncident), (c) => {
    const { account } = c.var;
    // The tenant and author come from the account and stand after the spread, so nothing in the
    // body can replace them.
    const id = openIncident(db, {
      ...c.req.valid("json"),
      tenantId: account.tenantId,
      by: account.id,
      text: `Declared by ${account.name}`,
    });
    return c.json(requireIncident(db, account, id), 201);
  });
  app.get(`${BASE}/incidents/:id`, (c) => c.json(requireIncident(db, c.var.account, c.req.param("id"))));
  app.post(`${BASE}/incidents/:id/ack`, (c) => {
    acknowledge(db, c.var.account, c.req.param("id"));
    return c.json(requireIncident(db, c.var.account, c.req.param("id")));
  });
  app.post(`${BASE}/incidents/:id/resolve`, valid("json", z.object({ note: text.default("") })), (c) => {
    resolve(db, c.var.account, c.req.param("id"), c.req.valid("json").note);
    return c.json(requireIncident(db, c.var.account, c.req.param("id")));
  });
  app.post(
    `${BASE}/incidents/:id/notes`,
    valid("json", z.object({ text: text.min(1, "Write a note.") })),
    (c) => {
      // addEntry is given no account, so the incident has to be looked up for this account first.
      // The note is then written under the id of the record found.
      const { id } = requireIncident(db, c.var.account, c.req.param("id"));
      addEntry(db, id, { kind: "note", by: c.var.account.id, text: c.req.valid("json").text });
      return c.json(requireIncident(db, c.var.account, id));
    },
  );
  app.post(`${BASE}/incidents/:id/triage`, async (c) => {
    // Must be awaited before the incident is read again, or the response could miss what triage
    // changed.
    await triage(services, c.var.account, c.req.param("id"), whileSignedIn(c, services.db));
    return c.json(requireIncident(db, c.var.account, c.req.param("id")));
  });
  app.post(`${BASE}/incidents/:id/issue`, (c) => {
    fileIssue(db, c.var.account, c.req.param("id"));
    return c.json(requireIncident(db, c.var.account, c.req.param("id")));
  });
}

/**
 * Reading rules and schedules asks for no role here, while creating, changing, deleting and
 * restoring them asks for manager before the write.
 */
function mountAlerts(app: App, services: Services): void {
  const { db } = services;
  app.get(`${BASE}/alerts`, (c) => c.json({ alerts: listRules(db, c.var.account) }));
  app.post(`${BASE}/alerts`, valid("json", rule), (c) => {
    requireRole(db, c.var.account, "manager");
    createRule(db, c.var.account, c.req.valid("json"));
    return c.json({}, 201);
  });
  app.put(`${BASE}/alerts/:id`, valid("json", withRead(rule)), (c) => {
    requireRole(db, c.var.account, "manager");
    // Takes read out of the body so that sent holds just the rule, and changeRule receives the two
    // separately.
    const { read, ...sent } = c.req.valid("json");
    changeRule(db, c.var.account, c.req.param("id"), sent, read);
    return c.json({});
  });
  app.delete(`${BASE}/alerts/:id`, (c) => {
    requireRole(db, c.var.account, "manager");
    deleteRule(db, c.var.account, c.req.param("id"));
    return c.json({});
  });
  app.post(`${BASE}/alerts/:id/restore`, (c) => {
    requireRole(db, c.var.account, "manager");
    // takeBack is shared between kinds of record, so the table name tells it which one to restore.
    // Schedules below use the same helper with their own table.
    takeBack(db, "obs_alerts", c.var.account, c.req.param("id"));
    return c.json({});
  });
  app.post(`${BASE}/alerts/:id/test`, async (c) =>
    c.json(await testRule(services, requireRule(db, c.var.account, c.req.param("id")))),
  );

  app.get(`${BASE}/schedules`, (c) => c.json({ schedules: listRotations(db, c.var.account.tenantId) }));
  app.post(`${BASE}/schedules`, valid("json", rotation), (c) => {
    requireRole(db, c.var.account, "manager");
    createRotation(db, c.var.account, c.req.valid("json"));
    return c.json({}, 201);
  });
  app.delete(`${BASE}/schedules/:id`, (c) => {
    requireRole(db, c.var.account, "manager");
    deleteRotation(db, c.var.account, c.req.param("id"));
    return c.json({});
  });
  app.post(`${BASE}/schedules/:id/restore`, (c) => {
    requireRole(db, c.var.account, "manager");
    takeBack(db, "obs_schedules", c.var.account, c.req.param("id"));
    return c.json({});
  });
  const range = z.object({ days: z.coerce.number().int().min(1).max(90).default(14) });
  app.get(`${BASE}/schedules/:id/shifts`, valid("query", range), (c) => {
    const found = requireRotation(db, c.var.account, c.req.param("id"));
    // The current time is passed in as milliseconds, along with a length of 1 to 90 days, 14 if
    // none is given.
    return c.json({ shifts: listShifts(found, Date.now(), c.req.valid("query").days) });
  });
}

function mountSetup(app: App, services: Services): void {
  const { db } = services;
  // Copies only id and name, so other member fields don't reach the client. Keep it that way when
  // listMembers gains fields.
  app.get(`${BASE}/members`, (c) =>
    c.json({ members: listMembers(db, c.var.account.tenantId).map(({ id, name }) => ({ id, name })) }),
  );
  app.get(`${BASE}/settings`, (c) => c.json(describeSettings(services, c.var.account)));
  app.put(`${BASE}/settings`, valid("json", settings), (c) => {
    requireRole(db, c.var.account, "manager");
    saveSettings(db, c.var.account, c.req.valid("json"));
    // Answers with the full description read after saving, since the body held just one setting.
    return c.json(describeSettings(services, c.var.account));
  });
  // Unlike the lists of rules and schedules, even reading the keys needs the manager role.
  app.get(`${BASE}/keys`, (c) => {
    requireRole(db, c.var.account, "manager");
    return c.json({ keys: listKeys(db, c.var.account) });
  });
  app.post(`${BASE}/keys`, valid("json", z.object({ name })), (c) => {
    requireRole(db, c.var.account, "manager");
    return c.json({ key: createKey(db, c.var.account, c.req.valid("json").name) }, 201);
  });
  app.delete(`${BASE}/keys/:id`, (c) => {
    requireRole(db, c.var.account, "manager");
    revokeKey(db, c.var.account, c.req.param("id"));
    return c.json({});
  });
  // Undoes a revocation through restoreKey, not through takeBack as rules and schedules do.
  app.post(`${BASE}/keys/:id/restore`, (c) => {
    requireRole(db, c.var.account, "manager");
    restoreKey(db, c.var.account, c.req.param("id"));
    return c.json({});
  });
}
