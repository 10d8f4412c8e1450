/** Rules over telemetry: checked each minute; one that begins to fire opens one incident and pages somebody. */
import type { AlertRule } from "../../../src/lib/manage/alerts.ts";
import type { Target } from "../../../src/lib/target.ts";
import { type Account, findAccount, listMembers } from "../../accounts/accounts.ts";
import type { Services } from "../../group.ts";
import { NOTICES, notifyAgain } from "../../notifications/notifications.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";
import { joinChanges } from "../../shared/joinChanges.ts";
import { deleteForNow } from "../../shared/takeBack.ts";
import { addEntry, openIncident, reopenIncident, setOver } from "./incidents.ts";
import { findRotation, nextInRotation, onCallAt, requireMembers, requireRotation } from "./schedules.ts";
import type { Period, RuleQuery } from "./telemetry/measure.ts";
import { startOfWatched, startWatching, wasAwayWithin } from "./watched.ts";

export const alertMigrations: Migrations = {
  group: "observability-alerts",
  steps: [
    `CREATE TABLE obs_alerts (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       creator_id TEXT NOT NULL,
       rule TEXT NOT NULL,
       schedule_id TEXT REFERENCES obs_schedules (id) ON DELETE SET NULL,
       state TEXT NOT NULL DEFAULT 'not_checked',
       last_value REAL
     );
     CREATE INDEX obs_alerts_by_tenant ON obs_alerts (tenant_id);
     CREATE INDEX obs_alerts_by_schedule ON obs_alerts (schedule_id);`,
    "ALTER TABLE obs_alerts ADD COLUMN deleted_at INTEGER;",
  ],
};

const COMPARATORS = {
  gt: { sign: ">", isBelow: false, holds: (value: number, limit: number) => value > limit },
  gte: { sign: "≥", isBelow: false, holds: (value: number, limit: number) => value >= limit },
  lt: { sign: "<", isBelow: true, holds: (value: number, limit: number) => value < limit },
  lte: { sign: "≤", isBelow: true, holds: (value: number, limit: number) => value <= limit },
} satisfies Record<AlertRule["comparator"], object>;

/** The rule as it is stored; `schedule_id` has a column of its own, since rotations can be deleted. */
interface StoredRule extends Omit<AlertRule, "source" | "query" | "schedule_id"> {
  query: RuleQuery;
}
export interface NewRule extends StoredRule {
  /** Null: pages the creator. */
  schedule_id: string | null;
}
interface Rule extends NewRule {
  id: string;
  tenant_id: string;
  creator_id: string;
  state: "not_checked" | "no_data" | "ok" | "firing";
  last_value: number | null;
}

const RULE = `SELECT a.id, a.tenant_id, a.creator_id, a.rule, s.id AS schedule_id, a.state, a.last_value
  FROM obs_alerts a LEFT JOIN obs_schedules s ON s.id = a.schedule_id AND s.deleted_at IS NULL
  WHERE a.deleted_at IS NULL`;
const toRule = ({ rule, ...row }: Omit<Rule, keyof StoredRule> & { rule: string }): Rule => ({
  ...(JSON.parse(rule) as StoredRule),
  ...row,
});
type Row = Parameters<typeof toRule>[0];

/** Whoever has left the workspace hears of nothing any more, and can't be chosen again. */
function withMembers(db: Database, tenantId: string, rows: readonly Row[]): Rule[] {
  const members = new Set(listMembers(db, tenantId).map(({ id }) => id));
  return rows.map((row) => {
    const rule = toRule(row);
    return { ...rule, notify_user_ids: rule.notify_user_ids.filter((id) => members.has(id)) };
  });
}

const MEASURE_NAMES = {
  error_rate: "error rate %",
  p95_ms: "p95 latency ms",
  avg_ms: "average latency ms",
  requests: "request count",
};

