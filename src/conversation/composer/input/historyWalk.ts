/** Going through the prompts that were sent before, as a shell does. */
import type { PromptHistoryEntry } from "../../../services/promptHistory.ts";

/** Where in the history the composer stands; `null` outside of it. */
export interface HistoryWalk {
  index: number;
  /** What was being written when the walk began. */
  unsent: PromptHistoryEntry;
}

/** null when there is nothing further that way; a step past the newest entry ends the walk. */
export function stepThroughHistory(
  entries: readonly PromptHistoryEntry[],
  walk: HistoryWalk | null,
  direction: "older" | "newer",
  current: PromptHistoryEntry,
): { walk: HistoryWalk | null; entry: PromptHistoryEntry } | null {
  if (!walk && direction === "newer") return null;
  const from = walk ?? { index: entries.length, unsent: current };
  const index = direction === "older" ? Math.max(0, from.index - 1) : from.index + 1;
  const entry = entries[index];
  if (entry) return { walk: { ...from, index }, entry };
  return walk && { walk: null, entry: walk.unsent };
}
