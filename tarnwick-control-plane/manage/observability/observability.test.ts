/*
 * Drives the whole path of telemetry through a running control plane: deliveries over HTTP,
 * searches and charts, alert rules, incidents, paging and retention. The tests share one server,
 * one team and one database, and rules made by one test go on being checked in the next, so each
 * uses service and rule names of its own. Time passes in two ways: passMinutes makes jobs due,
 * while samples are dated back to place them in a rule's window. The order of the tests matters,
 * because the minutes they pass count upwards through the document. A few tests at the end call
 * the rotation and counter functions directly, without the server.
 */
import { gzipSync } from "node:zlib";
import { SeverityNumber } from "@opentelemetry/api-logs";
import { OTLPLogExporter } from "@opentelemetry/exporter-logs-otlp-proto";
import { OTLPMetricExporter } from "@opentelemetry/exporter-metrics-otlp-proto";
import { OTLPTraceExporter } from "@opentelemetry/exporter-trace-otlp-proto";
import { CompressionAlgorithm } from "@opentelemetry/otlp-exporter-base";
import { resourceFromAttributes } from "@opentelemetry/resources";
import { LoggerProvider, SimpleLogRecordProcessor } from "@opentelemetry/sdk-logs";
import {
  AggregationTemporality,
  AggregationType,
  MeterProvider,
  PeriodicExportingMetricReader,
} from "@opentelemetry/sdk-metrics";
import { BasicTracerProvider, SimpleSpanProcessor } from "@opentelemetry/sdk-trace-base";
import { beforeAll, describe, expect, onTestFinished, test, vi } from "vitest";
import { holdRequest } from "../../testing/heldRequest.ts";
import { startTeam } from "../../testing/team.ts";
import type { TestAccount } from "../../testing/testControlPlane.ts";
import { listShifts, nextInRotation, onCallAt, type Rotation } from "./schedules.ts";
import { difference } from "./telemetry/readings.ts";

/**
 * Ada acts as the owner throughout: she makes the keys, rules and rotations. Bob is the second
 * member, to be paged.
 */
const { cloud, ada, bob } = await startTeam("Ada", "Bob");
let key: string;
beforeAll(async () => {
  key = await newKey(ada);
});

const BASE = "/v1/manage/observability";
const get = <T>(path: string, who = ada) => who.json<T>(BASE + path);
const newKey = async (who: TestAccount) =>
  (await who.json<{ key: string }>(`${BASE}/keys`, { name: "Collector" })).key;

/**
 * The caller's headers are spread last, so a test can replace the shared key or the content type.
 * The response comes back unchecked, because several tests want a refusal.
 */
const deliver = (
  signal: string,
  body: string | Uint8Array<ArrayBuffer>,
  headers: Record<string, string> = {},
) =>
  fetch(`${cloud.url}/v1/obs/otlp/v1/${signal}`, {
    method: "POST",
    headers: { authorization: `Bearer ${key}`, "content-type": "application/json", ...headers },
    body,
  });
/**
 * Appending six zeros turns milliseconds into the nanoseconds that OTLP expects, as text, since
 * such numbers exceed what a JavaScript number holds exactly. Each message is dated one
 * millisecond before the one ahead of it. Severity number 17 is read back as level "error".
 */
const logsOf = (service: string, messages: string[], at = Date.now()) =>
  JSON.stringify({
    resourceLogs: [
      {
        resource: { attributes: [{ key: "service.name", value: { stringValue: service } }] },
        scopeLogs: [
          {
            logRecords: messages.map((message, index) => ({
              timeUnixNano: `${at - index}000000`,
              severityNumber: 17,
              body: { stringValue: message },
              traceId: "5b8efff798038103d269b633813fc60c",
            })),
          },
        ],
      },
    ],
  });

// Uses the real exporters with gzip and protobuf, so it also covers the encoding that the
// handwritten JSON of the other tests leaves out.
test("the official exporters deliver logs, traces and metrics, and each is found again", async () => {
  const to = (signal: string) => ({
    url: `${cloud.url}/v1/obs/otlp/v1/${signal}`,
    headers: { Authorization: `Bearer ${key}` },
    compression: CompressionAlgorithm.GZIP,
  });
  const resource = resourceFromAttributes({ "service.name": "shop" });
  const logs = new LoggerProvider({
    resource,
    processors: [new SimpleLogRecordProcessor(new OTLPLogExporter(to("logs")))],
  });
  logs.getLogger("t").emit({ severityNumber: SeverityNumber.WARN, body: "100% of the cards refused" });
  const traces = new BasicTracerProvider({
    resource,
    spanProcessors: [new SimpleSpanProcessor(new OTLPTraceExporter(to("traces")))],
  });
  // Kind 1 is a server span in the JavaScript API, whereas the wire format used further down
  // numbers it 2. Status code 2 marks an error.
  const span = traces.getTracer("t").startSpan("GET /cart", { kind: 1 });
  span.setStatus({ code: 2, message: "no cart" });
  span.end();
  const metrics = new MeterProvider({
    resource,
    readers: [new PeriodicExportingMetricReader({ exporter: new OTLPMetricExporter(to("metrics")) })],
  });
  metrics.getMeter("t").createCounter("orders").add(3);
  metrics.getMeter("t").createHistogram("basket").record(5);
  // All data must have been delivered before the first search, so flushing is awaited before the
  // providers are shut down.
  await Promise.all([logs.forceFlush(), traces.forceFlush(), metrics.forceFlush()]);
  await Promise.all([logs.shutdown(), traces.shutdown(), metrics.shutdown()]);

  // The search text decodes to "100% OF": the percent sign has to match literally, not as a
  // wildcard, and the case must not matter. The log was written outside a span, hence its empty
  // trace_id.
  const found = await get<{ logs: object[] }>("/logs?minutes=60&level=warn&q=100%25%20OF");
  expect(found.logs).toMatchObject([
    { level: "warn", service: "shop", message: "100% of the cards refused", trace_id: "" },
  ]);
  // A level is a lower limit: the warning is found by "warn" above, but not by "error".
  expect((await get<{ logs: object[] }>("/logs?level=error&service=shop")).logs).toEqual([]);

  const trace_id = span.spanContext().traceId;
  const list = await get<{ traces: object[] }>("/traces?minutes=60&service=shop&errors_only=true");
  expect(list.traces).toMatchObject([{ trace_id, service: "shop", name: "GET /cart", spans: 1, errors: 1 }]);
  expect(await get(`/traces/${trace_id}`)).toMatchObject({
    spans: [{ parent_span_id: null, error: true, status_message: "no cart" }],
  });
  expect(await get("/apm?minutes=60")).toMatchObject({
    services: [{ service: "shop", error_rate: 100, operations: [{ name: "GET /cart", requests: 1 }] }],
  });

  const { metrics: names } = await get<{ metrics: { name: string }[] }>("/metrics");
  // The names come back in alphabetical order, though "orders" was created first.
  expect(names.map(({ name }) => name)).toEqual(["basket", "orders"]);
  const { points } = await get<{ points: { v: number | null }[] }>(
    "/metrics/query?name=orders&agg=max&minutes=15&step_s=60",
  );
  // Fifteen minutes in steps of 60 seconds make 15 points. A step in which nothing arrived holds
  // null, not 0, so the first value has to be looked for.
  expect(points).toHaveLength(15);
  expect(points.map(({ v }) => v).filter((v) => v !== null)[0]).toBe(3);
  expect(points[0]).toEqual({ v: null });
  expect(await get("/overview")).toMatchObject({ has_keys: true, last_hour: { spans: 1, error_spans: 1 } });
});

