/** Which sessions the home shows side by side. */
import type { ListedSession } from "../../agents/types.ts";

/** Beside the selected session. */
export const MOST_SIDE_THREADS = 2;

/** The selected session first; without one there are no tiles, whatever else is open. */
export function tilesOf(
  sessions: readonly ListedSession[],
  selected: string | null,
  panes: readonly string[],
): ListedSession[] {
  const ids = [...new Set([selected, ...panes])];
  const tiles = ids.flatMap((id) => sessions.find((session) => session.id === id) ?? []);
  return tiles[0]?.id === selected ? tiles : [];
}

/** An element that is moved in the page loses where it was scrolled to, so style sheets do the ordering. */
export const inSteadyOrder = (tiles: readonly ListedSession[]): ListedSession[] =>
  tiles.toSorted((a, b) => (a.id < b.id ? -1 : 1));

/** A session's parent, or itself, and all that were started from there. */
export function familyOf(sessions: readonly ListedSession[], session: ListedSession): ListedSession[] {
  const first = sessions.find(({ id }) => id === session.parentId) ?? session;
  return [first, ...sessions.filter(({ parentId }) => parentId === first.id)];
}
