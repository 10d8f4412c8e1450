/** Grids of widgets. Who made one changes it; shared ones can be looked at by everybody in the workspace. */
import type { Cadence, Dashboard, DashboardWidget, NewWidget } from "../../../src/lib/manage/dashboards.ts";
import type { Account } from "../../accounts/accounts.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";
import { applyChange, mayOpenRecord } from "../../shared/joinChanges.ts";
import { deleteForNow, takeBack } from "../../shared/takeBack.ts";
import { listVersions, readVersion, removeVersions, saveVersion } from "../../shared/versions.ts";
import { METRICS, mayRead } from "./metrics.ts";
import type { WidgetQuestion } from "./widgetData.ts";

/**
 * The widgets of a dashboard are one JSON text, so each change writes the whole list. The primary
 * key of `manage_reports` allows one report for each person and dashboard, and the row goes when
 * either of them is deleted from its table.
 */
export const dashboardMigrations: Migrations = {
  group: "manage-dashboards",
  steps: [
    `CREATE TABLE manage_dashboards (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       title TEXT NOT NULL,
       -- JSON
       widgets TEXT NOT NULL,
       shared INTEGER NOT NULL DEFAULT 0,
       created_at TEXT NOT NULL
     );
     CREATE INDEX manage_dashboards_by_tenant ON manage_dashboards (tenant_id);
     CREATE TABLE manage_reports (
       dashboard_id TEXT NOT NULL REFERENCES manage_dashboards (id) ON DELETE CASCADE,
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       cadence TEXT NOT NULL,
       PRIMARY KEY (dashboard_id, account_id)
     );`,
    "ALTER TABLE manage_dashboards ADD COLUMN deleted_at INTEGER;",
  ],
};

/** What has versions. */
export interface DashboardContent {
  /**
   * Sharing is no part of the content, so restoring a version leaves it as it is.
   */
  title: string;
  /**
   * Kept without ids; `withIds` finds these again by comparing with the widgets that are there.
   */
  widgets: NewWidget[];
}

/**
 * A row as SQLite returns it: flags are 0 or 1 and `widgets` is still JSON text.
 */
interface Row {
  id: string;
  title: string;
  widgets: string;
  shared: number;
  isOwn: number;
  /**
   * The cadence of the asking person's own report, or null without one. Reports of others don't
   * show.
   */
  report: Cadence | null;
}

/**
 * ?1 is the workspace and ?2 the person asking. Callers append to the text, either an order or a
 * further AND, so it has to end inside the WHERE clause, with its OR in brackets. The join can't
 * double a dashboard, because a person has at most one report on it.
 */
const VISIBLE = `SELECT d.id, d.title, d.widgets, d.shared, d.account_id = ?2 AS isOwn, r.cadence AS report
  FROM manage_dashboards d LEFT JOIN manage_reports r ON r.dashboard_id = d.id AND r.account_id = ?2
  WHERE d.deleted_at IS NULL AND d.tenant_id = ?1 AND (d.account_id = ?2 OR d.shared = 1)`;

const toDashboard = ({ isOwn, shared, widgets, ...row }: Row): Dashboard => ({
  ...row,
  widgets: JSON.parse(widgets),
  shared: shared === 1,
  can_edit: isOwn === 1,
  can_share: isOwn === 1,
});

/**
 * Dashboards created in the same millisecond are ordered by rowid, so the list doesn't jump
 * between calls.
 */
export const listDashboards = (db: Database, { tenantId, id }: Account): Dashboard[] =>
  db.all<Row>(`${VISIBLE} ORDER BY d.created_at, d.rowid`, tenantId, id).map(toDashboard);

export function findDashboard(db: Database, account: Account, id: string): Dashboard | undefined {
  const row = db.get<Row>(`${VISIBLE} AND d.id = ?3`, account.tenantId, account.id, id);
  return row && toDashboard(row);
}

/**
 * A dashboard that is missing, deleted, unshared or in another workspace gives the same 404, so
 * the answer doesn't tell which it is.
 */
export function requireDashboard(db: Database, account: Account, id: string): Dashboard {
  const dashboard = findDashboard(db, account, id);
  if (!dashboard) throw failure(404, "That dashboard isn't available to you.");
  return dashboard;
}

/**
 * The 403 is reached only for a shared dashboard of somebody else, which the person can see
 * anyway.
 */
function requireOwnDashboard(db: Database, account: Account, id: string): Dashboard {
  const dashboard = requireDashboard(db, account, id);
  if (!dashboard.can_edit) throw failure(403, "Only the person who made this dashboard can change it.");
  return dashboard;
}

const VERSIONS = "dashboard";

export const createDashboard = (db: Database, account: Account, content: DashboardContent): Dashboard =>
  db.transaction(() => {
    const id = newId("dash");
    db.run(
      `INSERT INTO manage_dashboards (id, tenant_id, account_id, title, widgets, created_at)
       VALUES (?, ?, ?, ?, ?, ?)`,
      id,
      account.tenantId,
      account.id,
      content.title,
      JSON.stringify(withIds(content.widgets, [])),
      new Date().toISOString(),
    );
    // The first version is saved with the creation, so the state before the first change can be
    // restored too.
    saveVersion(db, { kind: VERSIONS, itemId: id, accountId: account.id, data: content });
    return requireDashboard(db, account, id);
  });

type Fields = { [Key in keyof DashboardContent]?: DashboardContent[Key] | undefined } & {
  shared?: boolean | undefined;
};
export interface DashboardChange extends Fields {
  /** The changed fields as they were before. */
  read?: Fields | undefined;
}

