/** Dashboards by mail, each morning or each Monday, with what the reader may see on that day. */
import { formatMetricValue } from "../../../src/lib/format/metric.ts";
import type { Cadence, Dashboard, WidgetData } from "../../../src/lib/manage/dashboards.ts";
import { type Account, findAccount } from "../../accounts/accounts.ts";
import type { Services } from "../../group.ts";
import { RETRY_LETTER } from "../../jobs/jobs.ts";
import { notify } from "../../notifications/notifications.ts";
import type { Database } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { findDashboard, requireDashboard } from "./dashboards.ts";
import { lastDays, readWidget } from "./widgetData.ts";

/**
 * The clock and the job queue both know the report by this one name: the timer of that kind starts
 * a job of that kind.
 */
const REPORT = "dashboard-report";
/**
 * The number of days matches the pause between two mails, so no day is left out or told twice. The
 * weekly mail of Monday 2026-02-02 covers 2026-01-26 to 2026-02-01.
 */
const SCHEDULES = {
  daily: { cron: "0 6 * * *", days: 1 },
  weekly: { cron: "0 6 * * 1", days: 7 },
} as const;
const DAY_MS = 24 * 3600_000;

interface Reader {
  dashboardId: string;
  accountId: string;
}
/**
 * Names the timer of one reader and one dashboard. Setting and cancelling must build the same key,
 * or the old timer would go on.
 */
const keyOf = ({ dashboardId, accountId }: Reader) => `${dashboardId} ${accountId}`;

/**
 * Removes the row and its timer together. Without a row the DELETE changes nothing, so setReport
 * can call this before it knows whether there was a report.
 */
function endReport({ db, clock }: Services, reader: Reader): void {
  const { dashboardId, accountId } = reader;
  db.run("DELETE FROM manage_reports WHERE dashboard_id = ? AND account_id = ?", dashboardId, accountId);
  clock.cancel(REPORT, keyOf(reader));
}

export function setReport(
  services: Services,
  account: Account,
  dashboardId: string,
  cadence: Cadence | null,
): void {
  const { db, clock, mail, address } = services;
  requireDashboard(db, account, dashboardId);
  const reader = { dashboardId, accountId: account.id };
  // Checked for a new cadence but not for null, so a report can still be ended while there is no
  // mail account.
  if (cadence && !mail.ready) {
    throw failure(
      409,
      `Reports need a mail account, and the control plane has none yet. ${address()}/docs/team#mail says how to add one.`,
    );
  }
  // The old report goes first, so that a change from daily to weekly leaves one row and one timer.
  // In one transaction, a failed insert keeps the old row.
  db.transaction(() => {
    endReport(services, reader);
    if (!cadence) return;
    db.run("INSERT INTO manage_reports VALUES (?, ?, ?)", dashboardId, account.id, cadence);
    clock.every(REPORT, keyOf(reader), SCHEDULES[cadence].cron, reader);
  });
}

/** The reader may be gone, and the dashboard deleted or no longer shared. */
function findReport(db: Database, { dashboardId, accountId }: Reader) {
  // The dashboard is looked up with the reader's account as it is now, not as it was when the
  // report was set.
  const account = findAccount(db, accountId);
  const dashboard = account && findDashboard(db, account, dashboardId);
  return account && dashboard?.report ? { account, dashboard, cadence: dashboard.report } : undefined;
}

export function defineReports(services: Services): void {
  const { db, clock, jobs, mail } = services;
  clock.define<Reader>(REPORT, ({ payload }) => {
    const report = findReport(db, payload);
    // A report that has lost its reader or dashboard is cleared away here, the next time its timer
    // fires.
    if (!report) return endReport(services, payload);
    const { id: accountId, tenantId } = report.account;
    jobs.start(REPORT, { accountId, tenantId, input: payload });
  });
  jobs.define<Reader>(
    REPORT,
    async ({ id, input }) => {
      // Looked up once more, because the report may have ended between the start of the job and
      // this attempt, which may be a retry.
      const report = findReport(db, input);
      if (!report) return;
      const { account, dashboard, cadence } = report;
      // The period ends yesterday, the last day that is complete. A daily mail sent on 2026-03-10
      // tells of 2026-03-09.
      const days = lastDays(SCHEDULES[cadence].days, Date.now() - DAY_MS);
      await mail.send({
        id,
        to: account.email,
        subject: `${dashboard.title}: ${cadence === "daily" ? days[0] : `${days[0]} to ${days.at(-1)}`}`,
        text: reportText(db, account, dashboard, days),
      });
    },
    {
      retryAfter: RETRY_LETTER,
      onFailure: ({ dashboardId, accountId }, reason) => {
        // Without a report there is nobody to tell, so a failure after its end stays silent.
        const report = findReport(db, { dashboardId, accountId });
        if (report)
          notify(db, accountId, {
            title: `“${report.dashboard.title}” wasn't mailed`,
            body: reason,
            target: { module: "manage", kind: "dashboard", id: dashboardId },
          });
      },
    },
  );
}

function reportText(db: Database, account: Account, { widgets }: Dashboard, days: string[]): string {
  // A text without a line break follows the title, as in "Open issues: 12"; longer lists begin on
  // a line of their own.
  const parts = widgets.map((widget) => {
    const text = describe(readWidget(db, account, widget, days));
    return `${widget.title}${text.includes("\n") ? "\n" : ": "}${text}`;
  });
  return [
    ...(parts.length > 0 ? parts : ["This dashboard has no widgets yet."]),
    "Days begin at midnight UTC. To end these mails, choose “No email” above the dashboard in Tarnwick.",
  ].join("\n\n");
}

/**
 * Tells the kinds of data apart by the field they carry, with items as the case that remains. An
 * empty breakdown becomes "nothing"; a series lists its days even when they are zero.
 */
function describe(data: WidgetData): string {
  if ("locked" in data) return data.reason;
  if ("error" in data) return data.error;
  if ("value" in data) return formatMetricValue(data.value, data.unit);
  const rows =
    "points" in data
      ? data.points.map(({ date, value }) => ({ label: date, value }))
      : data.items.length > 0
        ? data.items
        : null;
  if (!rows) return "nothing";
  return rows.map(({ label, value }) => `  ${label}: ${formatMetricValue(value, data.unit)}`).join("\n");
}
