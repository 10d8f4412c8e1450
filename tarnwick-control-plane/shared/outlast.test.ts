/*
 * Runs `outlast` on fake timers with work that fails each time, then checks how often it was tried
 * and how long it waited in between.
 */
import { afterEach, expect, test, vi } from "vitest";
import { PassingFailure } from "./errors.ts";
import { outlast, PAUSES } from "./outlast.ts";

afterEach(() => void vi.useRealTimers());

// Tries are one per pause and a last one: 3 + 1 = 4, or 7 + 1 = 8. A wait of 60 s exceeds the
// longest moment of 10 s, which leaves one try.
test.each<[what: string, pauses: readonly number[], retryAfter: string | null, tries: number]>([
  ["a moment's trouble", PAUSES.moment, null, 4],
  ["a limit that lasts longer than a moment", PAUSES.moment, "60", 1],
  ["an outage", PAUSES.outage, null, 8],
  ["a limit of a minute", PAUSES.outage, "60", 8],
  ["a limit of an hour", PAUSES.outage, "3600", 1],
])("%s is waited out as long as that makes sense", async (_, pauses, retryAfter, expected) => {
  vi.useFakeTimers();
  const times: number[] = [];
  const work = async () => {
    times.push(Date.now());
    throw new PassingFailure(502, "busy", retryAfter);
  };
  // Attached before the timers run, or the rejection would count as unhandled.
  const ended = expect(outlast(work, new AbortController().signal, pauses)).rejects.toThrow("busy");
  await vi.runAllTimersAsync();
  await ended;
  expect(times).toHaveLength(expected);
  const waits = times.slice(1).map((time, index) => time - (times[index] ?? 0));
  // Without `retryAfter` the bound is 0, as `Number(null)` is 0.
  for (const ms of waits) expect(ms).toBeGreaterThanOrEqual(Number(retryAfter) * 1000);
});
