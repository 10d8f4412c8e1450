/** The repository that the user works in: also the active workspace root. */
import { createListeners } from "../../lib/listeners.ts";
import { createLocalStore } from "../localStore.ts";
import { getHostRoot, setOrchestratorOverride } from "../orchestrator/baseUrl.ts";
import { isVirtualRoot } from "../orchestrator/virtualFiles.ts";
import { registerRoot } from "../orchestrator/workspace.ts";
import { setWorkspaceRoot } from "../workspace/root.ts";
import { recordRecentRepo } from "./recent.ts";

let selected: string | null = null;
/** What was open last, so that the next start begins where the user left off. */
const lastOpen = createLocalStore<string | null>({
  key: "tarnwick.repos.last",
  read: (stored) => (typeof stored === "string" && stored ? stored : null),
  followOtherWindows: false,
});
const selectionListeners = createListeners<string | null>();
const openedListeners = createListeners<string>();

export const getSelectedRepo = (): string | null => selected;

/** What lies in the folder that was opened on another computer, such as its worktrees, is there too. */
function isOnHost(root: string): boolean {
  const host = getHostRoot();
  return host !== "" && `${root}/`.startsWith(host.replace(/\/?$/, "/"));
}

export function selectRepo(root: string | null): void {
  selected = root || null;
  const onHost = selected !== null && isOnHost(selected);
  if (!onHost) {
    if (getHostRoot()) setOrchestratorOverride(null);
    lastOpen.set(selected);
  }
  if (selected && !isVirtualRoot(selected)) {
    void registerRoot(selected);
    if (!onHost) recordRecentRepo(selected);
  }
  setWorkspaceRoot(selected);
  selectionListeners.notify(selected);
}

export function reopenLastRepo(): void {
  if (!selected && lastOpen.get()) selectRepo(lastOpen.get());
}

export const onSelectedRepoChanged = (listener: (root: string | null) => void): (() => void) =>
  selectionListeners.add(listener);

/** Announces a repository that the user has just opened; the window then shows it. */
export const emitRepoOpened = (root: string): void => openedListeners.notify(root);
export const onRepoOpened = (listener: (root: string) => void): (() => void) => openedListeners.add(listener);
