/** What the team did in the last days, and what that is worth. */
import type { RunMetrics } from "../../src/lib/agentTeam/records.ts";
import type { Account } from "../accounts/accounts.ts";
import { can } from "../rights/roles.ts";
import type { Database } from "../shared/database.ts";
import { listAllAgents } from "./agents.ts";
import { runSettingsOf } from "./settings.ts";
import { spentThisMonth } from "./spending.ts";

const DAY = 24 * 3600_000;
const DAYS_OF_MONTH = 30;
/**
 * One decimal: 12.34 becomes 12.3.
 */
const round = (value: number) => Math.round(value * 10) / 10;
/**
 * Null, not 0, when there is nothing to divide by: no ended tasks is different from no successful
 * ones.
 */
const share = (part: number, whole: number) => (whole > 0 ? part / whole : null);

/** What the whole team costs, managers see; others see what their own questions and tasks cost. */
const SPENDING = `FROM run_spending WHERE tenant_id = ?1 AND created_at >= ?2 AND (?3 IS NULL OR account_id = ?3)`;

export function readMetrics(db: Database, account: Account, days: number): RunMetrics {
  const { tenantId } = account;
  const isManager = can(db, account, "manager");
  // Null switches off the account filter in SPENDING, so managers get the sum of the whole team.
  const spender = isManager ? null : account.id;
  const settings = runSettingsOf.read(db, tenantId);
  // Oldest day first, today last, in UTC. With days = 3, back runs 0, 1, 2 and gives the day
  // before yesterday, yesterday and today.
  const dates = Array.from({ length: days }, (_, back) =>
    new Date(Date.now() - (days - 1 - back) * DAY).toISOString().slice(0, 10),
  );
  // A bare date sorts before a timestamp of the same day when compared as text, so the first day
  // counts from midnight.
  const since = dates[0] ?? "";
  // Binds the tenant first and the start of the period second; the SQL must use its placeholders
  // in that order. The cast holds because an aggregate without GROUP BY gives one row even when
  // nothing matches.
  const one = <T>(sql: string) => db.get<T>(sql, tenantId, since) as T;

  // Parts of a task are no tasks of their own for whoever handed it off.
  const tasks = one<Record<"total" | "done" | "failed" | "in_review", number>>(
    `SELECT count(*) FILTER (WHERE created_at >= ?2) AS total,
       count(*) FILTER (WHERE status = 'done' AND ended_at >= ?2) AS done,
       count(*) FILTER (WHERE status IN ('failed', 'rejected') AND ended_at >= ?2) AS failed,
       count(*) FILTER (WHERE status = 'in_review') AS in_review
     FROM run_tasks WHERE tenant_id = ?1 AND parent_task_id IS NULL`,
  );
  const spending = db.get<Record<"total" | "tasks" | "chat", number>>(
    `SELECT coalesce(sum(usd), 0) AS total, coalesce(sum(usd) FILTER (WHERE kind = 'task'), 0) AS tasks,
       coalesce(sum(usd) FILTER (WHERE kind = 'chat'), 0) AS chat ${SPENDING}`,
    tenantId,
    since,
    spender,
  ) ?? { total: 0, tasks: 0, chat: 0 };
  // The sum over no rows is NULL in SQL, hence the coalesce; the count is 0 by itself.
  const reviews = one<{ reviewed: number; on_time: number }>(
    `SELECT count(*) AS reviewed, coalesce(sum(on_time), 0) AS on_time
     FROM run_reviews WHERE tenant_id = ? AND created_at >= ?`,
  );
  // Not limited to the period: a task that is escalated counts however old it is. It is added
  // below to the reviews that were done late.
  const overdue = db.get<{ n: number }>(
    "SELECT count(*) AS n FROM run_tasks WHERE tenant_id = ? AND escalated = 1",
    tenantId,
  );
  // Runs that have neither succeeded nor failed are in the first count only, so the two others
  // needn't add up to it.
  const workflows = one<Record<"runs" | "succeeded" | "failed", number>>(
    `SELECT count(*) AS runs, count(*) FILTER (WHERE status = 'succeeded') AS succeeded,
       count(*) FILTER (WHERE status = 'failed') AS failed
     FROM run_workflow_runs WHERE tenant_id = ? AND created_at >= ?`,
  );

  // With 10 tasks done at 30 minutes each this gives 5 hours, worth 250 at an hourly rate of 50.
  // Parts of tasks aren't in the count, so their time isn't credited twice.
  const hours = (tasks.done * settings.minutes_per_task) / 60;
  const time_value_usd = hours * settings.hourly_rate_usd;
  // A tool whose price isn't known (null) adds nothing.
  const replaced = settings.replaced_tools.reduce((sum, { monthly_usd }) => sum + (monthly_usd ?? 0), 0);
  // The monthly price is cut to the period: 60 a month over 7 days is 14.
  const replaced_tools_usd = (replaced * days) / DAYS_OF_MONTH;
  const saved = time_value_usd + replaced_tools_usd;
  // Makes sense for managers only. For others the spending holds just their own share, and setting
  // it against the savings of the whole team would give a wrong net value.
  const figuresOfAll = {
    savings: {
      net_usd: saved - spending.total,
      time_value_usd,
      replaced_tools_usd,
      ai_spend_usd: spending.total,
      roi: spending.total > 0 ? round(saved / spending.total) : null,
      hourly_rate_usd: settings.hourly_rate_usd,
    },
    budget: {
      monthly_usd: settings.monthly_budget_usd,
      spent_this_month_usd: spentThisMonth(db, { tenantId }),
    },
  };
  // Spreading false adds no fields, so others get no savings or budget at all. The success rate is
  // taken of ended tasks: 8 done and 2 failed give 0.8, whatever is still open.
  return {
    ...(isManager && figuresOfAll),
    tasks: { ...tasks, success_rate: share(tasks.done, tasks.done + tasks.failed) },
    time_saved: { hours: round(hours), minutes_per_task: settings.minutes_per_task },
    spend_usd: spending,
    reviews: {
      on_time_rate: share(reviews.on_time, reviews.reviewed),
      reviewed: reviews.reviewed,
      escalated: reviews.reviewed - reviews.on_time + (overdue?.n ?? 0),
    },
    workflows,
    daily: dailyFigures(db, tenantId, dates, spender),
    agents: agentFigures(db, tenantId, since, spender),
  };
}