// The same measurements are sent in three forms and must give the same answers, within what
// buckets can tell. For running totals the server has to work out the differences itself.
describe.each([
  ["totals since the start", AggregationTemporality.CUMULATIVE, AggregationType.DEFAULT],
  ["totals in buckets that grow", AggregationTemporality.CUMULATIVE, AggregationType.EXPONENTIAL_HISTOGRAM],
  ["what came since the last delivery", AggregationTemporality.DELTA, AggregationType.DEFAULT],
] as const)("of a sender of %s", (_name, temporalityPreference, aggregation) => {
  // A service name for each form keeps the three series apart, as the metrics are named alike.
  const service = `measured-${temporalityPreference}-${aggregation}`;
  beforeAll(async () => {
    const exporter = new OTLPMetricExporter({
      url: `${cloud.url}/v1/obs/otlp/v1/metrics`,
      headers: { Authorization: `Bearer ${key}` },
      temporalityPreference,
    });
    const metrics = new MeterProvider({
      resource: resourceFromAttributes({ "service.name": service }),
      readers: [new PeriodicExportingMetricReader({ exporter })],
      views: [{ instrumentName: "wait", aggregation: { type: aggregation } }],
    });
    const meter = metrics.getMeter("t");
    const [jobs, queue, wait] = [
      meter.createCounter("jobs"),
      meter.createUpDownCounter("queue"),
      meter.createHistogram("wait"),
    ];
    // Each round ends with a flush and so becomes a delivery of its own; sent together, the rounds
    // would leave no differences to work out. The columns are jobs added, change of the queue,
    // number of waits and their length in milliseconds.
    for (const [added, waiting, calls, ms] of [
      [3, 5, 1000, 10],
      [4, -3, 40, 2000],
      [5, 1, 60, 2000],
    ] as const) {
      // Two colours make two series of one metric. Their sum is 2 × (3 + 4 + 5) = 24, while the
      // maximum stays 5, the largest increase of a single series.
      jobs.add(added, { color: "red" });
      jobs.add(added, { color: "blue" });
      queue.add(waiting);
      for (let call = 0; call < calls; call++) wait.record(ms);
      await metrics.forceFlush();
    }
    await metrics.shutdown();
  });

  // The queue stands at 5, then 2, then 3: highest 5, last 3. The waits are 1000 of 10 ms and 100
  // of 2000 ms, so the average is 210,000 / 1100, about 190.9. The 95th percentile is the 1045th
  // of 1100 values and falls among the slow ones, but a bucket only tells a range, hence the wide
  // limits from 1001 to 2001.
  test.each([
    ["jobs", "sum", 24, 24],
    ["jobs", "max", 5, 5],
    ["queue", "max", 5, 5],
    ["queue", "last", 3, 3],
    ["wait", "count", 1100, 1100],
    ["wait", "avg", 190, 191],
    ["wait", "min", 9, 10],
    ["wait", "p95", 1001, 2001],
    ["wait", "max", 2000, 2001],
  ])("%s, %s", async (name, agg, least, most) => {
    // One step of 900 seconds covers all 15 minutes, so the first point holds the whole answer.
    const query = `name=${name}&agg=${agg}&service=${service}&minutes=15&step_s=900`;
    const { points } = await get<{ points: { v: number }[] }>(`/metrics/query?${query}`);
    expect(points[0]?.v).toBeGreaterThanOrEqual(least);
    expect(points[0]?.v).toBeLessThanOrEqual(most);
  });
});

// The total grows from 30 to 250 within 22 silent minutes, which makes 10 a minute. The last five
// minutes must therefore show a sum of 50 and a maximum of 10, not a leap of 220 at the moment of
// delivery.
test("what a counter gathered while nothing arrived is spread over that time", async () => {
  const now = Date.now();
  const at = (minutesAgo: number) => `${now - minutesAgo * 60_000}000000`;
  for (const [minutesAgo, total] of [
    [24, 10],
    [23, 20],
    [22, 30],
    [0, 250],
  ] as const) {
    // Temporality 2 on the wire means a running total since startTimeUnixNano. The start is the
    // same in each delivery; another one would mean that the counter had begun anew.
    const dataPoints = [{ startTimeUnixNano: at(25), timeUnixNano: at(minutesAgo), asInt: `${total}` }];
    const metrics = [{ name: "steady", sum: { aggregationTemporality: 2, isMonotonic: true, dataPoints } }];
    await deliver("metrics", JSON.stringify({ resourceMetrics: [{ scopeMetrics: [{ metrics }] }] }));
  }
  const read = async (agg: string) => {
    const query = `name=steady&agg=${agg}&minutes=5&step_s=300`;
    return (await get<{ points: { v: number }[] }>(`/metrics/query?${query}`)).points[0]?.v;
  };
  expect([await read("sum"), await read("max")]).toEqual([50, 10]);
});

