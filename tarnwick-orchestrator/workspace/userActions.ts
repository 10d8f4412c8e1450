/** A hook may hang. */
const PATIENCE_MS = 10 * 60_000;

/**
 * What the user does to a repository is done to its end, also when the window is loaded anew meanwhile: a checkout would
 * stay half done, and hooks that put lines aside for the time of a commit would never bring them back.
 */
export class UserActions {
  readonly #running = new Map<string, AbortController>();

  /** `caller` tells when nobody waits for it any more. */
  async run<T>(id: string, caller: AbortSignal, act: (stopped: AbortSignal) => Promise<T>): Promise<T> {
    const stopper = new AbortController();
    this.#running.set(id, stopper);
    let patience: NodeJS.Timeout | undefined;
    const leave = () => {
      patience = setTimeout(() => stopper.abort(), PATIENCE_MS).unref();
    };
    caller.addEventListener("abort", leave, { once: true });
    try {
      return await act(stopper.signal);
    } finally {
      caller.removeEventListener("abort", leave);
      clearTimeout(patience);
      this.#running.delete(id);
    }
  }

  stop(id: string): void {
    this.#running.get(id)?.abort();
  }
}