function describeRule({ query, comparator, threshold, window_minutes }: StoredRule): string {
  const of = query.service ? ` of ${query.service}` : "";
  const limit = `${COMPARATORS[comparator].sign} ${threshold} over ${window_minutes} min`;
  if (query.source === "metric") return `${query.agg} ${query.name}${of} ${limit}`;
  if (query.source === "apm") return `${MEASURE_NAMES[query.measure]}${of} ${limit}`;
  const level = query.level ? `${query.level}+ ` : "";
  return `${level}logs${of}${query.contains ? ` with “${query.contains}”` : ""} ${limit}`;
}

export const listRules = (db: Database, { tenantId }: Account) =>
  withMembers(db, tenantId, db.all<Row>(`${RULE} AND a.tenant_id = ? ORDER BY a.rowid`, tenantId)).map(
    ({ tenant_id: _, creator_id: __, query, ...rule }) => {
      const { source, ...rest } = query;
      return { ...rule, source, query: rest, description: describeRule({ ...rule, query }) };
    },
  );

export function requireRule(db: Database, { tenantId }: Account, id: string): Rule {
  const [rule] = withMembers(
    db,
    tenantId,
    db.all<Row>(`${RULE} AND a.tenant_id = ? AND a.id = ?`, tenantId, id),
  );
  if (!rule) throw failure(404, "This alert doesn't exist any more.");
  return rule;
}

function checkPeople(db: Database, account: Account, rule: NewRule): void {
  if (rule.schedule_id) requireRotation(db, account, rule.schedule_id);
  requireMembers(db, account, rule.notify_user_ids);
}

export function createRule(db: Database, account: Account, rule: NewRule): void {
  checkPeople(db, account, rule);
  const { schedule_id, ...stored } = rule;
  db.run(
    "INSERT INTO obs_alerts (id, tenant_id, creator_id, rule, schedule_id) VALUES (?, ?, ?, ?, ?)",
    newId("alert"),
    account.tenantId,
    account.id,
    JSON.stringify(stored),
    schedule_id,
  );
}

export function changeRule(
  db: Database,
  account: Account,
  id: string,
  sent: NewRule,
  read: NewRule | undefined,
): void {
  const { id: _, tenant_id, creator_id, state, last_value, ...now } = requireRule(db, account, id);
  const rule = joinChanges<NewRule>(read, now, sent);
  checkPeople(db, account, rule);
  const { schedule_id, ...stored } = rule;
  // What it found by its old limits says nothing about the new ones.
  db.run(
    "UPDATE obs_alerts SET rule = ?, schedule_id = ?, state = 'not_checked', last_value = NULL WHERE id = ?",
    JSON.stringify(stored),
    schedule_id,
    id,
  );
}

export function deleteRule(db: Database, account: Account, id: string): void {
  requireRule(db, account, id);
  deleteForNow(db, "obs_alerts", id);
}

/** Whether it adds up what came. */
const isAmount = (query: RuleQuery): boolean =>
  query.source === "log" ||
  (query.source === "apm" ? query.measure === "requests" : ["sum", "count"].includes(query.agg));

/** Whether more data never makes it less: then "too much" of a part is too much of the whole. */
const onlyRises = (query: RuleQuery): boolean =>
  isAmount(query) || (query.source === "metric" && query.agg === "max");

/**
 * What comes once a minute or once a night is never quite on time: now and then a window as long as that holds none of
 * it, or two. Then it says something else than the same window a little earlier and a little later.
 */
const unevenness = (window: number): number => Math.max(5000, window / 20);

/**
 * Senders deliver in batches, so the last seconds are incomplete: the window is looked at once more as it stood a
 * minute ago. `after`: counts only what came since.
 */
