/** Finds single logs and traces again. */
import {
  LOG_LEVELS,
  type LogLevel,
  type LogRecord,
  type Trace,
  type TraceSummary,
} from "../../../../src/lib/manage/observability.ts";
import type { Database } from "../../../shared/database.ts";
import { latest, MINUTE, since } from "./times.ts";

const SHOWN = 200;
const iso = (at: number) => new Date(at).toISOString();
/**
 * Keeps three decimals: 1.23456 becomes 1.235.
 */
const round = (ms: number) => Math.round(ms * 1000) / 1000;
/** People write a service as they speak of it: a rule for "Checkout" must not stay silent about "checkout". */
export const OF_SERVICE = "? COLLATE NOCASE IN ('', service)";
/**
 * Finds the text anywhere, with its own wildcards taken literally: 50% becomes %50\%%. The query
 * must name the backslash in ESCAPE, or these marks would not work.
 */
export const asPattern = (text: string) => `%${text.replace(/[\\%_]/g, "\\$&")}%`;

/**
 * What is left out does not narrow the search; `level` is the lowest one shown, not the only one.
 */
interface LogFilter {
  minutes: number;
  service?: string | undefined;
  level?: LogLevel | undefined;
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
/**
 * Service, message and trace id pass through unchanged; a level without a name is shown as "info".
 */
const toLog = ({ id, at, level, ...log }: StoredLog): LogRecord => ({
  id: String(id),
  ts: iso(at),
  level: LOG_LEVELS[level] ?? "info",
  ...log,
});

/**
 * After this, nothing came from the service: for a name that is typed half, all of the period would be read in vain.
 */
function lastSent(
  db: Database,
  tenant: string,
  { kind, service, minutes }: { kind: "log" | "span"; service: string; minutes: number },
): number {
  if (!service) return latest();
  // Counts hold one row per minute and service, so this finds the end without touching the logs or
  // spans themselves.
  const last = db.get<{ minute: number }>(
    `SELECT minute FROM counts WHERE tenant = ? AND kind = ? AND minute >= ? AND name = ? COLLATE NOCASE
     ORDER BY minute DESC LIMIT 1`,
    tenant,
    kind,
    Math.floor(since(minutes) / MINUTE),
    service,
  );
  // The end of that minute, so that its rows are still included: minute 100 gives 6,060,000. Zero
  // lies before the start of the period, so the BETWEEN of the caller finds nothing.
  return last ? (last.minute + 1) * MINUTE : 0;
}

export const createSearch = (db: Database) => ({
  // An empty service or text switches its own condition off inside the query, so one statement
  // serves every mix of filters. Of logs with the same time, the one stored last comes first.
  searchLogs: (tenant: string, { minutes, service = "", level = "debug", q = "" }: LogFilter) =>
    db
      .all<StoredLog>(
        `SELECT id, at, level, service, message, trace_id FROM logs
           WHERE tenant = ? AND at BETWEEN ? AND ? AND level >= ? AND ${OF_SERVICE}
             AND (? = '' OR message LIKE ? ESCAPE '\\') ORDER BY at DESC, id DESC LIMIT ${SHOWN}`,
        tenant,
        since(minutes),
        lastSent(db, tenant, { kind: "log", service, minutes }),
        LOG_LEVELS.indexOf(level),
        service,
        q,
        asPattern(q),
      )
      .map(toLog),

  // A trace matches when any of its spans is of the service, not just the one it is named after.
  // Spans are counted by their end and traces compared by their start; as a trace starts no later
  // than its spans end, the bound from lastSent loses none. `onlyErrors` becomes the least number
  // of errors, 1 or 0.
  listTraces: (
    tenant: string,
    filter: { minutes: number; service: string; onlyErrors: boolean },
  ): TraceSummary[] =>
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
           WHERE tenant = ? AND at BETWEEN ? AND ? AND errors >= ? AND (? = '' OR EXISTS
             (SELECT 1 FROM spans s WHERE s.tenant = t.tenant AND s.trace_id = t.id AND s.service = ? COLLATE NOCASE))
           ORDER BY at DESC LIMIT ${SHOWN}`,
        tenant,
        since(filter.minutes),
        lastSent(db, tenant, { kind: "span", ...filter }),
        Number(filter.onlyErrors),
        filter.service,
        filter.service,
      )
      .map(({ at, duration_ms, ...trace }) => ({
        ...trace,
        start_at: iso(at),
        duration_ms: round(duration_ms),
      })),

  // An unknown id gives two empty lists. Logs are left out for an empty id, since that is what
  // logs without a trace carry. Their query repeats the condition of the partial index
  // logs_by_trace, without which SQLite could not use it for a bound id.
  readTrace: (tenant: string, id: string): Trace => ({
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
});
