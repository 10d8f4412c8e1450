/** The repository that the user works in: also the active workspace root. */
import { hostOfFolder, pathOnHost } from "../../lib/folderAddress.ts";
import { createListeners } from "../../lib/listeners.ts";
import { createLocalStore } from "../localStore.ts";
import { getHost, setOrchestratorOverride } from "../orchestrator/baseUrl.ts";
import { isVirtualRoot } from "../orchestrator/virtualFiles.ts";
import { registerRoot } from "../orchestrator/workspace.ts";
import { requestRemoteOpen } from "../remote/openRequests.ts";
import { getWorkspaceRoot, setWorkspaceRoot } from "../workspace/root.ts";
import { recordRecentRepo } from "./recent.ts";

/** What was open last, so that the next start begins where the user left off. */
const lastOpen = createLocalStore<string | null>({
  key: "tarnwick.repos.last",
  read: (stored) => (typeof stored === "string" && stored ? stored : null),
  followOtherWindows: false,
});
const openedListeners = createListeners<string>();

/** For a folder of another computer the user is asked to connect to that first. Answers whether it was so. */
export function asksToConnect(root: string): boolean {
  const host = hostOfFolder(root);
  const isAway = host !== "" && host !== getHost();
  if (isAway) requestRemoteOpen(host, pathOnHost(root));
  return isAway;
}

/** Opens a folder. The open one can be selected again, for whatever serves it by now to get to know it. */
export function selectRepo(root: string | null): void {
  if (root && asksToConnect(root)) return;
  if (!hostOfFolder(root ?? "")) {
    if (getHost()) setOrchestratorOverride(null);
    lastOpen.set(root || null);
  }
  if (root && !isVirtualRoot(root)) {
    void registerRoot(root);
    recordRecentRepo(root);
  }
  setWorkspaceRoot(root);
}

export function reopenLastRepo(): void {
  if (!getWorkspaceRoot() && lastOpen.get()) selectRepo(lastOpen.get());
}

/** Announces a repository that the user has just opened; the window then shows it. */
export const emitRepoOpened = (root: string): void => openedListeners.notify(root);
export const onRepoOpened = (listener: (root: string) => void): (() => void) => openedListeners.add(listener);