export async function testRule({ db, telemetry }: Services, rule: Rule, after = 0) {
  const window = rule.window_minutes * MINUTE;
  const { isBelow, holds } = COMPARATORS[rule.comparator];
  const isPartEnough = !isBelow && onlyRises(rule.query);
  // Only metrics come in such lumps that two of them are too much.
  const isUneven = isAmount(rule.query) && (isBelow || rule.query.source === "metric");
  const isPast = (value: number | null) => value !== null && holds(value, rule.threshold);
  const measure = (period: Period) => telemetry.ask("measure", rule.tenant_id, period, rule.query);
  const measureSteadily = async ({ from, until }: Period) => {
    const value = await measure({ from, until });
    if (!isPast(value) || !isUneven) return value;
    const shift = unevenness(window);
    const earlier = await measure({ from: from - shift, until: until - shift });
    if (earlier === null || isPast(earlier)) return value;
    // Whether it comes late, or not at all, isn't known yet.
    if (isBelow) return earlier;
    const later = await measure({ from: from + shift, until: until + shift });
    return later === null || isPast(later) ? value : later;
  };
  const read = async (until: number) => {
    const start = isBelow ? startOfWatched(db, until, window) : until - window;
    const isEnough = isPartEnough ? after < until : after <= start;
    if (!isEnough) return { value: null, would_fire: false };
    const value = await measureSteadily({ from: Math.max(start, after), until });
    // Whoever began to send within the window hasn't sent too little.
    const isNew = isBelow && !(await telemetry.ask("hasSentBefore", rule.tenant_id, start, rule.query));
    return { value, would_fire: isPast(value) && !isNew };
  };
  const now = Date.now();
  const current = await read(now);
  if (current.would_fire && !isBelow) return current;
  // What comes late only adds: whether it is "too few", only the finished window says.
  const complete = await read(now - MINUTE);
  if (complete.would_fire || (isBelow && complete.value !== null)) return complete;
  return { ...current, would_fire: false };
}

const CHECK = "observability-check";
const ESCALATION = "observability-escalation";
const MINUTE = 60_000;

interface Page {
  tenantId: string;
  scheduleId: string;
  /** Who was paged last. */
  userId: string | null;
}

export function defineAlerts(services: Services): void {
  const { db, clock } = services;
  const goOnWatching = startWatching(db);
  clock.define(CHECK, async () => {
    goOnWatching();
    for (const rule of db.all<Row>(RULE).map(toRule)) {
      try {
        await checkRule(services, rule);
      } catch (error) {
        console.error(`[control-plane] alert ${rule.id}:`, error);
      }
    }
  });
  clock.every(CHECK, "all", "* * * * *");

  // Goes around the rotation until somebody answers.
  clock.define<Page>(ESCALATION, ({ key, payload }) => {
    const incident = db.get<{ title: string; status: string }>(
      "SELECT title, status FROM obs_incidents WHERE id = ?",
      key,
    );
    const rotation = findRotation(db, payload.tenantId, payload.scheduleId);
    if (incident?.status !== "triggered") return;
    const title = `Still unanswered: ${incident.title}`;
    const next = rotation && nextInRotation(rotation, payload.userId);
    if (!rotation || !next) {
      // The rotation was deleted, or all of its people have left.
      const owner = listMembers(db, payload.tenantId).find(({ role }) => role === "owner");
      if (owner) page(services, key, owner.id, title);
      return;
    }
    page(services, key, next, title);
    clock.at(ESCALATION, key, new Date(Date.now() + rotation.escalate_after_minutes * MINUTE), {
      ...payload,
      userId: next,
    });
  });
}

const targetOf = (id: string): Target => ({ module: "manage", kind: "incident", id });

function page({ db, live }: Services, incidentId: string, userId: string, title: string): void {
  notifyAgain(db, userId, {
    title,
    body: "Acknowledge it in Manage › Observability › Incidents.",
    target: targetOf(incidentId),
  });
  db.run("UPDATE obs_incidents SET assignee_user_id = ? WHERE id = ?", userId, incidentId);
  const name = findAccount(db, userId)?.name ?? "somebody";
  const isHeard = live.online(NOTICES, userId).length > 0;
  const text = isHeard ? `Paged ${name}` : `Paged ${name}, who has no window open`;
  addEntry(db, incidentId, { kind: "page", by: null, text });
}

/** A measure that swings around its limit pages no more often. */
const PAGE_PAUSE = 15 * MINUTE;