// In both cases the first total carries its own start as its time, so it doesn't say since when it
// was gathered. Without attributes it counts in full: 3, then 5. With url.scheme on the resource
// the first total is only a baseline: null, then 5 − 3 = 2.
test.each([
  ["a program that counts and ends at once", [], [3, 5]],
  [
    "one that ran before a collector read its numbers",
    [{ key: "url.scheme", value: { stringValue: "http" } }],
    [null, 2],
  ],
])("a total that begins as it is delivered, of %s", async (name, attributes, sums) => {
  const start = Date.now();
  for (const [index, asInt] of ["3", "5"].entries()) {
    const point = { startTimeUnixNano: `${start}000000`, timeUnixNano: `${start + index}000000`, asInt };
    const sum = { aggregationTemporality: 2, isMonotonic: true, dataPoints: [point] };
    const scopeMetrics = [{ metrics: [{ name, sum }] }];
    await deliver(
      "metrics",
      JSON.stringify({ resourceMetrics: [{ resource: { attributes }, scopeMetrics }] }),
    );
    // Asked after each delivery, because the first total must already be right on its own before
    // the second one arrives.
    const query = new URLSearchParams({ name, agg: "sum", minutes: "5", step_s: "300" });
    const { points } = await get<{ points: { v: number | null }[] }>(`/metrics/query?${query}`);
    expect(points[0]?.v).toBe(sums[index]);
  }
});

// A 400 tells a sender to drop the delivery, while the 429 and 503 of mountIngest ask it to come
// again. What can never be read must therefore end in 400, or it would be sent over and over.
test("JSON is taken with its hexadecimal ids; what can't be read is refused for good", async () => {
  const reply = await deliver("logs", logsOf("json", ["hello"]));
  expect([reply.status, await reply.json()]).toEqual([200, {}]);
  const { logs } = await get<{ logs: object[] }>("/logs?service=json");
  expect(logs).toMatchObject([{ level: "error", trace_id: "5b8efff798038103d269b633813fc60c" }]);

  // Neither a time nor a severity is given here, and the span below has neither a name nor an id
  // of its own. Such gaps are accepted, not refused.
  const resource = { attributes: [{ key: "service.name", value: { stringValue: "bare" } }] };
  const bare = {
    resourceLogs: [{ resource, scopeLogs: [{ logRecords: [{ body: { stringValue: "no level" } }] }] }],
  };
  expect((await deliver("logs", JSON.stringify(bare))).status).toBe(200);
  const nameless = {
    resourceSpans: [{ scopeSpans: [{ spans: [{ traceId: "5b8efff798038103d269b633813fc60c" }] }] }],
  };
  expect((await deliver("traces", JSON.stringify(nameless))).status).toBe(200);

  // 70 MiB of zeros shrink to a small fraction when packed, so the size on the wire says little
  // about what has to be unpacked. The reply must be the final 400 here too, not a 503 that
  // invites another attempt.
  const bomb = gzipSync(Buffer.alloc(70 * 1024 * 1024));
  const protobuf = { "content-type": "application/x-protobuf" };
  expect((await deliver("logs", "{")).status).toBe(400);
  expect((await deliver("logs", new Uint8Array([255, 255, 1]), protobuf)).status).toBe(400);
  expect(
    (await deliver("logs", new Uint8Array(bomb), { ...protobuf, "content-encoding": "gzip" })).status,
  ).toBe(400);
});

test("an ingest key only sends, and only until it is revoked", async () => {
  const own = await newKey(ada);
  const authorization = `Bearer ${own}`;
  // The two kinds of credentials don't stand in for each other: the ingest key can't search, and
  // in the next line an account's token can't deliver.
  expect((await fetch(`${cloud.url}${BASE}/logs`, { headers: { authorization } })).status).toBe(401);
  expect((await deliver("logs", "{}", { authorization: `Bearer ${ada.apiToken}` })).status).toBe(401);
  expect((await deliver("logs", "{}", { authorization })).status).toBe(200);
  const { keys } = await get<{ keys: { id: string; prefix: string }[] }>("/keys");
  // The list shows only the prefix of a key, so that is what leads from the key to its id.
  const id = keys.find(({ prefix }) => own.startsWith(prefix))?.id;
  const headers = { authorization, "content-type": "application/json" };
  // The request is held while it arrives, so the key still passes the first check of mountIngest.
  // It is revoked before the body is complete, and the second check has to answer 401.
  const arriving = await holdRequest(`${cloud.url}/v1/obs/otlp/v1/logs`, headers, "{}");
  await ada.json(`${BASE}/keys/${id}`, undefined, "DELETE");
  expect((await arriving.finish()).status).toBe(401);
  expect((await deliver("logs", "{}", { authorization })).status).toBe(401);
  const restore = () => ada.request(`${BASE}/keys/${id}/restore`, undefined, "POST");
  expect((await restore()).status).toBe(200);
  expect((await deliver("logs", "{}", { authorization })).status, "it was a slip").toBe(200);
  // Writes the old form, which says that a key is revoked but not when. It counts as longer ago
  // than the hour in which restoring works.
  cloud.services.db.run("UPDATE obs_keys SET revoked = 1 WHERE id = ?", id ?? "");
  expect((await restore()).status, "revoked long ago").toBe(404);
  expect((await bob.request(`${BASE}/keys`)).status).toBe(403);
});

/**
 * The pattern for the rules below, which override single fields. More than one error log within
 * five minutes fires it, so two messages are enough and one is not.
 */
