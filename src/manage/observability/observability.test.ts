/*
 * Pins down the pure helpers behind the observability views: the order, depth and offsets of trace
 * rows, the points of a sparkline, and the short texts for numbers and lengths. The inputs are
 * small enough to work out by hand, apart from one long chain of spans.
 */
import { expect, test } from "vitest";
import type { TraceSpan } from "../../lib/manage/observability.ts";
import { metricStep, sparklinePoints } from "./sparkline.ts";
import { formatRange, formatShiftLength, roundForDisplay } from "./texts.ts";
import { totalDuration, traceWaterfall } from "./traceWaterfall.ts";

const span = (span_id: string, parent_span_id: string | null, startMs: number): TraceSpan => ({
  span_id,
  parent_span_id,
  start_at: new Date(startMs).toISOString(),
  duration_ms: 5,
  service: "shop",
  name: span_id,
  error: false,
  status_message: "",
});

// Offsets count from the root's start at 10 ms, so the orphan at 40 has 30 and, lasting 5, ends
// the total at 35. The span that is its own parent appears nowhere: its caller is known, so it
// isn't at the top, yet no row leads to it.
test("spans stand below their callers by time, and those without a known caller at the top", () => {
  const rows = traceWaterfall([
    span("late child", "root", 30),
    span("grandchild", "early child", 20),
    span("orphan", "missing", 40),
    span("root", null, 10),
    span("early child", "root", 15),
    span("calls itself", "calls itself", 10),
  ]);
  expect(rows.map(({ span, depth, offsetMs }) => [span.name, depth, offsetMs])).toEqual([
    ["root", 0, 0],
    ["early child", 1, 5],
    ["grandchild", 2, 10],
    ["late child", 1, 20],
    ["orphan", 0, 30],
  ]);
  expect(totalDuration(rows)).toBe(35);
  expect(traceWaterfall([])).toEqual([]);
});

// Each span is the child of the one before, a depth at which a recursive walk could run out of
// stack. The last begins at 9999 and lasts 5.
test("a trace may be long and deep", () => {
  const deep = Array.from({ length: 10_000 }, (_, index) =>
    span(`${index}`, index ? `${index - 1}` : null, index),
  );
  const rows = traceWaterfall(deep);
  expect(rows.at(-1)?.depth).toBe(9999);
  expect(totalDuration(rows)).toBe(10_004);
});

// The default size is 240 by 40. With a gap, three points are 120 apart and the middle one is left
// out; equal values lie at half the height, 20.
test.each([
  ["a gap", [1, null, 3], "0.0,40.0 240.0,0.0"],
  ["always the same", [7, 7], "0.0,20.0 240.0,20.0"],
  ["a single point", [7], "0.0,20.0"],
  ["nothing", [null, null], ""],
])("the line of a series: %s", (_case, values, line) => {
  expect(sparklinePoints(values.map((v) => ({ v })))).toBe(line);
});

// For metricStep, 15 minutes would give 7.5 seconds and are raised to 60, while 10080 give 604800
// / 120 = 5040.
test("numbers and lengths are as short as they can be", () => {
  expect([2.5, 3, 0.04, null].map((value) => roundForDisplay(value))).toEqual(["2.5", "3", "0", "—"]);
  expect([15, 60, 360, 1440, 10080].map(formatRange)).toEqual(["15 min", "1 h", "6 h", "1 d", "7 d"]);
  expect([48, 12].map(formatShiftLength)).toEqual(["2-day", "12-hour"]);
  expect([15, 10080].map(metricStep)).toEqual([60, 5040]);
});
