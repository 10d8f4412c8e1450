/** Requests counted as they come, with how long they took: views over hours and days read these, not each request. */
import type { ApmService } from "../../../../src/lib/manage/observability.ts";
import type { Database } from "../../../shared/database.ts";
import type { SpanRow } from "./otlp.ts";
import { latest, MINUTE } from "./times.ts";

const SLOT = 10 * MINUTE;
export const slotOf = (at: number): number => Math.floor(at / SLOT);

/** Steps of 5 %: a percentile is right to 2.5 %. */
const STEP = Math.log(1.05);
/** In milliseconds; what is quicker counts as this. */
const SHORTEST = 0.01;
const stepOf = (duration: number): number => Math.round(Math.log(Math.max(duration, SHORTEST)) / STEP);

/**
 * Of a tenant, from one time up to another. Nobody hears of a request before its end, so that is when it counts: by
 * its beginning, a long one would lie in a past that was looked at already.
 */
export const REQUESTS = `FROM spans INDEXED BY requests
  WHERE tenant = ? AND at + duration >= ? AND at + duration < ? AND request = 1`;

export const requestsByEnd = `DROP INDEX requests;
  CREATE INDEX requests ON spans (tenant, at + duration, service, name, duration, error) WHERE request = 1;`;

/** How many requests took how many steps. */
type Times = Record<string, number>;

export const requestsTable = `CREATE TABLE requests_in_slots (
    tenant TEXT NOT NULL, slot INTEGER NOT NULL, service TEXT NOT NULL, name TEXT NOT NULL,
    errors INTEGER NOT NULL, times TEXT NOT NULL,
    PRIMARY KEY (tenant, slot, service, name)
  ) WITHOUT ROWID;`;

function addTimes(to: Times, from: Times): void {
  for (const [step, count] of Object.entries(from)) to[step] = (to[step] ?? 0) + count;
}

export function countRequests(db: Database, tenant: string, spans: readonly SpanRow[]): void {
  const groups = Map.groupBy(
    spans.filter(({ isRequest }) => isRequest),
    ({ at, duration, service, name }) => JSON.stringify([slotOf(at + duration), service, name]),
  );
  for (const [key, group] of groups) {
    const [slot, service, name] = JSON.parse(key) as [number, string, string];
    const times: Times = {};
    for (const { duration } of group) addTimes(times, { [stepOf(duration)]: 1 });
    const known = db.get<{ times: string }>(
      "SELECT times FROM requests_in_slots WHERE tenant = ? AND slot = ? AND service = ? AND name = ?",
      tenant,
      slot,
      service,
      name,
    );
    if (known) addTimes(times, JSON.parse(known.times) as Times);
    db.run(
      `INSERT INTO requests_in_slots VALUES (?, ?, ?, ?, ?, ?)
       ON CONFLICT DO UPDATE SET errors = errors + excluded.errors, times = excluded.times`,
      tenant,
      slot,
      service,
      name,
      group.filter(({ isError }) => isError).length,
      JSON.stringify(times),
    );
  }
}

const sum = (times: Times) => Object.values(times).reduce((total, count) => total + count, 0);

function percentile(times: Times, share: number): number {
  let left = Math.ceil(sum(times) * share);
  for (const [step, count] of Object.entries(times).sort(([a], [b]) => Number(a) - Number(b))) {
    left -= count;
    if (left <= 0) return Number(Math.exp(Number(step) * STEP).toPrecision(3));
  }
  return 0;
}

const MOST_OPERATIONS = 50;

/** Null where requests of the period came before they were counted. */
export function summarizeSlots(db: Database, tenant: string, from: number): ApmService[] | null {
  const first = db.get<{ slot: number | null }>(
    "SELECT min(slot) AS slot FROM requests_in_slots WHERE tenant = ?",
    tenant,
  );
  const uncounted = db.get(
    `SELECT 1 ${REQUESTS} LIMIT 1`,
    tenant,
    from,
    (first?.slot ?? Number.POSITIVE_INFINITY) * SLOT,
  );
  if (uncounted) return null;
  // One after another: all of them together would take hundreds of megabytes.
  const rowsOf = (slot: number) =>
    db.all<{ service: string; name: string; errors: number; times: string }>(
      "SELECT service, name, errors, times FROM requests_in_slots WHERE tenant = ? AND slot = ?",
      tenant,
      slot,
    );
  const minutes = (Date.now() - slotOf(from) * SLOT) / MINUTE;
  const services = new Map<string, Map<string, { errors: number; times: Times }>>();
  for (let slot = slotOf(from); slot <= slotOf(latest()); slot++)
    for (const { service, name, errors, times } of rowsOf(slot)) {
      const operations = services.get(service) ?? new Map<string, { errors: number; times: Times }>();
      services.set(service, operations);
      const known = operations.get(name) ?? { errors: 0, times: {} };
      operations.set(name, known);
      known.errors += errors;
      addTimes(known.times, JSON.parse(times) as Times);
    }
  return [...services]
    .map(([service, operations]) => {
      const all: Times = {};
      for (const { times } of operations.values()) addTimes(all, times);
      const requests = sum(all);
      const errors = [...operations.values()].reduce((total, one) => total + one.errors, 0);
      return {
        service,
        rpm: requests / minutes,
        error_rate: (errors / requests) * 100,
        p50_ms: percentile(all, 0.5),
        p95_ms: percentile(all, 0.95),
        p99_ms: percentile(all, 0.99),
        operations: [...operations]
          .map(([name, { errors, times }]) => ({
            name,
            requests: sum(times),
            errors,
            p95_ms: percentile(times, 0.95),
          }))
          .sort((a, b) => b.requests - a.requests)
          .slice(0, MOST_OPERATIONS),
      };
    })
    .sort((a, b) => b.rpm - a.rpm);
}