const rule = {
  name: "Checkout errors",
  source: "log",
  query: { level: "error", service: "checkout" },
  comparator: "gt",
  threshold: 1,
  window_minutes: 5,
  severity: "high",
  schedule_id: null as string | null,
  notify_user_ids: [],
  enabled: true,
};
/** What a new rule finds. */
async function testNew(fields: object) {
  // Rules are listed in the order of their creation, so the last one is the one just made. The
  // test route answers at once, without waiting for the check that the clock runs each minute.
  await ada.json(`${BASE}/alerts`, { ...rule, ...fields });
  const { alerts } = await get<{ alerts: { id: string }[] }>("/alerts");
  return ada.json(`${BASE}/alerts/${alerts.at(-1)?.id}/test`, undefined, "POST");
}
interface Incident {
  id: string;
  title: string;
  status: string;
  assignee_user_id: string;
  timeline: { kind: string; text: string }[];
}
const listIncidents = async () => (await get<{ incidents: Incident[] }>("/incidents?status=open")).incidents;
/**
 * Counts from the real present, not from the call before: passMinutes(2) followed by
 * passMinutes(3) moves on by one minute. Only the jobs see the later time; testRule still measures
 * up to Date.now(), so delivered samples don't grow older.
 */
const passMinutes = (minutes: number) => cloud.services.clock.runDue(new Date(Date.now() + minutes * 60_000));
/**
 * Matches by part of the title, so the notices "Still unanswered: …" of the escalation count as
 * well.
 */
const countPages = async (who: TestAccount) => {
  const { items } = await who.json<{ items: { title: string }[] }>("/v1/notifications");
  return items.filter(({ title }) => title.includes("Checkout errors")).length;
};

// Follows one incident through its life: nothing sent, firing, the page to Bob, the escalation to
// Ada, her acknowledgement and the silence after it. Then it changes, deletes and restores the
// rule and its rotation.
test("an alert opens one incident, pages who is on call, and goes on until somebody acknowledges", async () => {
  // The first shift begins now and lasts a week, so Bob, first in the list, is on call during the
  // whole test.
  await ada.json(`${BASE}/schedules`, {
    name: "Primary",
    member_ids: [bob.account.id, ada.account.id],
    rotation_hours: 168,
    escalate_after_minutes: 15,
    handoff_at: new Date().toISOString(),
    overrides: [],
  });
  const { schedules } = await get<{ schedules: { id: string; on_call: string }[] }>("/schedules");
  expect(schedules[0]?.on_call).toBe(bob.account.id);
  await ada.json(`${BASE}/alerts`, { ...rule, schedule_id: schedules[0]?.id });
  await ada.json(`${BASE}/alerts`, {
    ...rule,
    name: "Silence",
    comparator: "lt",
    query: { service: "nobody" },
  });

  // Nothing has been sent yet. Even the rule "Silence", which fires on too little, must not fire
  // for a service that was never heard of.
  await passMinutes(1);
  expect(await listIncidents()).toEqual([]);
  const listed = await get<{ alerts: { id: string; state: string }[] }>("/alerts");
  expect(listed.alerts.map(({ state }) => state)).toEqual(["no_data", "no_data"]);

  await deliver("logs", logsOf("checkout", ["card refused", "card refused"]));
  // Two checks over the same two logs: the second has to find the open incident and neither open
  // another one nor page again.
  await passMinutes(2);
  await passMinutes(3);
  const [incident, ...others] = await listIncidents();
  expect(others).toEqual([]);
  expect(incident).toMatchObject({ status: "triggered", assignee_user_id: bob.account.id, value: 2 });
  expect([await countPages(bob), await countPages(ada)]).toEqual([1, 0]);
  // The escalation is due 15 minutes after the page. Nobody has answered by minute 16, so the turn
  // passes from Bob to Ada.
  await passMinutes(16);
  expect([await countPages(bob), await countPages(ada)]).toEqual([1, 1]);
  await ada.json(`${BASE}/incidents/${incident?.id}/ack`, undefined, "POST");
  // Long past the next escalation, but the status is no longer "triggered", and nobody is paged
  // again.
  await passMinutes(60);
  expect([await countPages(bob), await countPages(ada)]).toEqual([1, 1]);

  const triaged = await ada.json<{ summary: string }>(
    `${BASE}/incidents/${incident?.id}/triage`,
    undefined,
    "POST",
  );
  expect(triaged.summary).toContain("card refused");
  // No IT project has been chosen for incidents, so filing is refused with a hint where to do so.
  const refused = await ada.request(`${BASE}/incidents/${incident?.id}/issue`, undefined, "POST");
  expect(await refused.text()).toContain("Setup");

  // The page sends back the whole rule that it was shown.
  const [first] = listed.alerts;
  // The same two logs are measured against the new limit: 2 > 5 doesn't hold.
  await ada.json(`${BASE}/alerts/${first?.id}`, { ...first, threshold: 5 }, "PUT");
  expect(await ada.json(`${BASE}/alerts/${first?.id}/test`, undefined, "POST")).toEqual({
    value: 2,
    would_fire: false,
  });
  const rules = async () => (await get<{ alerts: object[] }>("/alerts")).alerts;
  const before = await rules();
  for (const path of [`schedules/${schedules[0]?.id}`, `alerts/${first?.id}`])
    await ada.json(`${BASE}/${path}`, undefined, "DELETE");
  // The first rule is gone and the second unchanged. Comparing whole rules shows that the deletion
  // touched nothing else.
  expect(await rules()).toEqual(before.slice(1));
  await ada.json(`${BASE}/alerts/${first?.id}/restore`, undefined, "POST");
  // The rotation is still deleted, and the query for rules joins only those that are not, so the
  // rule shows null. Its column keeps the id, which is why restoring the rotation below brings the
  // link back.
  expect((await rules())[0]).toMatchObject({ schedule_id: null });
  await ada.json(`${BASE}/schedules/${schedules[0]?.id}/restore`, undefined, "POST");
  expect(await rules(), "as if nothing had been deleted").toEqual(before);
  await ada.json(`${BASE}/schedules/${schedules[0]?.id}`, undefined, "DELETE");
});

