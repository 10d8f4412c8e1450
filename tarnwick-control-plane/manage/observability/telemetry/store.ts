/** Telemetry in a database file of its own. Only the thread beside this file calls it. */
import { LOG_LEVELS } from "../../../../src/lib/manage/observability.ts";
import { type Database, openDatabase } from "../../../shared/database.ts";
import { createMeasure } from "./measure.ts";
import { type Delivery, readDelivery, type SpanRow } from "./otlp.ts";
import { createPrune } from "./prune.ts";
import { countRequests, requestsByEnd, requestsTable } from "./requests.ts";
import { createSearch } from "./search.ts";
import { MINUTE, settle } from "./times.ts";
import { takeDifferences } from "./totals.ts";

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
    `-- Of distributions, whose value is their mean
     ALTER TABLE points ADD COLUMN spread TEXT;
     CREATE TABLE totals (
       tenant TEXT NOT NULL, sender TEXT NOT NULL, series TEXT NOT NULL, since REAL NOT NULL,
       at REAL NOT NULL, seen REAL NOT NULL, amount TEXT NOT NULL,
       PRIMARY KEY (tenant, sender, series, since)
     ) WITHOUT ROWID;`,
    requestsTable,
    `-- Between its last two deliveries
     ALTER TABLE totals ADD COLUMN pause REAL;`,
    requestsByEnd,
  ],
};

/** `file` null: in memory. */
export function openTelemetryStore(file: string | null) {
  const db = openDatabase(file, [tables], { isExpendable: true });
  // What a power cut takes of the last second is worth less than keeping up with the senders.
  db.get("PRAGMA synchronous = NORMAL");
  // The parts share one connection and become one object, so their method names must differ: a
  // later one would replace an earlier one.
  return { take: createTake(db), ...createSearch(db), ...createMeasure(db), ...createPrune(db) };
}
export type TelemetryStore = ReturnType<typeof openTelemetryStore>;

function createTake(db: Database) {
  // Shared by logs and points, and part of their keys, so rows of the same time stay apart.
  // Starting from the clock times 1000 puts it above earlier ids after a restart, as long as fewer
  // than 1000 rows came per millisecond on average and the clock was not set back.
  let lastId = Date.now() * 1000;

  // Reads the delivery before the transaction begins, so a broken one writes nothing. Rows, traces
  // and counts are then written in the same transaction, because views and pruning rely on the
  // counts matching the rows.
  return (tenant: string, delivery: Delivery): void => {
    const { logs, spans, readings } = readDelivery(delivery);
    // One moment for the whole delivery, so its rows are settled against the same clock.
    const now = Date.now();
    // Gathered first, so that a thousand logs of one service and minute cost one write here and
    // not a thousand.
    const counts = new Map<string, { kind: string; name: string; minute: number; n: number }>();
    const count = (kind: string, at: number, name = "") => {
      const minute = Math.floor(at / MINUTE);
      // The name comes last because it may contain spaces; the kind and the minute do not.
      const key = `${kind} ${minute} ${name}`;
      const found = counts.get(key);
      if (found) found.n++;
      else counts.set(key, { kind, name, minute, n: 1 });
    };
    db.transaction(() => {
      for (const { at: sentAt, level, service, message, traceId } of logs) {
        // The settled time is both stored and counted: lastSent derives the end of a search from
        // the counts, and would miss rows if the two differed.
        const at = settle(sentAt, now);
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
        // Counts the levels from "error" upwards, without a name, so for the services of a tenant
        // together.
        if (level >= LOG_LEVELS.indexOf("error")) count("error_log", at);
      }
      // Holds the new spans only, so a delivery that is sent again does not count its requests
      // twice.
      const added: SpanRow[] = [];
      // Grouped by trace, as settleTrace moves a trace as a whole and addToTrace writes one row
      // for the spans it gets.
      for (const part of Map.groupBy(spans, ({ traceId }) => traceId).values()) {
        // The filter does the inserting: addSpan writes the span and keeps it in the list if it
        // was not there yet.
        const fresh = settleTrace(part, now).filter((span) => addSpan(db, tenant, span));
        // addToTrace needs at least one span, since it looks for the earliest without a starting
        // value.
        if (fresh.length > 0) addToTrace(db, tenant, fresh);
        added.push(...fresh);
        for (const { at, duration, service, isError } of fresh) {
          // Counted by its end, as requests are, and not by the time in its row.
          count("span", at + duration, service);
          if (isError) count("error_span", at + duration);
        }
      }
      // Called once after the loop, so requests of different traces that share slot, service and
      // name are merged into one write.
      countRequests(db, tenant, added);
      for (const reading of takeDifferences(db, tenant, readings, now)) {
        // A distribution is stored as its mean: a sum of 30 over 4 values gives 7.5, and the
        // spread beside it keeps the count that leads back to the sum. A single number is stored
        // as it is, with a null spread.
        const { name, service, sum, spread } = reading;
        const at = settle(reading.at, now);
        db.run(
          "INSERT INTO points (tenant, name, at, id, service, value, spread) VALUES (?, ?, ?, ?, ?, ?, ?)",
          tenant,
          name,
          at,
          ++lastId,
          service,
          spread ? sum / spread.count : sum,
          spread && JSON.stringify(spread),
        );
        // Here the name is that of the metric. cutPoints finds old metrics through these rows, so
        // a point without its count could stay behind.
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
  };
}

/** Its steps keep their distances. */
function settleTrace(spans: SpanRow[], now: number): SpanRow[] {
  // The latest end in the trace, which need not belong to the span that began last.
  const last = spans.reduce((last, { at, duration }) => Math.max(last, at + duration), 0);
  // How far settle moves the end back. If 1000 became 400, each start would lose 600, and
  // durations and gaps would stay as they were.
  const ahead = last - settle(last, now);
  return ahead > 0 ? spans.map((span) => ({ ...span, at: span.at - ahead })) : spans;
}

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
  // Gives the trace its start, and its name as long as no root is among these spans.
  const first = spans.reduce((a, b) => (b.at < a.at ? b : a));
  const root = spans.find(({ parentId }) => !parentId);
  const { traceId, service, name } = root ?? first;
  // The conditions see the row as it was before the update. If a child that began at 200 named the
  // trace, a root arriving later takes over, as 1 > 0; after that, even an earlier child changes
  // the start but not the name. Without a root, the earliest span names it. The sums stay right
  // because the caller passes new spans only.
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
