/*
 * Stores incidents with their timelines and moves them from triggered through acknowledged to
 * resolved. checkRule opens and reopens them for an alert and marks them as over, while people
 * acknowledge, resolve and file issues. Opening, acknowledging, resolving and filing also write
 * timeline entries, and isUntold in alerts.ts reads their kinds and times to decide about paging,
 * so the two must stay in step. Reads are bound to one tenant, and complete attaches the timeline
 * and the names.
 */
import type { Incident, IncidentFilter, Severity } from "../../../src/lib/manage/observability.ts";
import { type Account, listFormerMembers, listMembers } from "../../accounts/accounts.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";
import { createIssue } from "../it/issues.ts";
import { requireProject } from "../it/projects.ts";
import { readSettings } from "./settings.ts";

/**
 * The last step reads obs_alerts, so that table with its state column must exist before it runs.
 * An incident already resolved when resolved_at is added gets the time of its latest status entry,
 * or of its opening if it has none. alert_id is no foreign key: an incident outlives its rule.
 */
export const incidentMigrations: Migrations = {
  group: "observability-incidents",
  steps: [
    `CREATE TABLE obs_incidents (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       alert_id TEXT,
       title TEXT NOT NULL,
       severity TEXT NOT NULL,
       status TEXT NOT NULL DEFAULT 'triggered',
       opened_at TEXT NOT NULL,
       assignee_user_id TEXT,
       value REAL,
       summary TEXT NOT NULL DEFAULT '',
       it_issue_id TEXT REFERENCES it_issues (id) ON DELETE SET NULL
     );
     CREATE INDEX obs_incidents_by_tenant ON obs_incidents (tenant_id, status, opened_at);
     CREATE INDEX obs_incidents_by_alert ON obs_incidents (alert_id);
     CREATE INDEX obs_incidents_by_issue ON obs_incidents (it_issue_id);
     CREATE TABLE obs_timeline (
       id INTEGER PRIMARY KEY,
       incident_id TEXT NOT NULL REFERENCES obs_incidents (id) ON DELETE CASCADE,
       at TEXT NOT NULL,
       kind TEXT NOT NULL,
       "by" TEXT,
       text TEXT NOT NULL
     );
     CREATE INDEX obs_timeline_by_incident ON obs_timeline (incident_id);`,
    `ALTER TABLE obs_incidents ADD COLUMN resolved_at TEXT;
     UPDATE obs_incidents SET resolved_at = coalesce(
       (SELECT max(at) FROM obs_timeline WHERE incident_id = obs_incidents.id AND kind = 'status'), opened_at
     ) WHERE status = 'resolved';`,
    `ALTER TABLE obs_incidents ADD COLUMN is_over INTEGER NOT NULL DEFAULT 0;
     UPDATE obs_incidents SET is_over = 1 WHERE alert_id IN (SELECT id FROM obs_alerts WHERE state <> 'firing');`,
  ],
};

type Row = Omit<Incident, "names" | "timeline">;
/** `by` null: the alert itself. */
type Entry = Incident["timeline"][number];
/**
 * Ends inside its WHERE clause: callers append conditions with AND and pass the tenant as the
 * first parameter.
 */
const INCIDENT = `SELECT id, title, severity, status, opened_at, assignee_user_id, value, summary, it_issue_id
  FROM obs_incidents WHERE tenant_id = ?`;

/** What happened keeps its names when people leave. */
const everybody = (db: Database, tenantId: string) => [
  ...listMembers(db, tenantId),
  ...listFormerMembers(db, tenantId),
];

function complete(db: Database, incident: Row, people: readonly Account[]): Incident {
  const timeline = db.all<Entry>(
    'SELECT at, kind, "by", text FROM obs_timeline WHERE incident_id = ? ORDER BY id',
    incident.id,
  );
  // The set may hold null, for an unassigned incident or an entry by the alert itself; that
  // matches no account.
  const mentioned = new Set([incident.assignee_user_id, ...timeline.map(({ by }) => by)]);
  const names = people.filter(({ id }) => mentioned.has(id)).map(({ id, name }) => [id, name]);
  return { ...incident, names: Object.fromEntries(names) as Record<string, string>, timeline };
}

export function listIncidents(db: Database, { tenantId }: Account, status: IncidentFilter): Incident[] {
  const people = everybody(db, tenantId);
  // For 'all' the first test lets every row pass. Otherwise both comparisons must agree:
  // 'resolved' gives true = true for resolved rows, 'open' gives false = false for the rest,
  // acknowledged ones included.
  return db
    .all<Row>(
      `${INCIDENT} AND (? = 'all' OR (status = 'resolved') = (? = 'resolved')) ORDER BY opened_at DESC, rowid DESC LIMIT 200`,
      tenantId,
      status,
      status,
    )
    .map((incident) => complete(db, incident, people));
}

export const countOpen = (db: Database, { tenantId }: Account): number =>
  db.get<{ n: number }>(
    "SELECT count(*) AS n FROM obs_incidents WHERE tenant_id = ? AND status <> 'resolved'",
    tenantId,
  )?.n ?? 0;