test("an incident that nobody has answered stays one notice, and pages the owner once its rotation is gone", async () => {
  // Bob is alone in this rotation, so each escalation comes back to him.
  await ada.json(`${BASE}/schedules`, {
    name: "Short-lived",
    member_ids: [bob.account.id],
    rotation_hours: 24,
    escalate_after_minutes: 5,
    handoff_at: new Date().toISOString(),
    overrides: [],
  });
  const { schedules } = await get<{ schedules: { id: string; name: string }[] }>("/schedules");
  const schedule_id = schedules.find(({ name }) => name === "Short-lived")?.id;
  await ada.json(`${BASE}/alerts`, { ...rule, name: "orphan", query: { service: "orphan" }, schedule_id });
  await deliver("logs", logsOf("orphan", ["down", "down"]));
  await passMinutes(90);
  const paged = async () => (await listIncidents()).find(({ title }) => title === "orphan")?.assignee_user_id;
  expect(await paged()).toBe(bob.account.id);
  // The escalation is due five minutes after the first page, so it has run by now. Its notice
  // takes the place of the earlier one for the same incident, which is why one title is left and
  // not two.
  await passMinutes(96);
  const { items } = await bob.json<{ items: { title: string }[] }>("/v1/notifications");
  const titles = items.map(({ title }) => title).filter((title) => title.includes("orphan"));
  expect(titles).toEqual(["Still unanswered: orphan"]);
  await ada.json(`${BASE}/schedules/${schedule_id}`, undefined, "DELETE");
  // The next escalation finds no rotation any more and turns to the owner, who is Ada.
  await passMinutes(97);
  expect(await paged()).toBe(ada.account.id);
});

// Each part has its own rule with a window of one minute and a limit of 0, so a single log fires
// it.
test("alerts see what arrives late, forget what is dated ahead, and page again for what comes after an incident", async () => {
  let minute = 100;
  const firesFor = async (service: string) => {
    const fields = { name: service, query: { service }, threshold: 0, window_minutes: 1 };
    await ada.json(`${BASE}/alerts`, { ...rule, ...fields });
    // The returned function passes one more minute and counts the open incidents of that rule.
    // They all draw on the same counter, so no minute is used twice.
    return async () => {
      await passMinutes(++minute);
      return (await listIncidents()).filter(({ title }) => title === service).length;
    };
  };
  const late = await firesFor("late");
  // Dated 61 seconds ago, it lies outside the current window of 60 seconds. It is found because
  // testRule also looks at the window as it stood a minute earlier, from 120 to 60 seconds ago.
  await deliver("logs", logsOf("late", ["before the last check"], Date.now() - 61_000));
  expect(await late()).toBe(1);

  const day = 24 * 60 * 60 * 1000;
  // Stored under this date, the log would stay ahead of each window. Its time is brought back to
  // the present at the latest.
  await deliver("logs", logsOf("ahead", ["from the future"], Date.now() + 400 * day));
  const { logs } = await get<{ logs: { ts: string }[] }>("/logs?service=ahead");
  expect(Date.parse(logs[0]?.ts ?? "")).toBeLessThan(Date.now() + 1);

  const again = await firesFor("again");
  await deliver("logs", logsOf("again", ["first"]));
  expect(await again()).toBe(1);
  const opened = (await listIncidents()).find(({ title }) => title === "again");
  await ada.json(`${BASE}/incidents/${opened?.id}/resolve`, { note: "" });
  // The first log still lies in the window, but after a resolved incident only what came after
  // resolved_at may open another one.
  expect(await again()).toBe(0);
  await deliver("logs", logsOf("again", ["second"]));
  expect(await again()).toBe(1);
});

test("an outage after one that was only acknowledged pages again, a swinging measure doesn't", async () => {
  const { db } = cloud.services;
  let minute = 110;
  const fields = { ...rule, name: "back", query: { service: "back" } };
  await ada.json(`${BASE}/alerts`, fields);
  const { alerts } = await get<{ alerts: { id: string }[] }>("/alerts");
  // Changing a rule sets its state back to "not_checked", so the next check judges it afresh and
  // doesn't hold on to an outage found by the old limit.
  const change = (changed: object) =>
    ada.json(`${BASE}/alerts/${alerts.at(-1)?.id}`, { ...fields, ...changed }, "PUT");
  await deliver("logs", logsOf("back", ["down", "down"]));
  const check = async () => {
    await passMinutes(++minute);
    const found = (await listIncidents()).find(({ title }) => title === "back");
    const pages = found?.timeline.filter(({ kind }) => kind === "page").length;
    return { id: found?.id, status: found?.status, pages };
  };
  /** The logs stay within the window: between two outages they are too few, and its length is entered by hand. */
  const quiet = async (minutes: number) => {
    // With a limit of 5 the two logs are too few, and the check marks the incident as over. The
    // caller then restores the limit of 1, and the same logs look like a new outage.
    await change({ threshold: 5 });
    await check();
    // Moves the entries of all incidents, not just this one, to the same time in the past. Their
    // order survives, since it follows the id.
    db.run("UPDATE obs_timeline SET at = ?", new Date(Date.now() - minutes * 60_000).toISOString());
  };
  const { id } = await check();
  await ada.json(`${BASE}/incidents/${id}/ack`, undefined, "POST");
  const known = { id, status: "acknowledged", pages: 1 };
  expect(await check()).toEqual(known);
  await quiet(5);
  await change({});
  // The last page is 5 minutes old, less than the pause of 15. The incident gets another "opened"
  // entry, but it stays acknowledged and nobody is paged.
  expect(await check()).toEqual(known);
  await quiet(20);
  await change({ enabled: false });
  // The logs are over the limit again, but a rule that isn't enabled neither pages nor notes the
  // new outage on the incident, which stays marked as over.
  expect(await check(), "paused for a deploy").toEqual(known);
  await change({});
  // Enabled again, the rule adds its "opened" entry now. No page stands between it and the
  // "opened" entry before, so the incident goes back to "triggered" and a second page goes out.
  expect(await check(), "which went wrong").toEqual({ id, status: "triggered", pages: 2 });
  // The newest entry is now the page itself, so the same outage doesn't page a third time.
  expect(await check()).toEqual({ id, status: "triggered", pages: 2 });
});

