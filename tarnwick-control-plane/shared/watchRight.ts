const LOOK_MS = 1000;

const watched = new Set<() => void>();

/** Long transfers outlive the check at their beginning: `end` is called once they aren't allowed any more. */
export function watchRight(isAllowed: () => boolean, end: () => void): { stop(): void } {
  const mayGoOn = () => {
    try {
      return isAllowed();
    } catch {
      // The database may close before all that was told to end has done so.
      return false;
    }
  };
  const look = () => {
    if (mayGoOn()) return;
    stop();
    end();
  };
  const timer = setInterval(look, LOOK_MS).unref();
  const stop = () => {
    clearInterval(timer);
    watched.delete(look);
  };
  watched.add(look);
  return { stop };
}

/** For rights that have changed just now: the last byte may come before the next look. */
export const lookAtRights = (): void => {
  for (const look of [...watched]) look();
};
