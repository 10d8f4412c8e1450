/**
 * Runs one at a time. All who call meanwhile share one more run, which begins when that one is over: so each gets a
 * result that is newer than its call, and whatever is called all the time never piles up.
 */
export function onceMore<T>(run: () => Promise<T>): () => Promise<T> {
  let running: Promise<unknown> | undefined;
  let next: Promise<T> | undefined;
  const start = () => {
    const result = run();
    const end = () => {
      running = undefined;
    };
    running = result.then(end, end);
    return result;
  };
  return () => {
    if (!running && !next) return start();
    next ??= Promise.resolve(running).then(() => {
      next = undefined;
      return start();
    });
    return next;
  };
}