test("a service that fell silent counts as zero, one that never sent as nothing", async () => {
  await deliver("logs", logsOf("fallen", ["last words"], Date.now() - 10 * 60_000));
  // The rule isn't enabled, so the checks of later tests open no incident for it.
  const measure = (service: string) =>
    testNew({ name: service, comparator: "lt", query: { service }, enabled: false });
  // The only log is ten minutes old and the window five minutes long: nothing counted makes 0,
  // which is below the limit of 1. For a service without any earlier log the answer is null, which
  // can't fire.
  expect(await measure("fallen")).toEqual({ value: 0, would_fire: true });
  expect(await measure("unknown")).toEqual({ value: null, would_fire: false });
  await deliver("logs", logsOf("starting", ["first words", "second words"]));
  expect(await measure("starting")).toEqual({ value: 2, would_fire: false });
});

// The query has a capital letter and trailing spaces that the stored logs lack; both logs must be
// found all the same.
test("a rule means its service however the name was typed", async () => {
  await deliver("logs", logsOf("payments", ["card refused", "card refused"]));
  const query = { service: "Payments ", contains: "refused " };
  expect(await testNew({ name: "typed", query })).toEqual({ value: 2, would_fire: true });
});

// Each sample counts 60. In the first row the finished window, 120 to 60 seconds ago, falls
// between the samples at 122 and 58 and holds 0; shifted 5 seconds back it holds 60. In the
// second, the samples at 59 and 0 make 120 > 100, but a shift either way leaves one of them. In
// the third, the sample is 24.5 hours old, and the daily window shifts by 72 minutes.
test.each([
  ["each minute", "lt", 1, 1, [182, 122, 58]],
  ["each minute", "gt", 100, 1, [178, 118, 59, 0]],
  ["each night", "lt", 1, 1440, [1470 * 60]],
])(
  "what comes %s, not quite on time, fires no “%s”",
  async (_, comparator, threshold, minutes, secondsAgo) => {
    const name = crypto.randomUUID();
    const now = Date.now();
    const dataPoints = secondsAgo.map((seconds) => ({
      timeUnixNano: `${now - seconds * 1000}000000`,
      asInt: "60",
    }));
    // Temporality 1 on the wire means that each sample is an amount of its own, so the values
    // simply add up.
    const metrics = [{ name, sum: { aggregationTemporality: 1, dataPoints } }];
    await deliver("metrics", JSON.stringify({ resourceMetrics: [{ scopeMetrics: [{ metrics }] }] }));
    const of = { source: "metric", query: { name, agg: "sum" }, window_minutes: minutes };
    expect(await testNew({ ...of, name, comparator, threshold })).toEqual({ value: 60, would_fire: false });
  },
);

test("too few counts only where all could have come", async () => {
  const SECOND = 1000;
  const now = Date.now();
  // All rules here fire on fewer than 5, within five minutes unless a case says otherwise.
  const measure = (name: string, of: object) => testNew({ ...of, name, comparator: "lt", threshold: 5 });
  // 2 is below 5, but the service sent nothing before the window began, so it may simply have
  // started within it.
  await deliver("logs", logsOf("just-begun", ["one", "two"], now - 90 * SECOND));
  expect(await measure("just-begun", { query: { service: "just-begun" } })).toEqual({
    value: 2,
    would_fire: false,
  });

  await deliver("logs", logsOf("blinking", ["earlier"], now - 600 * SECOND));
  // The five newest logs satisfy the current window. The finished one, which ends a minute ago,
  // holds nothing, and for "too few" that one decides.
  await deliver("logs", logsOf("blinking", ["1", "2", "3", "4", "5"], now - 20 * SECOND));
  expect(await measure("blinking", { query: { service: "blinking" } }), "it was silent all the same").toEqual(
    {
      value: 0,
      would_fire: true,
    },
  );

  await deliver("logs", logsOf("slow", ["earlier"], now - 600 * SECOND));
  // The current minute holds one log and would be too few, but more may still arrive for it. The
  // finished minute holds the six from 90 seconds ago, so the answer is 6.
  await deliver("logs", logsOf("slow", ["1", "2", "3", "4", "5", "6"], now - 90 * SECOND));
  await deliver("logs", logsOf("slow", ["7"], now - 20 * SECOND));
  expect(
    await measure("slow", { query: { service: "slow" }, window_minutes: 1 }),
    "the rest comes later",
  ).toEqual({ value: 6, would_fire: false });

  const sale = (minutesAgo: number) => ({
    timeUnixNano: `${now - minutesAgo * 60 * SECOND}000000`,
    asInt: "7",
  });
  // Both sales are older than the five minutes, so the first answer is 0. They are there for the
  // second question, where the window reaches further back.
  const metrics = [{ name: "sales", sum: { aggregationTemporality: 1, dataPoints: [sale(12), sale(9)] } }];
  await deliver("metrics", JSON.stringify({ resourceMetrics: [{ scopeMetrics: [{ metrics }] }] }));
  const sales = { source: "metric", query: { name: "sales", agg: "sum" } };
  expect(await measure("sales", sales)).toEqual({ value: 0, would_fire: true });

  const { db } = cloud.services;
  const enter = (since: number, until: number) =>
    db.run("INSERT INTO obs_watched VALUES (?, ?)", since, until);
  // Replaces the record of when the server was running: up to eight minutes ago, and again for the
  // last five seconds. Time in between can't count as silence, so the window reaches back beyond
  // the gap and holds both sales, 7 + 7 = 14.
  db.run("DELETE FROM obs_watched");
  enter(0, now - 8 * 60 * SECOND);
  enter(now - 5 * SECOND, now);
  expect(await measure("sales", sales), "the server was away since").toEqual({
    value: 14,
    would_fire: false,
  });

  // Going back one minute from the stop, 120 seconds ago, would reach only 180 seconds and miss
  // these logs. The expected 6 needs a window that starts more than 200 seconds ago, so the last
  // moments before a stop don't count as fully watched.
  await deliver("logs", logsOf("cut-off", ["1", "2", "3", "4", "5", "6"], now - 200 * SECOND));
  db.run("DELETE FROM obs_watched");
  enter(0, now - 120 * SECOND);
  enter(now - 5 * SECOND, now);
  expect(
    await measure("cut-off", { query: { service: "cut-off" }, window_minutes: 1 }),
    "the rest was on its way when the server stopped",
  ).toEqual({ value: 6, would_fire: false });

  const states = async (name: string) =>
    (await get<{ alerts: { name: string; state: string }[] }>("/alerts")).alerts
      .filter((alert) => alert.name === name)
      .map(({ state }) => state);
  await ada.json(`${BASE}/alerts`, { ...rule, name: "long", query: { service: "fallen" }, threshold: 5 });
  // The state is set by hand, since the logs of "fallen" are too old to make the rule fire. The
  // next check finds a gap in the watched time, and mayGoOn keeps the outage alive because of it.
  db.run("UPDATE obs_alerts SET state = 'firing' WHERE rule LIKE '%\"long\"%'");
  await passMinutes(125);
  expect(await states("long"), "an outage isn't over because nobody watched").toEqual(["firing"]);
  // Closes the gap, so that the tests that follow aren't measured as if the server had been away.
  db.run("DELETE FROM obs_watched");
  enter(0, now);
});

