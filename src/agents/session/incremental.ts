import type { SessionEvent } from "../../lib/sessionEvents.ts";

/**
 * A figure over all events of a session that costs only the new events each time.
 *
 * Lists of sessions and watchers ask such questions at every token. Event lists are replaced, never
 * changed, and nearly always grow at their end, so the state reached last is carried on as long as the
 * list still begins with what was read. `step` may change the state in place.
 */
export function incrementalFold<S>(
  initial: () => S,
  step: (state: S, event: SessionEvent) => void,
): (events: readonly SessionEvent[]) => S {
  interface Progress {
    count: number;
    last: SessionEvent;
    state: S;
  }
  const progressOf = new WeakMap<SessionEvent, Progress>();
  return (events) => {
    const first = events[0];
    if (!first) return initial();
    let progress = progressOf.get(first);
    if (!progress || progress.count > events.length || events[progress.count - 1] !== progress.last) {
      progress = { count: 0, last: first, state: initial() };
      progressOf.set(first, progress);
    }
    for (; progress.count < events.length; progress.count++) {
      progress.last = events[progress.count] as SessionEvent;
      step(progress.state, progress.last);
    }
    return progress.state;
  };
}
