/** What the editor shows for each workspace, kept so that it comes back with it. */
import { readStorage, writeStorage } from "../localStore.ts";
import { getWorkspaceModel } from "./model.ts";
import { getWorkspaceRoot } from "./root.ts";

/**
 * Read back by loadViewState field by field, so a field added here also needs its own fallback
 * there.
 */
export interface ViewState {
  tabs: { path: string; root: string }[];
  activePath: string | null;
  activeFileRoot: string;
  /** Id of the side bar's activity. */
  activity: string;
}

export const VIEW_STATE_KEY_PREFIX = "tarnwick.viewState:";
/**
 * Carries no "f:", "m:" or "s:" prefix, so no real scope can equal it; loading and saving both
 * skip it.
 */
const NOTHING_OPEN = "none";

/** Names the open workspace; the same folders give the same key, whatever their order. */
export function workspaceScopeKey(): string {
  const { file, isWorkspace, folders } = getWorkspaceModel();
  // The prefix keeps the kinds apart: a file and a folder with the same path get different keys.
  if (file) return `f:${file}`;
  if (isWorkspace && folders.length) {
    return `m:${folders
      .map(({ root }) => root)
      .sort()
      .join("|")}`;
  }
  const root = getWorkspaceRoot();
  return root ? `s:${root}` : NOTHING_OPEN;
}

const textOr = <T>(value: unknown, fallback: T): string | T => (typeof value === "string" ? value : fallback);

export function loadViewState(scopeKey = workspaceScopeKey()): ViewState | null {
  if (scopeKey === NOTHING_OPEN) return null;
  try {
    // A missing or empty entry is parsed as "null", which then fails the tabs check and gives
    // null.
    const stored = JSON.parse(readStorage(VIEW_STATE_KEY_PREFIX + scopeKey) || "null");
    if (!Array.isArray(stored?.tabs)) return null;
    // Tabs are checked one at a time, so a damaged one is dropped without losing its neighbours.
    const tabs = (stored.tabs as ({ path?: unknown; root?: unknown } | null)[]).flatMap((tab) =>
      typeof tab?.path === "string" ? [{ path: tab.path, root: textOr(tab.root, "") }] : [],
    );
    return {
      tabs,
      activePath: textOr(stored.activePath, null),
      activeFileRoot: textOr(stored.activeFileRoot, ""),
      activity: textOr(stored.activity, "explorer"),
    };
  } catch {
    // Text that doesn't parse counts as nothing stored.
    return null;
  }
}

export function saveViewState(state: ViewState, scopeKey = workspaceScopeKey()): void {
  if (scopeKey !== NOTHING_OPEN) writeStorage(VIEW_STATE_KEY_PREFIX + scopeKey, JSON.stringify(state));
}