// The first delivery has a rate of 50 % and opens the incident. After it is resolved, one failure
// in five makes 20 %, above the limit of 10, but that is only a fragment of a window. A rate can
// fall again as more arrives, so testRule waits until a whole window has passed.
test("an error rate pages anew only by a whole window after its incident", async () => {
  const requests = (ok: number, failed: number) =>
    deliver(
      "traces",
      JSON.stringify({
        resourceSpans: [
          {
            resource: { attributes: [{ key: "service.name", value: { stringValue: "rate" } }] },
            scopeSpans: [
              {
                spans: Array.from({ length: ok + failed }, (_, index) => ({
                  traceId: crypto.randomUUID().replaceAll("-", ""),
                  spanId: "00f067aa0ba902b7",
                  kind: 2,
                  startTimeUnixNano: `${Date.now() - 1}000000`,
                  endTimeUnixNano: `${Date.now()}000000`,
                  status: { code: index < failed ? 2 : 1 },
                })),
              },
            ],
          },
        ],
      }),
    );
  const query = { measure: "error_rate", service: "rate" };
  await ada.json(`${BASE}/alerts`, { ...rule, name: "rate", source: "apm", query, threshold: 10 });
  const open = async (minute: number) => {
    await passMinutes(minute);
    return (await listIncidents()).filter(({ title }) => title === "rate");
  };
  await requests(1, 1);
  const [incident] = await open(130);
  // With these, the whole window stands at 2 failures in 105 requests, under 2 %, once the last
  // delivery is in.
  await requests(98, 0);
  await ada.json(`${BASE}/incidents/${incident?.id}/resolve`, { note: "" });
  await requests(4, 1);
  expect(await open(131)).toEqual([]);
});

test("an outage isn't over while an overloaded machine reports nothing", async () => {
  const query = { name: "free", agg: "min" };
  const fields = {
    name: "free",
    source: "metric",
    query,
    comparator: "lt",
    threshold: 10,
    window_minutes: 1,
  };
  await ada.json(`${BASE}/alerts`, { ...rule, ...fields });
  let minute = 140;
  // Only Date is replaced; timers stay real, so that requests to the server still finish. The real
  // clock comes back even if the test fails.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const begun = Date.now();
  const report = (minutesAgo: number) => {
    const gauge = { dataPoints: [{ timeUnixNano: `${begun - minutesAgo * 60_000}000000`, asInt: "1" }] };
    const metrics = [{ name: "free", gauge }];
    return deliver("metrics", JSON.stringify({ resourceMetrics: [{ scopeMetrics: [{ metrics }] }] }));
  };
  const stateAfter = async (minutes: number) => {
    // Moves the clock in steps of a minute and runs the check at each, as in real operation,
    // instead of leaping to the end.
    for (const end = Date.now() + minutes * 60_000; Date.now() < end; ) {
      vi.setSystemTime(Date.now() + 60_000);
      await passMinutes(++minute);
    }
    const { alerts } = await get<{ alerts: { name: string; state: string }[] }>("/alerts");
    return alerts.find(({ name }) => name === "free")?.state;
  };
  // The older report shows that the metric existed before the window, without which "too few"
  // wouldn't fire. The newer one, half a minute old, is what the finished window finds one minute
  // later.
  await report(2);
  await report(0.5);
  expect(await stateAfter(1)).toBe("firing");
  // Eleven minutes on, the window of one minute is empty, but the last report is 11.5 minutes old
  // and within the 15 that mayGoOn looks back. Ten minutes later it no longer is, and the state
  // becomes "no_data".
  expect(await stateAfter(10)).toBe("firing");
  expect(await stateAfter(10)).toBe("no_data");
});

test("a log's level is read from its name when it has no number", async () => {
  const names = ["Trace", "notice", "WARNING", "Err", "CRITICAL", "emerg", ""];
  // An empty name adds no body either, so that record carries nothing at all and is expected as an
  // "info" with an empty message.
  const logRecords = names.map((severityText) => ({
    severityText,
    ...(severityText && { body: { stringValue: severityText } }),
  }));
  const resource = { attributes: [{ key: "service.name", value: { stringValue: "named" } }] };
  await deliver("logs", JSON.stringify({ resourceLogs: [{ resource, scopeLogs: [{ logRecords }] }] }));
  const { logs } = await get<{ logs: { level: string; message: string }[] }>("/logs?service=named");
  // Looked up by message, so the test doesn't depend on the order in which the logs are listed.
  const levels = new Map(logs.map(({ level, message }) => [message, level]));
  expect(names.map((name) => levels.get(name))).toEqual([
    "debug",
    "info",
    "warn",
    "error",
    "error",
    "fatal",
    "info",
  ]);
});

test("what is older than the retention goes, slice by slice", async () => {
  const old = Date.now() - 10 * 24 * 60 * 60 * 1000;
  // 6000 logs, ten days old, are meant to be more than one slice of the cleaning. The search spans
  // 14 days, so they would show up if any were left.
  await deliver("logs", logsOf("old", Array(6000).fill("old"), old));
  await deliver("logs", logsOf("old", ["new"]));
  const search = async () => (await get<{ logs: object[] }>("/logs?minutes=20160&service=old")).logs.length;
  // This is the most that one search returns, not the number stored.
  expect(await search()).toBe(200);
  // Once in each hour, also beyond the time that the tests before have let pass.
  await passMinutes(300);
  expect(await search()).toBe(1);
});

