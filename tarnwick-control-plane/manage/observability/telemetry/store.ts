/** Telemetry in a database file of its own. Only the thread beside this file calls it. */
import { type Database, openDatabase } from "../../../shared/database.ts";
import { type Delivery, LEVELS, type Level, readDelivery, type SpanRow } from "./otlp.ts";

/** Rows lie in the order of time, so a search reads one stretch of the file and a deletion cuts one off. */
const tables = {
  group: "telemetry",
  steps: [
    `CREATE TABLE logs (
       tenant TEXT NOT NULL, at REAL NOT NULL, id INTEGER NOT NULL,
       level INTEGER NOT NULL, service TEXT NOT NULL, message TEXT NOT NULL, trace_id TEXT NOT NULL,
       PRIMARY KEY (tenant, at, id)
     ) WITHOUT ROWID;
     CREATE INDEX logs_by_trace ON logs (tenant, trace_id) WHERE trace_id <> '';
     CREATE TABLE spans (
       tenant TEXT NOT NULL, at REAL NOT NULL, trace_id TEXT NOT NULL, id TEXT NOT NULL,
       parent_id TEXT NOT NULL, duration REAL NOT NULL, service TEXT NOT NULL, name TEXT NOT NULL,
       error INTEGER NOT NULL, status_message TEXT NOT NULL, request INTEGER NOT NULL,
       PRIMARY KEY (tenant, at, trace_id, id)
     ) WITHOUT ROWID;
     CREATE INDEX spans_by_trace ON spans (tenant, trace_id, service);
     CREATE INDEX requests ON spans (tenant, at, service, name, duration, error) WHERE request = 1;
     CREATE TABLE traces (
       tenant TEXT NOT NULL, id TEXT NOT NULL, at REAL NOT NULL, ended_at REAL NOT NULL,
       service TEXT NOT NULL, name TEXT NOT NULL, has_root INTEGER NOT NULL,
       spans INTEGER NOT NULL, errors INTEGER NOT NULL,
       PRIMARY KEY (tenant, id)
     ) WITHOUT ROWID;
     CREATE INDEX traces_by_time ON traces (tenant, at);
     CREATE TABLE points (
       tenant TEXT NOT NULL, name TEXT NOT NULL, at REAL NOT NULL, id INTEGER NOT NULL,
       service TEXT NOT NULL, value REAL NOT NULL,
       PRIMARY KEY (tenant, name, at, id)
     ) WITHOUT ROWID;
     -- How much came in each minute, so that an overview counts minutes and not millions of rows
     CREATE TABLE counts (
       tenant TEXT NOT NULL, kind TEXT NOT NULL, name TEXT NOT NULL, minute INTEGER NOT NULL, n INTEGER NOT NULL,
       PRIMARY KEY (tenant, kind, minute, name)
     ) WITHOUT ROWID;`,
  ],
};

export const AGGREGATES = ["avg", "sum", "min", "max", "count", "p95", "last"] as const;
export type Aggregate = (typeof AGGREGATES)[number];
export const MEASURES = ["error_rate", "p95_ms", "avg_ms", "requests"] as const;

export type RuleQuery =
  | { source: "log"; level?: Level | undefined; contains?: string | undefined; service?: string | undefined }
  | { source: "metric"; name: string; agg: Aggregate; service?: string | undefined }
  | { source: "apm"; measure: (typeof MEASURES)[number]; service?: string | undefined };

const MINUTE = 60_000;
const SHOWN = 200;
/** Rows that one deletion takes, so that what arrives meanwhile waits for milliseconds only. */
const SLICE = 5000;

const since = (minutes: number) => Date.now() - minutes * MINUTE;
const iso = (at: number) => new Date(at).toISOString();
const asPattern = (text: string) => `%${text.replace(/[\\%_]/g, "\\$&")}%`;

interface LogFilter {
  minutes: number;
  service?: string | undefined;
  level?: Level | undefined;
  q?: string | undefined;
}
interface StoredLog {
  id: number;
  at: number;
  level: number;
  service: string;
  message: string;
  trace_id: string;
}
const toLog = ({ id, at, level, ...log }: StoredLog) => ({
  id: String(id),
  ts: iso(at),
  level: LEVELS[level] ?? "info",
  ...log,
});

interface Measured {
  service: string;
  name: string;
  duration: number;
  error: number;
}

