/** The numbers behind a widget, for whoever looks at it. */
import type { SQLInputValue } from "node:sqlite";
import type { NewWidget, WidgetData } from "../../../src/lib/manage/dashboards.ts";
import type { Account } from "../../accounts/accounts.ts";
import { ROLES } from "../../rights/roles.ts";
import type { Database } from "../../shared/database.ts";
import { type Dimension, METRICS, mayRead } from "./metrics.ts";

export interface WidgetQuestion extends Omit<NewWidget, "title"> {
  /** Of a series: only the records with this key in the dimension. */
  key?: string | undefined;
}

/**
 * Every UTC day has this length, so stepping by it can't skip or repeat a date.
 */
const DAY_MS = 24 * 3600_000;
const dayOf = (time: number) => new Date(time).toISOString().slice(0, 10);

/** Days such as "2026-01-31", in UTC like all that is counted by day; the last one is today unless told otherwise. */
export const lastDays = (count: number, end = Date.now()): string[] =>
  Array.from({ length: count }, (_, index) => dayOf(end - (count - 1 - index) * DAY_MS));

/** Bars beyond these are added up in one. */
const MOST_ITEMS = 12;

/**
 * Checks first that the metric still exists, then the rights, and only then asks the database.
 * Both refusals are returned, not thrown, so one widget can't spoil a whole dashboard or mail. The
 * days must be in ascending order, with at least one.
 */
export function readWidget(
  db: Database,
  account: Account,
  { metric: metricId, kind, dimension: dimensionId, key }: WidgetQuestion,
  days: readonly string[],
): WidgetData {
  const metric = METRICS[metricId];
  const dimension = dimensionId === undefined ? undefined : metric?.dimensions[dimensionId];
  if (!metric || (dimensionId !== undefined && !dimension) || (kind === "breakdown" && !dimension)) {
    return { error: "This can't be counted any more. Remove the widget and add another." };
  }
  // Metric and dimension can each need a role; the first that the reader lacks is named.
  const role = [metric, dimension].find((part) => part && !mayRead(db, account, part))?.role;
  if (role) return { locked: true, reason: `Only for those with the role “${ROLES[role]}”.` };

  const { unit } = metric;
  // A dimension's condition replaces that of the metric and isn't added to it, so it must hold
  // everything the count needs.
  const where = dimension?.where ?? metric.where;
  // Fields and rest become part of the SQL, so values from a request belong in the bound values,
  // from ?4 on. The end is the day after the last: for 2026-01-30 and 2026-01-31 it is
  // "2026-02-01", which keeps all times of the 31st.
  const ask = <T>(fields: string, rest = "", ...values: SQLInputValue[]) =>
    db.all<T & { value: number | null }>(
      `SELECT ${metric.value} AS value${fields} FROM ${metric.from}
       WHERE r.tenant_id = ?1 AND ${metric.time} >= ?2 AND ${metric.time} < ?3
         ${where ? `AND ${where}` : ""} ${rest}`,
      account.tenantId,
      days[0] ?? "",
      dayOf(Date.parse(days.at(-1) ?? "") + DAY_MS),
      ...values,
    );

  // An aggregate over no rows can be null, which counts as zero.
  if (kind === "number") return { value: ask("")[0]?.value ?? 0, unit };
  if (kind === "breakdown" && dimension) return { items: breakDown(ask, dimension), unit };
  const only = dimension && key !== undefined ? [`AND ${dimension.key} = ?4`, key] : [];
  const [filter = "", ...values] = only;
  const found = ask<{ day: string }>(
    `, substr(${metric.time}, 1, 10) AS day`,
    `${filter} GROUP BY day`,
    ...values,
  );
  // GROUP BY gives no row for a day without records, so the points are built from the days and the
  // gaps filled with zero.
  const byDay = new Map(found.map(({ day, value }) => [day, value ?? 0]));
  return { points: days.map((date) => ({ date, value: byDay.get(date) ?? 0 })), unit };
}

function breakDown(
  ask: <T>(fields: string, rest: string) => (T & { value: number | null })[],
  { key, name }: Dimension,
) {
  const rows = ask<{ key: string | null; label: string | null }>(
    `, ${key} AS key, ${name} AS label`,
    `GROUP BY ${key} ORDER BY value DESC, label`,
  );
  // A null key is left out of the item, and a missing name gets a text to show.
  const items = rows.map(({ key, label, value }) => ({
    ...(key !== null && { key }),
    label: label ?? "Someone who is gone",
    value: value ?? 0,
  }));
  if (items.length <= MOST_ITEMS) return items;
  // Cuts to eleven, so the sum makes the twelfth. Of 13 rows, 11 stay and "2 others" follows;
  // since 12 rows returned above, there are at least two to add up.
  const others = items.splice(MOST_ITEMS - 1);
  const value = others.reduce((sum, item) => sum + item.value, 0);
  return [...items, { label: `${others.length} others`, value }];
}
