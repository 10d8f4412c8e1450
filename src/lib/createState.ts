import { createListeners } from "./listeners.ts";

/** A value that lives as long as the window, changed from anywhere and followed by views. */
export interface State<T> {
  get(): T;
  set(change: Partial<T> | ((current: T) => Partial<T>)): void;
  subscribe(listener: () => void): () => void;
}

export function createState<T extends object>(initial: T): State<T> {
  let value = initial;
  const listeners = createListeners();
  return {
    get: () => value,
    set(change) {
      value = { ...value, ...(typeof change === "function" ? change(value) : change) };
      listeners.notify();
    },
    subscribe: listeners.add,
  };
}
