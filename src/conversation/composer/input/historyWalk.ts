/** Going through the prompts that were sent before, as a shell does: what is changed on the way stays in its place. */
import type { PromptHistoryEntry } from "../../../services/promptHistory.ts";

/** Places are counted back from the new message, which is 0. */
export interface HistoryWalk {
  /** Where the field stands. */
  place: number;
  /** What the user has written, by place. For the present one the field counts. */
  written: Readonly<Record<number, PromptHistoryEntry>>;
  /** Where the arrow keys led away from something written, the latest last: Undo goes back there. */
  left: readonly number[];
}

export type HistoryStep = "older" | "newer" | "undo";

export const NO_WALK: HistoryWalk = { place: 0, written: {}, left: [] };

/** Whoever empties an earlier prompt finds it there again. */
function isWritten({ text, images = [] }: PromptHistoryEntry, sent: PromptHistoryEntry | undefined): boolean {
  if (!text.trim() && images.length === 0) return false;
  return text !== sent?.text || images.length !== (sent.images?.length ?? 0);
}

/** null when there is nothing further that way. */
export function stepThroughHistory(
  entries: readonly PromptHistoryEntry[],
  walk: HistoryWalk,
  step: HistoryStep,
  current: PromptHistoryEntry,
): { walk: HistoryWalk; entry: PromptHistoryEntry } | null {
  const sent = [{ text: "" }, ...entries.toReversed()];
  const { [walk.place]: _, ...others } = walk.written;
  const isOwn = isWritten(current, sent[walk.place]);
  const written = isOwn ? { ...others, [walk.place]: current } : others;
  const lines: Record<number, PromptHistoryEntry> = { ...sent, ...written };
  // In another folder the history may be shorter than the way that was gone.
  const places = Object.keys(lines).map(Number);
  const older = places.find((place) => place > walk.place) ?? walk.place;
  const newer = places.findLast((place) => place < walk.place) ?? 0;
  const place = { older, newer, undo: walk.left.at(-1) ?? 0 }[step];
  if (place === 0 && walk.place === 0) return null;
  const left = isOwn && step !== "undo" ? [...walk.left, walk.place] : walk.left;
  const entry = lines[place] ?? { text: "" };
  return { walk: { place, written, left: left.filter((other) => other !== place) }, entry };
}

/** What the user has written in other places than the present one, the oldest first. */
export const leftOnTheWay = ({ place, written }: HistoryWalk): PromptHistoryEntry[] =>
  Object.entries(written)
    .filter(([other]) => Number(other) !== place)
    .map(([, entry]) => entry)
    .reverse();
