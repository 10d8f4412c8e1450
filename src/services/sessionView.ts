/** How the session list is grouped and filtered, and what in it counts as read or folded away. */
import { createListeners } from "../lib/listeners.ts";
import { createLocalStore, readStorage, writeStorage } from "./localStore.ts";

export type SessionGroupBy = "workspace" | "repository" | "updated" | "status" | "environment";

export interface SessionViewPrefs {
  groupBy: SessionGroupBy;
  /** Extra facts on the rows: "branch", "workspace", "machine", "updated". */
  display: readonly string[];
  /** A session shows only when both its status and its pull request's state are listed. */
  status: readonly string[];
  env: readonly string[];
  source: readonly string[];
  /** Cloud runs of the whole team instead of the user's own. */
  teamRuns: boolean;
  showArchived: boolean;
}

export const SESSION_STATUS_FILTERS = [
  "needs-attention",
  "unread",
  "working",
  "draft",
  "done",
  "pr-draft",
  "pr-open",
  "pr-merged",
  "pr-closed",
  "no-pr",
] as const;
export const SESSION_ENV_FILTERS = ["cloud", "local"] as const;
export const SESSION_SOURCE_FILTERS = [
  "desktop",
  "mobile",
  "web",
  "cli",
  "setup",
  "slack",
  "linear",
  "github",
] as const;

export const DEFAULT_SESSION_VIEW_PREFS: SessionViewPrefs = {
  groupBy: "repository",
  display: [],
  status: SESSION_STATUS_FILTERS,
  env: SESSION_ENV_FILTERS,
  source: SESSION_SOURCE_FILTERS,
  teamRuns: false,
  showArchived: true,
};

const prefs = createLocalStore<SessionViewPrefs>({
  key: "tarnwick.agents.view",
  read: (stored) => {
    const given = Object.entries(stored ?? {}).filter(([, value]) => value !== null);
    return { ...DEFAULT_SESSION_VIEW_PREFS, ...(Object.fromEntries(given) as Partial<SessionViewPrefs>) };
  },
});
export const getSessionViewPrefs = prefs.get;

const change = (patch: Partial<SessionViewPrefs>) => prefs.set((current) => ({ ...current, ...patch }));
const toggled = (list: readonly string[], value: string): string[] =>
  list.includes(value) ? list.filter((other) => other !== value) : [...list, value];

export const setSessionGroupBy = (groupBy: SessionGroupBy): void => change({ groupBy });
export const toggleSessionDisplayField = (id: string): void =>
  change({ display: toggled(prefs.get().display, id) });
export const toggleSessionStatusFilter = (id: string): void =>
  change({ status: toggled(prefs.get().status, id) });
export const toggleSessionEnvFilter = (id: string): void => change({ env: toggled(prefs.get().env, id) });
export const toggleSessionSourceFilter = (id: string): void =>
  change({ source: toggled(prefs.get().source, id) });
export const toggleTeamRuns = (): void => change({ teamRuns: !prefs.get().teamRuns });
export const toggleShowArchived = (): void => change({ showArchived: !prefs.get().showArchived });

/** Sessions without activity since then count as read. Milliseconds. */
const watermark = createLocalStore<number>({
  key: "tarnwick.agents.readWatermark",
  read: (stored) => Number(stored) || 0,
  encode: String,
  decode: (text) => text,
});
export const getReadWatermark = watermark.get;
export function markAllSessionsRead(
  entries: readonly { createdAt?: number; finishedAt?: number | null }[],
): void {
  const times = entries.flatMap((entry) => [entry.createdAt ?? 0, entry.finishedAt ?? 0]);
  watermark.set(times.reduce((newest, time) => Math.max(newest, time), Date.now()));
}

/** Rises with every request to fold all groups of every session list on the page. */
const COLLAPSE_TICK_KEY = "tarnwick.agents.collapseTick";
const collapseListeners = createListeners();
export const getCollapseTick = (): number =>
  Number(readStorage(COLLAPSE_TICK_KEY, () => sessionStorage)) || 0;
export function collapseAllSessionGroups(): void {
  writeStorage(COLLAPSE_TICK_KEY, String(getCollapseTick() + 1), () => sessionStorage);
  collapseListeners.notify();
}

export const ARCHIVED_GROUP_KEY = "__archived__";
const collapsedGroups = createLocalStore<readonly string[]>({
  key: "tarnwick.agents.collapsed",
  read: (stored) => (Array.isArray(stored) ? (stored as string[]) : [ARCHIVED_GROUP_KEY]),
  followOtherWindows: false,
});
export const loadCollapsedGroups = (): Set<string> => new Set(collapsedGroups.get());
export const saveCollapsedGroups = (groups: ReadonlySet<string>): void => collapsedGroups.set([...groups]);

/** Called when anything changes that the list draws from here. */
export function onSessionViewChange(listener: () => void): () => void {
  const stops = [prefs.subscribe(listener), watermark.subscribe(listener), collapseListeners.add(listener)];
  return () => {
    for (const stop of stops) stop();
  };
}
