/** The way back and forth through earlier states of a list. */
import type { Layers } from "./types.ts";

export interface UndoHistory<T> {
  /** Oldest first. */
  past: readonly T[];
  present: T;
  /** What was undone, the next one first. */
  future: readonly T[];
}
export type LayerHistory = UndoHistory<Layers>;

const MAX_STEPS = 100;

export const createHistory = <T>(present: T): UndoHistory<T> => ({ past: [], present, future: [] });

export function pushHistory<T>(history: UndoHistory<T>, present: T, limit = MAX_STEPS): UndoHistory<T> {
  if (present === history.present) return history;
  return { past: [...history.past, history.present].slice(-limit), present, future: [] };
}

export function undoHistory<T>(history: UndoHistory<T>): UndoHistory<T> {
  const { past, present, future } = history;
  if (past.length === 0) return history;
  return { past: past.slice(0, -1), present: past.at(-1) as T, future: [present, ...future] };
}

export function redoHistory<T>(history: UndoHistory<T>): UndoHistory<T> {
  const { past, present, future } = history;
  if (future.length === 0) return history;
  return { past: [...past, present], present: future[0] as T, future: future.slice(1) };
}

/** For changes from outside, which are in every state: undoing own work must not undo that of others. */
export const mapHistory = <T>(history: UndoHistory<T>, change: (state: T) => T): UndoHistory<T> => ({
  past: history.past.map(change),
  present: change(history.present),
  future: history.future.map(change),
});
