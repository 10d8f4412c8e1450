/** The numbers that overviews, charts and alerts show. */
import type { ServiceMeasure } from "../../../../src/lib/manage/alerts.ts";
import {
  type Aggregation,
  type ApmService,
  LOG_LEVELS,
  type LogLevel,
  type MetricPoint,
  type ObsOverview,
} from "../../../../src/lib/manage/observability.ts";
import type { Database } from "../../../shared/database.ts";
import { aggregate, percentile, type Sample } from "./aggregate.ts";
import { REQUESTS, summarizeSlots } from "./requests.ts";
import { asPattern, OF_SERVICE } from "./search.ts";
import { latest, MINUTE, since } from "./times.ts";

/**
 * The source decides which table measure reads and which other fields exist. A rule without a
 * service covers all of them.
 */
export type RuleQuery =
  | {
      source: "log";
      level?: LogLevel | undefined;
      contains?: string | undefined;
      service?: string | undefined;
    }
  | { source: "metric"; name: string; agg: Aggregation; service?: string | undefined }
  | { source: "apm"; measure: ServiceMeasure; service?: string | undefined };

interface Measured {
  service: string;
  name: string;
  duration: number;
  error: number;
}

/**
 * A typed array sorts by number, where a plain array would compare as text and put 100 before 20.
 * The result is fit for percentile, which needs ascending order.
 */
const durations = (requests: Measured[]) => Float64Array.from(requests, ({ duration }) => duration).sort();
const countErrors = (requests: Measured[]) => requests.reduce((sum, { error }) => sum + error, 0);

/** From its start up to, but not including, its end. */
export interface Period {
  from: number;
  until: number;
}
/** Each request is an object then: a busy hour has some 150,000. */
const MOST_MINUTES_EXACTLY = 60;
const last = (minutes: number): Period => ({ from: since(minutes), until: Date.now() });

