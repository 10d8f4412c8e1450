/*
 * Keeps the stored list of folders opened last: recording a path puts it in front, and reading
 * drops stored entries without a string path.
 */
import { baseName } from "../../lib/paths.ts";
import { createLocalStore } from "../localStore.ts";

export interface RecentRepo {
  path: string;
  name: string;
  /** Milliseconds since the epoch. */
  at: number;
}

const MAX_RECENT = 12;
const isRecentRepo = (value: unknown): value is RecentRepo =>
  typeof (value as Partial<RecentRepo> | null)?.path === "string";

const recent = createLocalStore<RecentRepo[]>({
  key: "tarnwick.repos.recent",
  read: (stored) => (Array.isArray(stored) ? stored.filter(isRecentRepo) : []),
});

/** Newest first. */
export const getRecentRepos = (): RecentRepo[] => recent.get();

export function recordRecentRepo(path: string): void {
  const trimmed = path.trim();
  if (!trimmed) return;
  const entry = { path: trimmed, name: baseName(trimmed), at: Date.now() };
  // Filtering before the cut moves a known path to the front without a duplicate or pushing
  // another out.
  recent.set((repos) => [entry, ...repos.filter((repo) => repo.path !== trimmed)].slice(0, MAX_RECENT));
}
