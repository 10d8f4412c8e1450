import type { SessionEvent } from "../../lib/sessionEvents.ts";

const MAX_COPIES = 4;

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
  /** By first event. A copy of a session begins like its source and then goes its own way. */
  const progressOf = new WeakMap<SessionEvent, Progress[]>();
  return (events) => {
    const first = events[0];
    if (!first) return initial();
    const known = progressOf.get(first) ?? [];
    let progress = known.find(({ count, last }) => count <= events.length && events[count - 1] === last);
    if (!progress) {
      progress = { count: 0, last: first, state: initial() };
      progressOf.set(first, [progress, ...known].slice(0, MAX_COPIES));
    }
    for (; progress.count < events.length; progress.count++) {
      progress.last = events[progress.count] as SessionEvent;
      step(progress.state, progress.last);
    }
    return progress.state;
  };
}
