// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { whileWatched } from "./whileWatched.ts";

test("asks at once, on coming back and each minute, but not for a window that nobody sees", () => {
  vi.useFakeTimers();
  const ask = vi.fn();
  const stop = whileWatched(ask);
  window.dispatchEvent(new Event("focus"));
  vi.advanceTimersByTime(60_000);
  // One call at the start, one for the focus and one when the minute is up.
  expect(ask).toHaveBeenCalledTimes(3);
  const visibility = vi.spyOn(document, "visibilityState", "get").mockReturnValue("hidden");
  vi.advanceTimersByTime(600_000);
  // Visible again before the stop, so the silence after it comes from stopping and not from a
  // hidden window.
  visibility.mockRestore();
  stop();
  window.dispatchEvent(new Event("focus"));
  vi.advanceTimersByTime(60_000);
  expect(ask).toHaveBeenCalledTimes(3);
  vi.useRealTimers();
});
