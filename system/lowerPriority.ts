import { getPriority, setPriority } from "node:os";

/**
 * Lets others on this computer go before this process, or before another one and all that it starts from then on. A
 * program that was started with less already keeps that: an ordinary user may not give more, and nothing may end for want
 * of it.
 */
export function lowerPriority(priority: number, pid = 0): void {
  try {
    if (getPriority(pid) < priority) setPriority(pid, priority);
  } catch {
    // Then it runs as it was started.
  }
}