/** `sorted` ascending and not empty. */
const percentile = (sorted: Float64Array, share: number): number =>
  sorted[Math.max(0, Math.ceil(sorted.length * share) - 1)] ?? 0;
const durations = (requests: Measured[]) => Float64Array.from(requests, ({ duration }) => duration).sort();
const countErrors = (requests: Measured[]) => requests.reduce((sum, { error }) => sum + error, 0);

function aggregate(values: number[], how: Aggregate): number | null {
  if (values.length === 0) return null;
  const sum = () => values.reduce((total, value) => total + value, 0);
  switch (how) {
    case "avg":
      return sum() / values.length;
    case "sum":
      return sum();
    case "min":
      return values.reduce((a, b) => Math.min(a, b));
    case "max":
      return values.reduce((a, b) => Math.max(a, b));
    case "count":
      return values.length;
    case "p95":
      return percentile(Float64Array.from(values).sort(), 0.95);
    case "last":
      return values.at(-1) ?? null;
  }
}

/** `file` null: in memory. */
export function openTelemetryStore(file: string | null) {
  const db = openDatabase(file, [tables]);
  // What a power cut takes of the last second is worth less than keeping up with the senders.
  db.run("PRAGMA synchronous = NORMAL");
  let lastId = Date.now() * 1000;

  const readRequests = (tenant: string, minutes: number, service = "") =>
    db.all<Measured>(
      `SELECT service, name, duration, error FROM spans INDEXED BY requests
       WHERE tenant = ? AND at >= ? AND request = 1 AND ? IN ('', service)`,
      tenant,
      since(minutes),
      service,
    );
  const readPoints = (tenant: string, name: string, from: number, service = "") =>
    db.all<{ at: number; value: number }>(
      "SELECT at, value FROM points WHERE tenant = ? AND name = ? AND at >= ? AND ? IN ('', service) ORDER BY at, id",
      tenant,
      name,
      from,
      service,
    );

  const hasSent = (tenant: string, kind: "log" | "span", service: string) =>
    db.get(
      "SELECT 1 FROM counts WHERE tenant = ? AND kind = ? AND ? IN ('', name) LIMIT 1",
      tenant,
      kind,
      service,
    ) !== undefined;

  return {
    take(tenant: string, delivery: Delivery): void {
      const { logs, spans, points } = readDelivery(delivery);
      const counts = new Map<string, { kind: string; name: string; minute: number; n: number }>();
      const count = (kind: string, at: number, name = "") => {
        const minute = Math.floor(at / MINUTE);
        const key = `${kind} ${minute} ${name}`;
        const found = counts.get(key);
        if (found) found.n++;
        else counts.set(key, { kind, name, minute, n: 1 });
      };
      db.transaction(() => {
        for (const { at, level, service, message, traceId } of logs) {
          db.run(
            "INSERT INTO logs VALUES (?, ?, ?, ?, ?, ?, ?)",
            tenant,
            at,
            ++lastId,
            level,
            service,
            message,
            traceId,
          );
          count("log", at, service);
          if (level >= LEVELS.indexOf("error")) count("error_log", at);
        }
        const fresh = spans.filter((span) => addSpan(db, tenant, span));
        for (const { at, service, isError } of fresh) {
          count("span", at, service);
          if (isError) count("error_span", at);
        }
        for (const part of Map.groupBy(fresh, ({ traceId }) => traceId).values())
          addToTrace(db, tenant, part);
        for (const { at, name, service, value } of points) {
          db.run("INSERT INTO points VALUES (?, ?, ?, ?, ?, ?)", tenant, name, at, ++lastId, service, value);
          count("point", at, name);
        }
        for (const { kind, name, minute, n } of counts.values()) {
          db.run(
            "INSERT INTO counts VALUES (?, ?, ?, ?, ?) ON CONFLICT DO UPDATE SET n = n + excluded.n",
            tenant,
            kind,
            name,
            minute,
            n,
          );
        }
      });
    },

    countLastHour(tenant: string) {
      const from = Math.floor(since(60) / MINUTE);
      const countOf = (kind: string) =>
        db.get<{ n: number }>(
          "SELECT coalesce(sum(n), 0) AS n FROM counts WHERE tenant = ? AND kind = ? AND minute >= ?",
          tenant,
          kind,
          from,
        )?.n ?? 0;
      return {
        logs: countOf("log"),
        spans: countOf("span"),
        metric_points: countOf("point"),
        error_logs: countOf("error_log"),
        error_spans: countOf("error_span"),
      };
    },

    listMetrics: (tenant: string) =>
      db.all<{ name: string; points: number }>(
        `SELECT name, sum(n) AS points FROM counts WHERE tenant = ? AND kind = 'point' AND minute >= ?
         GROUP BY name ORDER BY name`,
        tenant,
        Math.floor(since(24 * 60) / MINUTE),
      ),

    queryMetric(
      tenant: string,
      query: { name: string; agg: Aggregate; minutes: number; service?: string | undefined; step_s: number },
    ) {
      const from = since(query.minutes);
      const step = query.step_s * 1000;
      const steps = Math.max(1, Math.ceil((query.minutes * MINUTE) / step));
      const points = readPoints(tenant, query.name, from, query.service);
      const byStep = Map.groupBy(points, ({ at }) => Math.min(steps - 1, Math.floor((at - from) / step)));
      return Array.from({ length: steps }, (_, index) => ({
        v: aggregate(
          (byStep.get(index) ?? []).map(({ value }) => value),
          query.agg,
        ),
      }));
    },

    searchLogs: (tenant: string, { minutes, service = "", level = "debug", q = "" }: LogFilter) =>
      db
        .all<StoredLog>(
          `SELECT id, at, level, service, message, trace_id FROM logs
           WHERE tenant = ? AND at >= ? AND level >= ? AND ? IN ('', service)
             AND (? = '' OR message LIKE ? ESCAPE '\\') ORDER BY at DESC, id DESC LIMIT ${SHOWN}`,
          tenant,
          since(minutes),
          LEVELS.indexOf(level),
          service,
          q,
          asPattern(q),
        )
        .map(toLog),

    listTraces: (tenant: string, filter: { minutes: number; service: string; onlyErrors: boolean }) =>
      db
        .all<{
          trace_id: string;
          at: number;
          service: string;
          name: string;
          spans: number;
          errors: number;
          duration_ms: number;
        }>(
          `SELECT id AS trace_id, at, service, name, spans, errors, ended_at - at AS duration_ms FROM traces t
           WHERE tenant = ? AND at >= ? AND errors >= ? AND (? = '' OR EXISTS
             (SELECT 1 FROM spans s WHERE s.tenant = t.tenant AND s.trace_id = t.id AND s.service = ?))
           ORDER BY at DESC LIMIT ${SHOWN}`,
          tenant,
          since(filter.minutes),
          Number(filter.onlyErrors),
          filter.service,
          filter.service,
        )
        .map(({ at, duration_ms, ...trace }) => ({
          ...trace,
          start_at: iso(at),
          duration_ms: round(duration_ms),
        })),

    readTrace: (tenant: string, id: string) => ({
      spans: db
        .all<{
          span_id: string;
          parent_id: string;
          at: number;
          duration: number;
          service: string;
          name: string;
          error: number;
          status_message: string;
        }>(
          `SELECT id AS span_id, parent_id, at, duration, service, name, error, status_message FROM spans
           WHERE tenant = ? AND trace_id = ? ORDER BY at LIMIT 20000`,
          tenant,
          id,
        )
        .map(({ parent_id, at, duration, error, ...span }) => ({
          ...span,
          parent_span_id: parent_id || null,
          start_at: iso(at),
          duration_ms: round(duration),
          error: error === 1,
        })),
      logs: id
        ? db
            .all<StoredLog>(
              `SELECT id, at, level, service, message, trace_id FROM logs
               WHERE tenant = ? AND trace_id = ? AND trace_id <> '' ORDER BY at, id LIMIT 1000`,
              tenant,
              id,
            )
            .map(toLog)
        : [],
    }),

    measureServices(tenant: string, minutes: number) {
      const byService = Map.groupBy(readRequests(tenant, minutes), ({ service }) => service);
      const services = [...byService].map(([service, requests]) => {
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

    /** Null: nothing came that could be measured. A count is zero once a service that used to send falls silent. */
    measure(tenant: string, minutes: number, query: RuleQuery): number | null {
      const { service = "" } = query;
      if (query.source === "metric") {
        const values = readPoints(tenant, query.name, since(minutes), service).map(({ value }) => value);
        if (values.length === 0 && query.agg === "count") {
          const earlier = db.get(
            "SELECT 1 FROM points WHERE tenant = ? AND name = ? AND ? IN ('', service) LIMIT 1",
            tenant,
            query.name,
            service,
          );
          return earlier ? 0 : null;
        }
        return aggregate(values, query.agg);
      }
      if (query.source === "log") {
        const { level = "debug", contains = "" } = query;
        const found = db.get<{ matching: number | null }>(
          `SELECT sum(level >= ? AND (? = '' OR message LIKE ? ESCAPE '\\')) AS matching FROM logs
           WHERE tenant = ? AND at >= ? AND ? IN ('', service)`,
          LEVELS.indexOf(level),
          contains,
          asPattern(contains),
          tenant,
          since(minutes),
          service,
        );
        return found?.matching ?? (hasSent(tenant, "log", service) ? 0 : null);
      }
      const requests = readRequests(tenant, minutes, service);
      if (requests.length === 0)
        return query.measure === "requests" && hasSent(tenant, "span", service) ? 0 : null;
      if (query.measure === "requests") return requests.length;
      if (query.measure === "error_rate") return (countErrors(requests) / requests.length) * 100;
      return aggregate(
        requests.map(({ duration }) => duration),
        query.measure === "p95_ms" ? "p95" : "avg",
      );
    },

    /** Deletes one slice of what is older; answers whether there may be more. */
    prune(tenant: string, before: number): boolean {
      const cut = (table: string, where: string, ...values: string[]) => {
        const last = db.get<{ at: number }>(
          `SELECT at FROM ${table} WHERE ${where} AND at < ? ORDER BY at LIMIT 1 OFFSET ${SLICE}`,
          ...values,
          before,
        );
        db.run(`DELETE FROM ${table} WHERE ${where} AND at < ?`, ...values, last ? last.at + 0.001 : before);
        return last !== undefined;
      };
      return db.transaction(() => {
        const more = ["logs", "spans", "traces"].map((table) => cut(table, "tenant = ?", tenant));
        if (more.includes(true)) return true;
        const minute = Math.floor(before / MINUTE);
        const old = db.get<{ name: string }>(
          "SELECT name FROM counts WHERE tenant = ? AND kind = 'point' AND minute < ? LIMIT 1",
          tenant,
          minute,
        );
        if (old) {
          if (!cut("points", "tenant = ? AND name = ?", tenant, old.name)) {
            db.run(
              "DELETE FROM counts WHERE tenant = ? AND kind = 'point' AND minute < ? AND name = ?",
              tenant,
              minute,
              old.name,
            );
          }
          return true;
        }
        for (const kind of ["log", "error_log", "span", "error_span"])
          db.run("DELETE FROM counts WHERE tenant = ? AND kind = ? AND minute < ?", tenant, kind, minute);
        return false;
      });
    },
  };
}

export type TelemetryStore = ReturnType<typeof openTelemetryStore>;

const round = (ms: number) => Math.round(ms * 1000) / 1000;

/** Answers whether it is new: a sender that got no answer sends again. */
const addSpan = (db: Database, tenant: string, span: SpanRow): boolean =>
  db.run(
    "INSERT OR IGNORE INTO spans VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)",
    tenant,
    span.at,
    span.traceId,
    span.id,
    span.parentId,
    span.duration,
    span.service,
    span.name,
    Number(span.isError),
    span.statusMessage,
    Number(span.isRequest),
  ) === 1;

/** The spans of a trace arrive from several services, in any order. */
function addToTrace(db: Database, tenant: string, spans: SpanRow[]): void {
  const first = spans.reduce((a, b) => (b.at < a.at ? b : a));
  const root = spans.find(({ parentId }) => !parentId);
  const { traceId, service, name } = root ?? first;
  db.run(
    `INSERT INTO traces VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO UPDATE SET
       service = iif(excluded.has_root > has_root OR (has_root = 0 AND excluded.at < at), excluded.service, service),
       name = iif(excluded.has_root > has_root OR (has_root = 0 AND excluded.at < at), excluded.name, name),
       has_root = max(has_root, excluded.has_root), at = min(at, excluded.at),
       ended_at = max(ended_at, excluded.ended_at), spans = spans + excluded.spans, errors = errors + excluded.errors`,
    tenant,
    traceId,
    first.at,
    spans.reduce((end, { at, duration }) => Math.max(end, at + duration), 0),
    service,
    name,
    Number(root !== undefined),
    spans.length,
    spans.filter(({ isError }) => isError).length,
  );
}
