/*
 * Checks how long a bus keeps a request that found no listener, who gets it then, and that a heard
 * request isn't kept.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createBus, requestOpenAgent, subscribeOpenAgent } from "./buses.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  [2000, ["second"]],
  [2001, []],
])("a request that nobody heard waits %i ms for the first listener", async (wait, heard) => {
  const bus = createBus<string>();
  const first: string[] = [];
  const second: string[] = [];
  bus.publish("first");
  // Replaces "first", as one request waits at most. An age of 2000 ms still passes the limit, 2001
  // doesn't.
  bus.publish("second");
  vi.advanceTimersByTime(wait);
  bus.subscribe((value) => first.push(value));
  bus.subscribe((value) => second.push(value));
  expect(first).toEqual([]);
  // Delivery is queued as a microtask, which runs during this await.
  await Promise.resolve();
  expect([first, second]).toEqual([heard, []]);
});

test("a request that was heard is over", async () => {
  const bus = createBus<string>();
  const late = vi.fn();
  const stop = bus.subscribe(() => {});
  bus.publish("now");
  stop();
  bus.subscribe(late);
  await Promise.resolve();
  expect(late).not.toHaveBeenCalled();
  const opened = vi.fn();
  subscribeOpenAgent(opened);
  requestOpenAgent("");
  expect(opened).not.toHaveBeenCalled();
});
