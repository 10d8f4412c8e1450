/*
 * Checks and answers the requests about dashboards, and has the mailed reports defined when the
 * group is mounted. A request passes its schema first, then goes with the caller's account to the
 * functions that read or change dashboards, which throw a failure when something isn't there or
 * isn't allowed. Numbers are read for whoever asks, so two people can get different data from one
 * shared dashboard. Sharing, its end and deletion are also written to the audit log, after the
 * change itself has succeeded.
 */
import { z } from "zod";
import { CADENCES, WIDGET_KINDS } from "../../../src/lib/manage/dashboards.ts";
import { whileSignedIn } from "../../accounts/session.ts";
import type { Group } from "../../group.ts";
import { audit, nameInLog } from "../../shared/audit.ts";
import { failure } from "../../shared/errors.ts";
import { withRead } from "../../shared/joinChanges.ts";
import { valid } from "../../shared/validation.ts";
import {
  changeDashboard,
  createDashboard,
  dashboardMigrations,
  deleteDashboard,
  listDashboards,
  listDashboardVersions,
  overviewWidgets,
  requireDashboard,
  restoreDashboard,
  takeBackDashboard,
} from "./dashboards.ts";
import { designDashboard } from "./designer.ts";
import { listCatalog, METRICS } from "./metrics.ts";
import { defineReports, setReport } from "./reports.ts";
import { lastDays, readWidget } from "./widgetData.ts";

const title = z.string().trim().min(1, "Give the dashboard a title.").max(120, "The title is too long.");
/**
 * Object.hasOwn keeps out names that every object inherits, such as "constructor", which a plain
 * lookup would find.
 */
const metric = z.string().refine((id) => Object.hasOwn(METRICS, id), "There is no such metric.");
/**
 * No dimension passes. For an unknown metric the empty object makes the check fail instead of
 * throwing.
 */
const hasDimension = ({ metric, dimension }: { metric: string; dimension?: string | undefined }) =>
  dimension === undefined || Object.hasOwn(METRICS[metric]?.dimensions ?? {}, dimension);
const NO_DIMENSION = "The metric can't be broken down like this.";
/**
 * The last check ties kind and dimension together both ways: a breakdown without a dimension is
 * refused, and so is a number or series with one.
 */
const widget = z
  .object({
    title: z.string().trim().min(1, "Give the widget a title.").max(200, "The title is too long."),
    metric,
    kind: z.enum(WIDGET_KINDS),
    dimension: z.string().optional(),
  })
  .refine(hasDimension, NO_DIMENSION)
  .refine(
    ({ kind, dimension }) => (kind === "breakdown") === (dimension !== undefined),
    "Only a breakdown has a dimension, and needs one.",
  );
const widgets = z.array(widget).max(60, "A dashboard holds at most 60 widgets.");
/**
 * The template is tried first, so a body with both template and widgets becomes the overview.
 */
const newDashboard = z.union([
  z.object({ title, template: z.literal("overview") }),
  z.object({ title, widgets }),
]);
const change = withRead(z.object({ title, widgets, shared: z.boolean() }).partial());
/**
 * Coerced because a query string brings "7" as text; the body of a question passes through the
 * same rule.
 */
const days = z.coerce.number().int().min(1).max(366);
/**
 * The cadence must be sent even to end a report, since null is a value and a missing field is
 * refused.
 */
const report = z.object({ cadence: z.enum(CADENCES).nullable() });
/**
 * Asks for the course of one key within a dimension. A stored widget can't do this, as it may have
 * a dimension only as a breakdown.
 */
const question = z
  .object({ metric, kind: z.literal("series"), dimension: z.string(), key: z.string(), days })
  .refine(hasDimension, NO_DIMENSION);
const wish = z.object({
  request: z.string().trim().min(3, "Say in a few words what you want to see.").max(1000),
});

export const dashboardsGroup: Group = {
  migrations: [dashboardMigrations],
  mount(app, services) {
    const { db } = services;
    defineReports(services);

    app.get("/v1/manage/catalog", (c) => c.json({ metrics: listCatalog(db, c.var.account) }));
    app.post("/v1/manage/query", valid("json", question), (c) => {
      // The days become a list of dates; what remains has the shape that readWidget takes.
      const { days, ...asked } = c.req.valid("json");
      return c.json(readWidget(db, c.var.account, asked, lastDays(days)));
    });
    app.post("/v1/manage/design", valid("json", wish), async (c) =>
      c.json(
        await designDashboard(
          services,
          c.var.account,
          c.req.valid("json").request,
          whileSignedIn(c, services.db),
        ),
      ),
    );

    app.get("/v1/manage/dashboards", (c) => c.json({ dashboards: listDashboards(db, c.var.account) }));
    app.post("/v1/manage/dashboards", valid("json", newDashboard), (c) => {
      const { account } = c.var;
      const wanted = c.req.valid("json");
      // The template is turned into widgets here, so createDashboard gets the same shape either
      // way.
      const widgets = "template" in wanted ? overviewWidgets(db, account) : wanted.widgets;
      return c.json(createDashboard(db, account, { title: wanted.title, widgets }), 201);
    });
    app.patch("/v1/manage/dashboards/:id", valid("json", change), (c) => {
      const wanted = c.req.valid("json");
      const dashboard = changeDashboard(db, c.var.account, c.req.param("id"), wanted);
      // A patch without shared compares undefined with the dashboard's flag, so a new title or
      // other widgets leave no entry.
      if (wanted.shared === dashboard.shared) {
        audit(db, c.var.account, wanted.shared ? "shared" : "stopped sharing", `“${dashboard.title}”`);
      }
      return c.json(dashboard);
    });
    app.delete("/v1/manage/dashboards/:id", (c) => {
      // The deletion hands back title and flag, which the log entry needs once the dashboard is
      // gone.
      const { title, shared } = deleteDashboard(db, c.var.account, c.req.param("id"));
      audit(db, c.var.account, "deleted", nameInLog("dashboard", title, shared));
      return c.body(null, 204);
    });
    app.post("/v1/manage/dashboards/:id/restore", (c) =>
      c.json(takeBackDashboard(db, c.var.account, c.req.param("id"))),
    );
    app.get("/v1/manage/dashboards/:id/data", valid("query", z.object({ days })), (c) => {
      const { widgets } = requireDashboard(db, c.var.account, c.req.param("id"));
      const period = lastDays(c.req.valid("query").days);
      // A widget that is locked or can't be counted brings its own reason under its id, and the
      // others still show their numbers.
      const data = widgets.map((widget) => [widget.id, readWidget(db, c.var.account, widget, period)]);
      return c.json({ widgets: Object.fromEntries(data) });
    });
    app.put("/v1/manage/dashboards/:id/report", valid("json", report), (c) => {
      setReport(services, c.var.account, c.req.param("id"), c.req.valid("json").cadence);
      return c.json({});
    });
    app.get("/v1/manage/dashboards/:id/history", (c) => {
      // This check must come first: the list of versions is asked for by id alone, without an
      // account.
      const { id } = requireDashboard(db, c.var.account, c.req.param("id"));
      return c.json({ versions: listDashboardVersions(db, id) });
    });
    app.post("/v1/manage/dashboards/:id/history/:version/restore", (c) => {
      const { id, version } = c.req.param();
      // Number would also take other spellings, such as "1e1" for 10, so nothing but digits gets
      // that far.
      if (!/^\d+$/.test(version)) throw failure(422, "There is no such version.");
      return c.json(restoreDashboard(db, c.var.account, id, Number(version)));
    });
  },
};