export const changeDashboard = (
  db: Database,
  account: Account,
  id: string,
  change: DashboardChange,
  note = "",
): Dashboard =>
  db.transaction(() => {
    const former = requireOwnDashboard(db, account, id);
    // Ids are taken off because the `read` and the new widgets of a change have none; with them,
    // no widget would equal its counterpart in the join.
    const now = { title: former.title, widgets: former.widgets.map(withoutId), shared: former.shared };
    const { title, ...joined } = applyChange(now, change);
    // A dashboard that is shared stays so unless the change closes it. A closed one opens only if
    // `mayOpenRecord` accepts the change, so an old form that sends `shared: true` along with a
    // new title doesn't reopen it.
    const shared = joined.shared && (now.shared || mayOpenRecord(change));
    // Ids come from the widgets stored now, not from the state that the sender had read.
    const widgets = withIds(joined.widgets, former.widgets);
    db.run(
      "UPDATE manage_dashboards SET title = ?, widgets = ?, shared = ? WHERE id = ?",
      title,
      JSON.stringify(widgets),
      Number(shared),
      id,
    );
    // The version holds the joined result and not the request, which may have named a single
    // field.
    const data = { title, widgets: widgets.map(withoutId) };
    saveVersion(db, { kind: VERSIONS, itemId: id, accountId: account.id, data, note });
    return requireDashboard(db, account, id);
  });

const withoutId = ({ id: _, ...widget }: DashboardWidget): NewWidget => widget;

/** A widget that still shows the same keeps its id, and so its place on the screen. */
function withIds(widgets: readonly NewWidget[], former: readonly DashboardWidget[]): DashboardWidget[] {
  // A copy from which each match is removed, so no id is given out twice. If one widget has become
  // two equal ones, the first keeps the id and the second gets a new one. The title isn't
  // compared: a renamed widget keeps its id.
  const left = [...former];
  return widgets.map((widget) => {
    const { metric, kind, dimension } = widget;
    const same = left.findIndex(
      (old) => old.metric === metric && old.kind === kind && old.dimension === dimension,
    );
    const [old] = same < 0 ? [] : left.splice(same, 1);
    return { ...widget, id: old?.id ?? newId("widget") };
  });
}

/** What somebody who leaves had shared can still be changed by the heir. */
export const inheritDashboards = (db: Database, personId: string, heir: Account) =>
  db.run(
    "UPDATE manage_dashboards SET account_id = ? WHERE account_id = ? AND shared = 1",
    heir.id,
    personId,
  );

export const deleteDashboard = (db: Database, account: Account, id: string): Dashboard =>
  db.transaction(() => {
    // Read before the deletion, since `VISIBLE` leaves out whatever has `deleted_at` set and there
    // would be nothing to return.
    const dashboard = requireOwnDashboard(db, account, id);
    for (const old of deleteForNow(db, "manage_dashboards", id)) removeVersions(db, VERSIONS, old);
    return dashboard;
  });

export const takeBackDashboard = (db: Database, account: Account, id: string): Dashboard =>
  db.transaction(() => {
    // Has to come first: until it is taken back, the dashboard is invisible and the check below
    // would answer 404.
    takeBack(db, "manage_dashboards", account, id);
    return requireOwnDashboard(db, account, id);
  });

/** Newest first; the first one is what is there now. */
export const listDashboardVersions = (db: Database, id: string) =>
  listVersions(db, VERSIONS, id).map(({ note, ...version }) => ({
    ...version,
    note: note || null,
    snapshot: readVersion<DashboardContent>(db, VERSIONS, id, version.version),
  }));

export function restoreDashboard(db: Database, account: Account, id: string, version: number): Dashboard {
  // `readVersion` isn't told who asks, so ownership is checked before any content is looked up.
  requireOwnDashboard(db, account, id);
  const content = readVersion<DashboardContent>(db, VERSIONS, id, version);
  if (!content) throw failure(410, "This version isn't kept any more.");
  // Goes through the ordinary change, so the restored content becomes the newest version and
  // widgets that match present ones keep their ids.
  return changeDashboard(db, account, id, content, `version ${version} restored`);
}

const OVERVIEW: readonly (readonly [metric: string, kind: WidgetQuestion["kind"], dimension?: string])[] = [
  ["ai_answers", "number"],
  ["ai_spend", "number"],
  ["run_tasks_done", "number"],
  ["files_added", "number"],
  ["ai_answers", "series"],
  ["ai_answers", "breakdown", "model"],
  ["run_tasks", "breakdown", "agent"],
  ["spaces_messages", "series"],
];

/** The ready-made dashboard, without what the account may not see. */
export const overviewWidgets = (db: Database, account: Account): NewWidget[] =>
  OVERVIEW.flatMap(([id, kind, dimension]) => {
    const metric = METRICS[id];
    // Only the metric's role is checked, not the dimension's. Breakdowns in `OVERVIEW` therefore
    // need dimensions without a role, as model and agent are.
    if (!metric || !mayRead(db, account, metric)) return [];
    const by = dimension && metric.dimensions[dimension];
    // Gives "AI answers by model" for a breakdown, "AI answers per day" for a series and the bare
    // label for a number.
    const title = `${metric.label}${by ? ` by ${by.label.toLowerCase()}` : kind === "series" ? " per day" : ""}`;
    return [{ title, metric: id, kind, ...(dimension && { dimension }) }];
  });