export const createMeasure = (db: Database) => {
  // The parameters must stay in the order of the placeholders: those of REQUESTS first, then the
  // service.
  const readRequests = (tenant: string, { from, until }: Period, service = "") =>
    db.all<Measured>(
      `SELECT service, name, duration, error ${REQUESTS} AND ${OF_SERVICE}`,
      tenant,
      from,
      until,
      service,
    );
  // Sorted by time, then by id for points of the same moment, because the aggregation "last" takes
  // the final element.
  const readPoints = (tenant: string, name: string, { from, until }: Period, service = "") =>
    db
      .all<{ at: number; value: number; spread: string | null }>(
        `SELECT at, value, spread FROM points
         WHERE tenant = ? AND name = ? AND at >= ? AND at < ? AND ${OF_SERVICE} ORDER BY at, id`,
        tenant,
        name,
        from,
        until,
        service,
      )
      .map(({ spread, ...point }) => ({
        ...point,
        spread: spread === null ? null : (JSON.parse(spread) as Sample["spread"]),
      }));

  // Tells a service that has fallen silent from one that never sent anything. For logs it asks
  // only about the sender, not about the rule's level or text, so a rule for errors can yield zero
  // even if no error was ever logged.
  const hasSentBefore = (tenant: string, at: number, query: RuleQuery): boolean => {
    const { source, service = "" } = query;
    // Metrics are looked up among the points themselves, logs and requests in the counts per
    // minute. There the minute containing the given moment is left out: for 10:05:30, only minutes
    // up to 10:04 count. An empty service matches every name.
    const found =
      source === "metric"
        ? db.get(
            `SELECT 1 FROM points WHERE tenant = ? AND name = ? AND at < ? AND ${OF_SERVICE} LIMIT 1`,
            tenant,
            query.name,
            at,
            service,
          )
        : db.get(
            "SELECT 1 FROM counts WHERE tenant = ? AND kind = ? AND minute < ? AND ? COLLATE NOCASE IN ('', name) LIMIT 1",
            tenant,
            source === "log" ? "log" : "span",
            Math.floor(at / MINUTE),
            service,
          );
    return found !== undefined;
  };

  return {
    hasSentBefore,

    // Adds up the counts per minute instead of reading the telemetry itself. Both ends are whole
    // minutes and included, so the hour is approximate.
    countLastHour(tenant: string): ObsOverview["last_hour"] {
      const from = Math.floor(since(60) / MINUTE);
      const countOf = (kind: string) =>
        db.get<{ n: number }>(
          "SELECT coalesce(sum(n), 0) AS n FROM counts WHERE tenant = ? AND kind = ? AND minute BETWEEN ? AND ?",
          tenant,
          kind,
          from,
          Math.floor(latest() / MINUTE),
        )?.n ?? 0;
      return {
        logs: countOf("log"),
        spans: countOf("span"),
        metric_points: countOf("point"),
        error_logs: countOf("error_log"),
        error_spans: countOf("error_span"),
      };
    },

    // For points, the name in the counts is that of the metric, so this lists what arrived in the
    // last 24 hours.
    listMetrics: (tenant: string) =>
      db.all<{ name: string; points: number }>(
        `SELECT name, sum(n) AS points FROM counts WHERE tenant = ? AND kind = 'point' AND minute >= ?
         GROUP BY name ORDER BY name`,
        tenant,
        Math.floor(since(24 * 60) / MINUTE),
      ),

    queryMetric(
      tenant: string,
      query: {
        name: string;
        agg: Aggregation;
        minutes: number;
        service?: string | undefined;
        step_s: number;
      },
    ): MetricPoint[] {
      const period = last(query.minutes);
      const step = query.step_s * 1000;
      // Rounded up, so that the rest gets a step too: 60 minutes in steps of 420 seconds make 9,
      // the last one shorter. There is at least one.
      const steps = Math.max(1, Math.ceil((query.minutes * MINUTE) / step));
      const points = readPoints(tenant, query.name, period, query.service);
      // A point that falls past the last step because of rounding or timing is put into that step;
      // otherwise no element of the result would show it.
      const byStep = Map.groupBy(points, ({ at }) =>
        Math.min(steps - 1, Math.floor((at - period.from) / step)),
      );
      // Steps without points are kept and become null, for sums and counts as well, so the place
      // in the array always tells the time.
      return Array.from({ length: steps }, (_, index) => ({
        v: aggregate(byStep.get(index) ?? [], query.agg),
      }));
    },

    measureServices(tenant: string, minutes: number): ApmService[] {
      // Longer periods use the summarized slots. If these yield nothing usable, the requests are
      // read one by one after all.
      const counted = minutes > MOST_MINUTES_EXACTLY && summarizeSlots(db, tenant, since(minutes));
      if (counted) return counted;
      // A group exists only if it has a request, so the error rate below never divides by zero.
      const byService = Map.groupBy(readRequests(tenant, last(minutes)), ({ service }) => service);
      const services = [...byService].map(([service, requests]) => {
        // Sorted once for three percentiles. Of 20 requests, p50 is the 10th duration and p95 the
        // 19th.
        const times = durations(requests);
        return {
          service,
          rpm: requests.length / minutes,
          error_rate: (countErrors(requests) / requests.length) * 100,
          p50_ms: percentile(times, 0.5),
          p95_ms: percentile(times, 0.95),
          p99_ms: percentile(times, 0.99),
          operations: [...Map.groupBy(requests, ({ name }) => name)]
            .map(([name, own]) => ({
              name,
              requests: own.length,
              errors: countErrors(own),
              p95_ms: percentile(durations(own), 0.95),
            }))
            .sort((a, b) => b.requests - a.requests)
            .slice(0, 50),
        };
      });
      return services.sort((a, b) => b.rpm - a.rpm);
    },

    /** Null: nothing came that could be measured. An amount is zero once a service that used to send falls silent. */
    measure(tenant: string, period: Period, query: RuleQuery): number | null {
      const { service = "" } = query;
      // A function, so that the extra query runs only when nothing was found.
      const silence = () => (hasSentBefore(tenant, period.from, query) ? 0 : null);
      if (query.source === "metric") {
        const points = readPoints(tenant, query.name, period, service);
        // Without points, a count or sum can truthfully be zero, but an average, extreme or
        // percentile has no value and stays null.
        const isAmount = query.agg === "count" || query.agg === "sum";
        return points.length === 0 && isAmount ? silence() : aggregate(points, query.agg);
      }
      if (query.source === "log") {
        // Without a level or text in the rule, every log of debug or above counts. Levels are
        // compared by their place in LOG_LEVELS, so its order matters.
        const { level = "debug", contains = "" } = query;
        const found = db.get<{ matching: number | null }>(
          `SELECT sum(level >= ? AND (? = '' OR message LIKE ? ESCAPE '\\')) AS matching FROM logs
           WHERE tenant = ? AND at >= ? AND at < ? AND ${OF_SERVICE}`,
          LOG_LEVELS.indexOf(level),
          contains,
          asPattern(contains),
          tenant,
          period.from,
          period.until,
          service,
        );
        // The sum is null only if no log at all came in the period. Logs of which none match give
        // 0, which is kept as it is.
        return found?.matching ?? silence();
      }
      // Counted where they lie: a day may have millions.
      const requests = `${REQUESTS} AND ${OF_SERVICE}`;
      // Shared by both queries below, in the order of the placeholders; the second one adds the
      // offset.
      const those = [tenant, period.from, period.until, service];
      // Unlike sum, SQLite's total gives 0 rather than null when there are no rows.
      const { n, errors, duration } = db.get<{ n: number; errors: number; duration: number }>(
        `SELECT count(*) AS n, total(error) AS errors, total(duration) AS duration ${requests}`,
        ...those,
      ) ?? { n: 0, errors: 0, duration: 0 };
      // A count is 0 and not null when nothing came, hence the check for a falsy value here,
      // unlike for logs.
      if (query.measure === "requests") return n || silence();
      if (n === 0) return null;
      if (query.measure === "error_rate") return (errors / n) * 100;
      if (query.measure === "avg_ms") return duration / n;
      // The same rank that percentile takes: for 200 requests, 189 are skipped and the 190th
      // duration is read. This way the database does the sorting and only one row is returned.
      const place = Math.ceil(n * 0.95) - 1;
      const slow = db.get<{ duration: number }>(
        `SELECT duration ${requests} ORDER BY duration LIMIT 1 OFFSET ?`,
        ...those,
        place,
      );
      return slow?.duration ?? null;
    },
  };
};
