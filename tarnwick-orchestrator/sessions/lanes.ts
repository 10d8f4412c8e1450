export interface Lane {
  key: string;
  depends_on: string[];
}

/**
 * Runs every lane once the lanes it depends on have finished, at most `limit` at a time.
 * A lane behind a failed one is refused with the reason instead, and so are lanes that wait for each other.
 */
export async function runLanes<L extends Lane>(
  lanes: readonly L[],
  limit: number,
  run: (lane: L) => Promise<boolean>,
  refuse: (lane: L, reason: string) => void,
): Promise<void> {
  const outcomes = new Map<string, boolean>();
  const waiting = new Set(lanes);
  const running = new Set<Promise<void>>();

  const refuseLane = (lane: L, reason: string) => {
    waiting.delete(lane);
    outcomes.set(lane.key, false);
    refuse(lane, reason);
  };
  const refuseBlocked = () => {
    for (let changed = true; changed; ) {
      changed = false;
      for (const lane of waiting) {
        const failed = lane.depends_on.find((key) => outcomes.get(key) === false);
        if (failed === undefined) continue;
        refuseLane(lane, `dependency ${failed} failed`);
        changed = true;
      }
    }
  };

  while (waiting.size > 0 || running.size > 0) {
    refuseBlocked();
    for (const lane of waiting) {
      if (running.size >= Math.max(1, limit)) break;
      if (!lane.depends_on.every((key) => outcomes.get(key))) continue;
      waiting.delete(lane);
      const task = run(lane).then((ok) => {
        outcomes.set(lane.key, ok);
        running.delete(task);
      });
      running.add(task);
    }
    if (running.size > 0) await Promise.race(running);
    else
      for (const lane of waiting) refuseLane(lane, `dependency ${lane.depends_on.join(", ")} can't be met`);
  }
}
