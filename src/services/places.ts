/**
 * Where the user is in a module: the open tab, project, record. A place lives as long as the window, so that whoever
 * comes back to a module goes on where they were, and a link can lead to it from anywhere.
 */
import { createListeners } from "../lib/listeners.ts";

export interface Place<T> {
  get(): T;
  set(value: T): void;
  subscribe(listener: () => void): () => void;
}

const places = new Set<() => void>();

export function createPlace<T>(start: T): Place<T> {
  let value = start;
  const listeners = createListeners();
  const set = (next: T) => {
    value = next;
    listeners.notify();
  };
  places.add(() => set(start));
  return { get: () => value, set, subscribe: listeners.add };
}

/** Where one person was says nothing to the next who signs in. */
export function forgetPlaces(): void {
  for (const forget of places) forget();
}