export function requireIncident(db: Database, { tenantId }: Pick<Account, "tenantId">, id: string): Incident {
  const incident = db.get<Row>(`${INCIDENT} AND id = ?`, tenantId, id);
  if (!incident) throw failure(404, "This incident doesn't exist any more.");
  return complete(db, incident, everybody(db, tenantId));
}

/**
 * Stamps the entry itself. Readers sort by the growing id, since two entries may share a
 * millisecond.
 */
export function addEntry(db: Database, incidentId: string, entry: Omit<Entry, "at">): void {
  db.run(
    'INSERT INTO obs_timeline (incident_id, at, kind, "by", text) VALUES (?, ?, ?, ?, ?)',
    incidentId,
    new Date().toISOString(),
    entry.kind,
    entry.by,
    entry.text,
  );
}

interface NewIncident {
  tenantId: string;
  title: string;
  severity: Severity;
  alertId?: string;
  value?: number;
  text: string;
  by: string | null;
}

/** Answers its id. */
export const openIncident = (db: Database, incident: NewIncident): string =>
  db.transaction(() => {
    // checkRule calls this within its own transaction, so the two have to nest. The status comes
    // from the column's default, 'triggered'.
    const id = newId("inc");
    db.run(
      "INSERT INTO obs_incidents (id, tenant_id, alert_id, title, severity, opened_at, value) VALUES (?, ?, ?, ?, ?, ?, ?)",
      id,
      incident.tenantId,
      incident.alertId ?? null,
      incident.title,
      incident.severity,
      new Date().toISOString(),
      incident.value ?? null,
    );
    addEntry(db, id, { kind: "opened", by: incident.by, text: incident.text });
    return id;
  });

/** Whether its alert has found all well since: then what comes is another outage, also while nobody has resolved it. */
export const setOver = (db: Database, id: string, isOver: boolean) =>
  db.run("UPDATE obs_incidents SET is_over = ? WHERE id = ?", Number(isOver), id);

/** Whoever had taken it on thought that it was over. */
export function reopenIncident(db: Database, id: string): void {
  // Leaves the assignee as it is: checkRule goes on to page somebody, and page writes the new one.
  // It comes here only with an unresolved incident, so resolved_at needs no reset.
  db.run("UPDATE obs_incidents SET status = 'triggered' WHERE id = ?", id);
}

export const acknowledge = (db: Database, account: Account, id: string): void =>
  db.transaction(() => {
    const { status } = requireIncident(db, account, id);
    // Of two people who answer, the first wins and the second reads that it is acknowledged
    // already. The new status also ends the escalation, whose next run stops at anything but
    // 'triggered'.
    if (status !== "triggered") throw failure(409, `This incident is ${status} already.`);
    db.run(
      "UPDATE obs_incidents SET status = 'acknowledged', assignee_user_id = ? WHERE id = ?",
      account.id,
      id,
    );
    addEntry(db, id, { kind: "status", by: account.id, text: `Acknowledged by ${account.name}` });
  });

export const resolve = (db: Database, account: Account, id: string, note: string): void =>
  db.transaction(() => {
    // Resolving twice changes nothing: resolved_at keeps its first time, from which checkRule
    // counts what came since. Moving it forward would hide the telemetry in between from the
    // alert.
    if (requireIncident(db, account, id).status === "resolved") return;
    db.run(
      "UPDATE obs_incidents SET status = 'resolved', resolved_at = ? WHERE id = ?",
      new Date().toISOString(),
      id,
    );
    if (note) addEntry(db, id, { kind: "note", by: account.id, text: note });
    addEntry(db, id, { kind: "status", by: account.id, text: `Resolved by ${account.name}` });
  });

export const fileIssue = (db: Database, account: Account, id: string): void =>
  db.transaction(() => {
    const incident = requireIncident(db, account, id);
    if (incident.it_issue_id) throw failure(409, "This incident has an IT issue already.");
    const { it_project_id } = readSettings(db, account.tenantId);
    if (!it_project_id) throw failure(409, "Choose the IT project for incidents under Setup first.");
    const { severity } = incident;
    // The description begins with the summary, unless that is empty, and is cut at 20,000
    // characters, which costs the newest entries first. Only the severity critical is renamed, to
    // urgent; the others serve as priorities unchanged.
    const issue = createIssue(db, requireProject(db, account, it_project_id), {
      title: incident.title,
      // Logs are read for the rest.
      own_words: incident.title,
      description: [incident.summary, ...incident.timeline.map(({ at, text }) => `${at} ${text}`)]
        .filter(Boolean)
        .join("\n\n")
        .slice(0, 20_000),
      type: "incident",
      priority: severity === "critical" ? "urgent" : severity,
      creator: account,
    });
    // Stored in the same transaction as the issue, so that the check above refuses a second one.
    db.run("UPDATE obs_incidents SET it_issue_id = ? WHERE id = ?", issue, id);
    addEntry(db, id, { kind: "status", by: account.id, text: `IT issue filed by ${account.name}` });
  });