/** Whether the incident has begun anew since anybody was paged or took it on, and long enough after that. */
function isUntold(db: Database, incidentId: string): boolean {
  const [newest, ...before] = db.all<{ kind: string; at: string }>(
    "SELECT kind, at FROM obs_timeline WHERE incident_id = ? AND kind <> 'note' ORDER BY id DESC",
    incidentId,
  );
  // Repeated pages were about the outage before.
  const former = before.slice(0, before.findIndex(({ kind }) => kind === "opened") + 1);
  const told = former.findLast(({ kind }) => kind === "page");
  return newest?.kind === "opened" && (!told || Date.now() - Date.parse(told.at) >= PAGE_PAUSE);
}

/** An outage isn't over because this server was away, or because an overloaded machine stops reporting for a while. */
async function mayGoOn({ db, telemetry }: Services, rule: Rule, value: number | null): Promise<boolean> {
  if (wasAwayWithin(db, Math.min(rule.window_minutes * MINUTE, PAGE_PAUSE))) return true;
  if (value !== null && !COMPARATORS[rule.comparator].holds(value, rule.threshold)) return false;
  const until = Date.now();
  const lately = await telemetry.ask(
    "measure",
    rule.tenant_id,
    { from: until - PAGE_PAUSE, until },
    rule.query,
  );
  return lately !== null;
}

/** A paused one pages nobody, but learns whether the last outage is over. */
async function checkRule(services: Services, rule: Rule): Promise<void> {
  const { db, clock } = services;
  const { value, would_fire } = await testRule(services, rule);
  const last = db.get<{ id: string; resolved_at: string | null; is_over: number }>(
    "SELECT id, resolved_at, is_over FROM obs_incidents WHERE alert_id = ? ORDER BY rowid DESC LIMIT 1",
    rule.id,
  );
  // What somebody has dealt with doesn't page again; what came since does.
  const news = last?.resolved_at
    ? await testRule(services, rule, Date.parse(last.resolved_at))
    : { value, would_fire };
  const isFiring = would_fire || (rule.state === "firing" && (await mayGoOn(services, rule, value)));
  const state = isFiring ? "firing" : value === null ? "no_data" : "ok";
  db.transaction(() => {
    db.run("UPDATE obs_alerts SET state = ?, last_value = ? WHERE id = ?", state, value, rule.id);
    if (last && !isFiring) setOver(db, last.id, true);
    if (!rule.enabled || !news.would_fire || news.value === null) return;
    const text = `${describeRule(rule)}: ${Number(news.value.toFixed(3))}`;
    const { tenant_id: tenantId, name: title, severity } = rule;
    let id: string;
    if (last && !last.resolved_at) {
      id = last.id;
      if (last.is_over) {
        setOver(db, id, false);
        addEntry(db, id, { kind: "opened", by: null, text: `Fires again. ${text}` });
      }
      if (!isUntold(db, id)) return;
      reopenIncident(db, id);
    } else {
      id = openIncident(db, {
        tenantId,
        title,
        severity,
        alertId: rule.id,
        value: news.value,
        text,
        by: null,
      });
    }
    const notice = `${severity === "critical" ? "Critical: " : ""}${title}`;
    const rotation = rule.schedule_id ? findRotation(db, tenantId, rule.schedule_id) : undefined;
    const onCall = rotation ? onCallAt(rotation, Date.now()) : null;
    const members = listMembers(db, tenantId);
    const first =
      members.find((member) => member.id === (onCall ?? rule.creator_id)) ??
      members.find(({ role }) => role === "owner");
    if (first) page(services, id, first.id, notice);
    for (const userId of rule.notify_user_ids) {
      if (userId !== first?.id && findAccount(db, userId))
        notifyAgain(db, userId, { title: notice, body: text, target: targetOf(id) });
    }
    if (!rotation) return;
    const due = new Date(Date.now() + rotation.escalate_after_minutes * MINUTE);
    clock.at(ESCALATION, id, due, { tenantId, scheduleId: rotation.id, userId: onCall } satisfies Page);
  });
}
