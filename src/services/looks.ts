/** How everything is kept current that may change at any time, whoever shows it. */
import { onceMore } from "../lib/onceMore.ts";

/** Agents and git change many files in a row. */
const GATHER_MS = 250;
/** A browser opens few connections to one service; what the user does needs some of them. */
const AT_ONCE = 2;
/** A look that takes longer keeps no other one waiting: it may hang. */
const PATIENCE_MS = 2000;

let atWork = 0;
const waiting: (() => void)[] = [];

/** Runs looks that nobody waits for: few at a time, in the order in which they came. */
export async function inBackground<T>(look: () => Promise<T>): Promise<T> {
  if (atWork < AT_ONCE) atWork++;
  else await new Promise<void>((resolve) => waiting.push(resolve));
  let hasPlace = true;
  const leavePlace = () => {
    if (!hasPlace) return;
    hasPlace = false;
    const next = waiting.shift();
    if (next) next();
    else atWork--;
  };
  const patience = setTimeout(leavePlace, PATIENCE_MS);
  try {
    return await look();
  } finally {
    clearTimeout(patience);
    leavePlace();
  }
}

export interface Looks {
  /** For what the user waits for. Resolves after a look that began later than the call. */
  now(): Promise<void>;
  /** Something may have changed. Many calls are one look, in the background. */
  soon(): void;
  /** None begins any more. */
  stop(): void;
}

/** One look at a time, and one more for all that changes meanwhile. */
export function createLooks(look: () => Promise<unknown>, gatherMs = GATHER_MS): Looks {
  let isStopped = false;
  let isDue = false;
  let timer: ReturnType<typeof setTimeout>;
  const now = onceMore(async () => {
    isDue = false;
    if (!isStopped) await look();
  });
  return {
    now,
    soon() {
      if (isDue || isStopped) return;
      isDue = true;
      // Whoever has looked since has seen it all.
      const lookIfDue = async () => isDue && (await now());
      timer = setTimeout(() => void inBackground(lookIfDue).catch(console.error), gatherMs);
    },
    stop() {
      isStopped = true;
      clearTimeout(timer);
    },
  };
}
