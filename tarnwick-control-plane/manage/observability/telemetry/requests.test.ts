/*
 * Sends spans as JSON deliveries into a store in memory and checks what it then tells of requests.
 * The first test holds a view over a day against one over an hour and against single measures,
 * then prunes everything. The second takes a request that began before the period and ended within
 * it. Both go in through take, so reading, storing and counting are tested together.
 */
import { expect, test } from "vitest";
import { dice } from "../../../../system/testing/dice.ts";
import { openTelemetryStore, type TelemetryStore } from "./store.ts";

const MINUTE = 60_000;
const SEED = 7;

function take(store: TelemetryStore, spans: object[]): void {
  const resource = { attributes: [{ key: "service.name", value: { stringValue: "shop" } }] };
  const body = new TextEncoder().encode(
    JSON.stringify({ resourceSpans: [{ resource, scopeSpans: [{ spans }] }] }),
  );
  store.take("t", { signal: "traces", body, isGzip: false, isJson: true });
}

test("a day of services is told as exactly as an hour of them, but for the last digits", () => {
  const random = dice(SEED);
  const store = openTelemetryStore(null);
  const now = Date.now();
  // The exponent is drawn and not the duration, so quick requests occur as well as slow ones.
  const durations = Array.from({ length: 2000 }, () => 2 ** (random.next() * 12));
  // The leading digit from `from` keeps the ids of two calls apart; a repeated span would be
  // ignored as sent again. The ends lie at most 49 minutes back, within the hour.
  const send = (from: number, times: readonly number[]) => {
    const spans = times.map((duration, index) => ({
      traceId: `${from}${index}`.padStart(32, "0"),
      spanId: `${from}${index}`.padStart(16, "0").slice(-16),
      name: index % 3 ? "GET /cart" : "POST /order",
      kind: 2,
      startTimeUnixNano: `${BigInt(now - (index % 50) * MINUTE) * 1_000_000n - BigInt(Math.round(duration * 1e6))}`,
      endTimeUnixNano: `${BigInt(now - (index % 50) * MINUTE) * 1_000_000n}`,
      status: { code: index % 10 === 0 ? 2 : 1 },
    }));
    take(store, spans);
  };
  // Two deliveries share the same slots, so the second must be added to stored counts. Their
  // errors are 70 and 130, 10 % of 2000.
  send(1, durations.slice(0, 700));
  send(2, durations.slice(700));

  const [exact] = store.measureServices("t", 60);
  const [counted] = store.measureServices("t", 24 * 60);
  expect(exact?.operations.map(({ requests }) => requests).reduce((a, b) => a + b)).toBe(2000);
  expect(counted?.error_rate).toBeCloseTo(exact?.error_rate ?? 0);
  expect(counted?.operations.map(({ name, requests, errors }) => [name, requests, errors])).toEqual(
    exact?.operations.map(({ name, requests, errors }) => [name, requests, errors]),
  );
  // One digit allows a deviation below 0.05, which leaves room for the steps in which durations
  // are counted.
  for (const share of ["p50_ms", "p95_ms", "p99_ms"] as const)
    expect((counted?.[share] ?? 0) / (exact?.[share] ?? 1), `${share}, seed ${SEED}`).toBeCloseTo(1, 1);
  // Some requests end at `now` itself, so the period reaches a millisecond further.
  const period = { from: now - 60 * MINUTE, until: now + 1 };
  const measure = (measure: "error_rate" | "p95_ms" | "avg_ms" | "requests") =>
    store.measure("t", period, { source: "apm", measure, service: "shop" });
  expect([measure("requests"), measure("error_rate"), measure("p95_ms")], "what alerts see").toEqual([
    2000,
    exact?.error_rate,
    exact?.p95_ms,
  ]);
  expect(measure("avg_ms")).toBeCloseTo(durations.reduce((a, b) => a + b) / 2000);
  // Twenty minutes ahead, the slot of ten minutes that is still running counts as old too. One
  // call is enough, as 2000 rows fit into one slice.
  store.prune("t", now + MINUTE * 20);
  expect(store.measureServices("t", 24 * 60)).toEqual([]);
});

test("a request counts when it ends, however long it took", () => {
  const store = openTelemetryStore(null);
  const now = Date.now();
  // Zeros are appended as text, because nanoseconds since 1970 are too large for an exact number.
  const [startTimeUnixNano, endTimeUnixNano] = [40, 1].map((ago) => `${now - ago * MINUTE}000000`);
  const ids = { traceId: "1".padStart(32, "0"), spanId: "1".padStart(16, "0") };
  take(store, [{ ...ids, name: "import", kind: 5, startTimeUnixNano, endTimeUnixNano, status: { code: 2 } }]);
  const period = { from: now - 5 * MINUTE, until: now };
  expect(store.measure("t", period, { source: "apm", measure: "requests" })).toBe(1);
  expect(store.measure("t", period, { source: "apm", measure: "error_rate" })).toBe(100);
  expect(store.measureServices("t", 5)).toMatchObject([{ service: "shop", error_rate: 100 }]);
});