/**
 * Groups by the date part of the timestamps. Comparisons give 1 or 0 in SQLite, so summing them
 * counts rows; a task that ended in another status than done counts as failed.
 */
function dailyFigures(db: Database, tenantId: string, dates: readonly string[], spender: string | null) {
  const ended = db.all<{ date: string; done: number; failed: number }>(
    `SELECT substr(ended_at, 1, 10) AS date, sum(status = 'done') AS done, sum(status <> 'done') AS failed
     FROM run_tasks WHERE tenant_id = ? AND ended_at >= ? AND parent_task_id IS NULL GROUP BY 1`,
    tenantId,
    dates[0] ?? "",
  );
  const spent = db.all<{ date: string; usd: number }>(
    `SELECT substr(created_at, 1, 10) AS date, sum(usd) AS usd ${SPENDING} GROUP BY 1`,
    tenantId,
    dates[0] ?? "",
    spender,
  );
  // Goes by the list of dates, not by the rows, so a day on which nothing happened still appears,
  // with zeros.
  return dates.map((date) => {
    const tasks = ended.find((day) => day.date === date);
    const spend_usd = spent.find((day) => day.date === date)?.usd ?? 0;
    return { date, done: tasks?.done ?? 0, failed: tasks?.failed ?? 0, spend_usd };
  });
}

/** Everybody who belongs to the team or did something in the period. */
function agentFigures(db: Database, tenantId: string, since: string, spender: string | null) {
  // Unlike the team's figures this includes parts of tasks, since they are work of the agent that
  // did them. The sums over agents can therefore be higher than the team's. Open tasks count
  // whatever their age.
  const figures = db.all<Record<"done" | "failed" | "in_progress", number> & { agent_id: string }>(
    `SELECT agent_id, count(*) FILTER (WHERE status = 'done' AND ended_at >= ?2) AS done,
       count(*) FILTER (WHERE status IN ('failed', 'rejected') AND ended_at >= ?2) AS failed,
       count(*) FILTER (WHERE ended_at IS NULL) AS in_progress
     FROM run_tasks WHERE tenant_id = ?1 GROUP BY agent_id`,
    tenantId,
    since,
  );
  const spent = db.all<{ agent_id: string; usd: number }>(
    `SELECT agent_id, sum(usd) AS usd ${SPENDING} GROUP BY agent_id`,
    tenantId,
    since,
    spender,
  );
  // An archived agent stays in the list as long as it has a figure above zero, so that its work
  // and costs don't vanish from the period. For somebody who isn't a manager, only their own
  // spending counts here.
  return listAllAgents(db, tenantId).flatMap(({ id, name, status }) => {
    const { done = 0, failed = 0, in_progress = 0 } = figures.find(({ agent_id }) => agent_id === id) ?? {};
    const spend_usd = spent.find(({ agent_id }) => agent_id === id)?.usd ?? 0;
    if (status === "archived" && done + failed + in_progress + spend_usd === 0) return [];
    return [{ agent_id: id, name, done, failed, in_progress, spend_usd }];
  });
}
