/*
 * Repeats a caller's reload at an interval that is remembered between uses; a change goes to the
 * store and to the state, and the state restarts the timer.
 */
import { useEffect, useState } from "react";
import { useLatest } from "../../app/popup/dismiss.ts";
import { createLocalStore } from "../../services/localStore.ts";

/** Seconds; 0: off. */
export const AUTO_REFRESH_SECONDS = [0, 2, 5, 15, 30] as const;

const store = createLocalStore<number>({
  key: "tarnwick.browser.autoRefresh",
  // A stored 7 isn't in the list, so it reads as 0 and nothing is repeated.
  read: (stored) => AUTO_REFRESH_SECONDS.find((seconds) => seconds === stored) ?? 0,
});

export function useAutoRefresh(reload: () => void): [seconds: number, set: (seconds: number) => void] {
  const [seconds, setSeconds] = useState(store.get);
  const latest = useLatest(reload);
  useEffect(() => {
    if (seconds === 0) return;
    // The callback is looked up at each tick, so a new reload needs no new timer.
    const timer = setInterval(() => latest.current(), seconds * 1000);
    return () => clearInterval(timer);
  }, [seconds, latest]);
  const change = (next: number) => {
    store.set(next);
    setSeconds(next);
  };
  return [seconds, change];
}
