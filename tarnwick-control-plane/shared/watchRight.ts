const LOOK_MS = 1000;

/** Long transfers outlive the check at their beginning: `end` is called once they aren't allowed any more. */
export function watchRight(isAllowed: () => boolean, end: () => void): { stop(): void } {
  const timer = setInterval(() => {
    if (isAllowed()) return;
    clearInterval(timer);
    end();
  }, LOOK_MS).unref();
  return { stop: () => clearInterval(timer) };
}
