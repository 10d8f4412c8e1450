/** Keeps the search index of the open folder up to date in the background. The local service does the work. */
import { controlPlaneToken } from "../account.ts";
import { refreshRepoId } from "../git/repoId.ts";
import { createLooks } from "../looks.ts";
import { getOrchestratorBaseUrl, onOrchestratorOverrideChanged } from "../orchestrator/baseUrl.ts";
import { followCodeIndex } from "../orchestrator/codeIndex.ts";
import { isVirtualRoot } from "../orchestrator/virtualFiles.ts";
import { loadSettings, onSettingsChange } from "../settings/appSettings.ts";
import { getWorkspaceRoot, onWorkspaceChanged, onWorkspaceRootChanged } from "../workspace/index.ts";

const CHANGE_MS = 1500;

let stopRunning: (() => void) | null = null;

/** Starts the window's only indexer. Answers what stops it, also when it runs already. */
export function startCodebaseIndexer(): () => void {
  if (stopRunning) return stopRunning;
  let followed = "";
  let unfollow = () => {};
  let isStopped = false;

  const follow = async () => {
    const root = getWorkspaceRoot();
    const repoId = await refreshRepoId().catch(() => null);
    if (isStopped || root !== getWorkspaceRoot()) return;
    // Each file of a repository on GitHub would be a request of its own.
    const isIndexed = repoId && root && !isVirtualRoot(root) && controlPlaneToken();
    const { indexNewFolders } = loadSettings();
    const wanted = isIndexed ? JSON.stringify([getOrchestratorBaseUrl(), root, repoId, indexNewFolders]) : "";
    if (wanted === followed) return;
    unfollow();
    followed = wanted;
    unfollow = isIndexed ? followCodeIndex(root, repoId, indexNewFolders) : () => {};
  };
  const looks = createLooks(follow, CHANGE_MS);
  const stops = [
    // Somebody may have signed in, or named another origin.
    onWorkspaceChanged(looks.soon),
    onSettingsChange(looks.soon),
    onOrchestratorOverrideChanged(looks.soon),
    // Questions must not go to the former folder's index meanwhile.
    onWorkspaceRootChanged(() => void looks.now()),
  ];
  void looks.now();
  stopRunning = () => {
    isStopped = true;
    stopRunning = null;
    looks.stop();
    unfollow();
    for (const stop of stops) stop();
  };
  return stopRunning;
}
