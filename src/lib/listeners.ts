/** Who wants to hear of one kind of event. One that fails doesn't keep the others from hearing it. */
export interface Listeners<T> {
  /** Answers the function that removes it again. */
  add(listener: (value: T) => void): () => void;
  notify(value: T): void;
}

export function createListeners<T = void>(): Listeners<T> {
  const listeners = new Set<(value: T) => void>();
  return {
    add(listener) {
      // Wrapped, so that one function can be added twice and leave once.
      const call = (value: T) => listener(value);
      listeners.add(call);
      return () => listeners.delete(call);
    },
    notify(value) {
      for (const listener of [...listeners]) {
        try {
          listener(value);
        } catch (error) {
          console.error(error);
        }
      }
    },
  };
}