test("a nightly job is missed also where telemetry is kept for a day", async () => {
  const keep = (retention_days: number) => ada.json(`${BASE}/settings`, { retention_days }, "PUT");
  await keep(1);
  // 25.5 hours is past the retention of one day. It also lies outside the daily window after its
  // shift of 72 minutes, which reaches back a little over 25.2 hours, so the job can't pass as
  // merely late.
  await deliver("logs", logsOf("backup", ["finished"], Date.now() - 25.5 * 60 * 60_000));
  await passMinutes(400);
  const missing = { query: { service: "backup" }, comparator: "lt", threshold: 1, window_minutes: 1440 };
  // Though its log is beyond the retention, the service must still be known to have sent before.
  // Otherwise the answer would be null and the missing job would go unnoticed.
  expect(await testNew({ ...missing, name: "missing" })).toEqual({ value: 0, would_fire: true });
  await keep(7);
});

test("when somebody leaves, the others keep their shifts and their turn to be paged", () => {
  // "c" has left: still part of the plan, but no longer a member. Keeping the plan is what leaves
  // the shifts of the others where they were.
  const people = { member_ids: ["a", "b"], planned_ids: ["a", "c", "b"], overrides: [] };
  const daily = { rotation_hours: 24, handoff_at: "2026-03-01T08:00:00Z", time_zone: "UTC" };
  const rotation = { id: "r", name: "r", escalate_after_minutes: 1, ...people, ...daily };
  const onCall = (day: number) => onCallAt(rotation, Date.UTC(2026, 2, day, 9));
  // Planned are a, c, b, a, c. The shifts of "c" on the second and fifth day fall to "b", the next
  // in the plan, and nobody else moves.
  expect([1, 2, 3, 4, 5].map(onCall)).toEqual(["a", "b", "b", "a", "b"]);
  // Paging goes on from the place of "c" in the plan to "b". Someone who was never in it leads to
  // the first member.
  expect(["a", "c", "b", "somebody else"].map((id) => nextInRotation(rotation, id))).toEqual([
    "b",
    "b",
    "a",
    "a",
  ]);
});

test("a total without highest and lowest value is counted once", () => {
  // The last number of each bucket is how many values fell into it, after its lower and upper
  // bound. The count of 5 + last agrees with the two buckets together.
  const total = (last: number) => ({
    sum: 30 + last,
    spread: {
      count: 5 + last,
      buckets: [
        [5, 10, 5],
        [10, 10, last],
      ] as [number, number, number][],
    },
  });
  // 11 values less the 10 before leave one new value.
  expect(difference(total(6), total(5))?.spread?.count).toBe(1);
  // Now the new value is in the first bucket, 6 instead of 5. The second is unchanged and has to
  // vanish from the difference, not stay with a 0.
  expect(
    difference(
      {
        ...total(5),
        spread: {
          count: 11,
          buckets: [
            [5, 10, 6],
            [10, 10, 5],
          ],
        },
      },
      total(5),
    )?.spread,
  ).toEqual({
    count: 1,
    buckets: [[5, 10, 1]],
  });
});

test("overrides take a shift, and shifts of whole days start at the same time of the day", () => {
  // With time_zone null the computer's own zone applies, so the times are built from local parts
  // and the test holds in any zone.
  const rotation: Rotation = {
    id: "r",
    name: "r",
    member_ids: ["a", "b"],
    rotation_hours: 24,
    escalate_after_minutes: 1,
    handoff_at: new Date(2026, 2, 1, 9).toISOString(),
    time_zone: null,
    overrides: [
      {
        user_id: "c",
        starts_at: new Date(2026, 2, 3, 12).toISOString(),
        ends_at: new Date(2026, 2, 3, 14).toISOString(),
      },
    ],
  };
  const onCall = (day: number, hour: number) => onCallAt(rotation, new Date(2026, 2, day, hour).getTime());
  // Nobody is on call before the first handoff. The override on the third day includes its start
  // at 12 and excludes its end at 14, when the shift of "a" goes on.
  expect([onCall(1, 8), onCall(1, 9), onCall(2, 9), onCall(3, 11), onCall(3, 13), onCall(3, 14)]).toEqual([
    null,
    "a",
    "b",
    "a",
    "c",
    "a",
  ]);
  // Sixty days from 5 March take in the end of the month, when many zones change their clocks.
  // Shifts counted as 24 exact hours would start at another hour from then on.
  const shifts = listShifts(rotation, new Date(2026, 2, 5).getTime(), 60);
  expect(new Set(shifts.map(({ starts_at }) => new Date(starts_at).getHours()))).toEqual(new Set([9]));

  // Whoever made it may live in another zone than this computer: the clocks change there on 28 March.
  const elsewhere = {
    ...rotation,
    handoff_at: "2027-03-26T08:00:00Z",
    time_zone: "Europe/Berlin",
    overrides: [],
  };
  // Nine o'clock in Berlin is 08:00 UTC in winter and 07:00 from 28 March, so the UTC hour must
  // change for the local one to stay. The slice cuts the day and hour out of the ISO time.
  const starts = listShifts(elsewhere, Date.parse(elsewhere.handoff_at), 3).map(({ starts_at }) => starts_at);
  expect(starts.map((start) => start.slice(8, 13))).toEqual(["26T08", "27T08", "28T07", "29T07"]);
  // The last argument is a stretch of days, not a number of shifts: one day of 12-hour shifts has
  // three starts. They are 21:00, 9:00 and 21:00 in Berlin, so the night of the change lasts only
  // 11 hours.
  const halves = listShifts({ ...elsewhere, rotation_hours: 12 }, Date.parse("2027-03-27T20:00:00Z"), 1);
  expect(halves.map(({ starts_at }) => starts_at.slice(8, 13))).toEqual(["27T20", "28T07", "28T19"]);
});
