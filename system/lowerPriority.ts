import { getPriority, setPriority } from "node:os";

/**
 * Lets others on this computer go first. A program that was started with less already keeps that: an ordinary user may
 * not give more, and nothing may end for want of it.
 */
export function lowerPriority(priority: number): void {
  try {
    if (getPriority() < priority) setPriority(priority);
  } catch {
    // Then it runs as it was started.
  }
}
