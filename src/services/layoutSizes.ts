/** Sizes of panes that the user dragged, in whole pixels. Kept as they are; panes clamp while dragging. */
import { readStorage, writeStorage } from "./localStore.ts";

const keyOf = (name: string) => `tarnwick.layout.${name}`;

export function loadLayoutSize(name: string, fallback: number): number {
  const stored = Number(readStorage(keyOf(name)));
  return Number.isFinite(stored) && stored > 0 ? stored : fallback;
}

export function saveLayoutSize(name: string, size: number): void {
  writeStorage(keyOf(name), String(Math.round(size)));
}
