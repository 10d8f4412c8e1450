/*
 * Remembers the workspace files last opened or saved, newest first, in a local store. Stored
 * entries without a text as their file are dropped on reading.
 */
import { createLocalStore } from "../localStore.ts";

export interface RecentWorkspace {
  /** Path of the `.code-workspace` file. */
  file: string;
  name: string;
}

const MAX_RECENT = 12;
const isRecent = (value: unknown): value is RecentWorkspace =>
  typeof (value as Partial<RecentWorkspace> | null)?.file === "string";

const recent = createLocalStore<RecentWorkspace[]>({
  key: "tarnwick.recentWorkspaces",
  read: (stored) => (Array.isArray(stored) ? stored.filter(isRecent) : []),
});

/** Newest first. */
export const getRecentWorkspaces = (): RecentWorkspace[] => recent.get();

export function recordRecentWorkspace(entry: RecentWorkspace): void {
  // A known file moves to the front with its new name; a thirteenth pushes out the oldest.
  recent.set((entries) => [entry, ...entries.filter(({ file }) => file !== entry.file)].slice(0, MAX_RECENT));
}
