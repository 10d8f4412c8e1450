/** Which threads are open side by side: plain data, and the steps between its states. */
import { isCloudSessionId } from "../home/cloudRuns/cloudRunSession.ts";
import { MOST_SIDE_THREADS } from "../home/threads/tiles.ts";
import { createLocalStore } from "../services/localStore.ts";

export interface Tiles {
  /** The main thread; null shows the composer for a new agent. */
  sel: string | null;
  side: readonly string[];
}

export const NO_TILES: Tiles = { sel: null, side: [] };

export const selectThread = (tiles: Tiles, id: string | null): Tiles => ({
  sel: id,
  side: tiles.side.filter((other) => other !== id),
});

export function openToSide(tiles: Tiles, id: string): Tiles {
  // A cloud run has the whole view.
  if (tiles.sel === null || isCloudSessionId(tiles.sel)) return selectThread(tiles, id);
  if (id === tiles.sel || tiles.side.includes(id)) return tiles;
  return { ...tiles, side: [...tiles.side, id].slice(0, MOST_SIDE_THREADS) };
}

export const closeSide = (tiles: Tiles, id: string): Tiles => ({
  ...tiles,
  side: tiles.side.filter((other) => other !== id),
});

/** The thread at the n-th place on the screen, counted from 1. */
export const threadAt = (tiles: Tiles, place: number): string | undefined =>
  [tiles.sel, ...tiles.side].filter((id) => id !== null)[place - 1];

export function readTiles(stored: unknown): Tiles {
  const { sel, side } = (stored ?? {}) as { sel?: unknown; side?: unknown };
  return {
    sel: typeof sel === "string" ? sel : null,
    side: Array.isArray(side) ? side.filter((id) => typeof id === "string").slice(0, MOST_SIDE_THREADS) : [],
  };
}

export const tilesStore = createLocalStore<Tiles>({
  key: "tw.aw.tiles",
  read: readTiles,
  followOtherWindows: false,
});
