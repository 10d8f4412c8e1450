/** Answers false, at once, when the signal aborts the wait. */
export function wait(ms: number, signal?: AbortSignal): Promise<boolean> {
  return new Promise((resolve) => {
    if (signal?.aborted) return resolve(false);
    const finish = (undisturbed: boolean) => {
      clearTimeout(timer);
      signal?.removeEventListener("abort", cancel);
      resolve(undisturbed);
    };
    const cancel = () => finish(false);
    const timer = setTimeout(() => finish(true), ms);
    signal?.addEventListener("abort", cancel);
  });
}

/** The answer, or the fallback when it takes too long. */
export const answerWithin = <T>(ms: number, answer: Promise<T>, fallback: T): Promise<T> =>
  Promise.race([answer, wait(ms).then(() => fallback)]);
