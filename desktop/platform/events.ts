import type { Unsubscribe } from "./types.ts";

type Listener = (...args: never[]) => unknown;

/** Subscriptions by event name; each gives its own unsubscribe function. */
export function createEvents<Events extends object>() {
  const listeners = new Map<keyof Events, Set<{ listener: Listener }>>();
  return {
    on<E extends keyof Events>(event: E, listener: Events[E]): Unsubscribe {
      const entry = { listener: listener as Listener };
      const ofEvent = listeners.get(event) ?? new Set();
      listeners.set(event, ofEvent.add(entry));
      return () => void ofEvent.delete(entry);
    },
    /** Answers what the listeners returned. A failing one is reported and keeps none of the others from hearing. */
    emit<E extends keyof Events>(
      event: E,
      ...args: Events[E] extends (...args: infer A) => unknown ? A : never
    ): unknown[] {
      return [...(listeners.get(event) ?? [])].map(({ listener }) => {
        try {
          return listener(...(args as unknown as never[]));
        } catch (error) {
          console.error(`[shell] ${String(event)}:`, error);
          return undefined;
        }
      });
    },
  };
}
