/** Keeps the search index of the open folder up to date in the background. */
import { controlPlaneToken, getAccount } from "../account.ts";
import { refreshRepoId } from "../git/repoId.ts";
import { isVirtualRoot } from "../orchestrator/virtualFiles.ts";
import { loadSettings, onSettingsChange } from "../settings/appSettings.ts";
import { getWorkspaceRoot, onWorkspaceChanged, onWorkspaceRootChanged } from "../workspace/index.ts";
import { type IndexState, readIndexState, syncCodebaseIndex } from "./sync.ts";

const FIRST_MS = 2000;
const CHANGE_MS = 1500;
const RETRY_MS = 30_000;

let stopRunning: (() => void) | null = null;
/** Of the folder that was open last, and whose index that is. */
let known: { state: IndexState; owner: string | undefined } | null = null;

/** Answers whether there is nothing left to do. */
async function indexOpenFolder(signal: AbortSignal): Promise<boolean> {
  const root = getWorkspaceRoot();
  const repoId = await refreshRepoId();
  // Each file of a repository on GitHub would be a request of its own.
  if (!repoId || !root || isVirtualRoot(root) || !controlPlaneToken()) return true;
  const owner = getAccount()?.email;
  if (known?.owner !== owner || known?.state.repoId !== repoId || known.state.root !== root)
    known = { owner, state: await readIndexState(repoId, root, signal) };
  if (known.state.files.size === 0 && !loadSettings().indexNewFolders) return true;
  return (await syncCodebaseIndex(known.state, signal)).isComplete;
}

/** One runs in a window. Answers what stops it, also when it runs already. */
export function startCodebaseIndexer(): () => void {
  if (stopRunning) return stopRunning;
  let pass: AbortController | null = null;
  let isAskedAgain = false;
  let isStopped = false;
  let timer: ReturnType<typeof setTimeout>;

  const schedule = (delay: number) => {
    clearTimeout(timer);
    timer = setTimeout(run, delay);
  };
  const run = async () => {
    pass = new AbortController();
    isAskedAgain = false;
    const isComplete = await indexOpenFolder(pass.signal).catch(() => false);
    pass = null;
    if (isStopped) return;
    if (isAskedAgain) schedule(CHANGE_MS);
    else if (!isComplete) schedule(RETRY_MS);
  };
  const onChange = () => {
    if (pass) isAskedAgain = true;
    else schedule(CHANGE_MS);
  };
  const stops = [
    onWorkspaceChanged(onChange),
    onSettingsChange(onChange),
    onWorkspaceRootChanged(() => {
      // Questions must not go to the former folder's index meanwhile.
      void refreshRepoId().catch(() => {});
      pass?.abort();
      onChange();
    }),
  ];
  schedule(FIRST_MS);
  stopRunning = () => {
    isStopped = true;
    stopRunning = null;
    clearTimeout(timer);
    pass?.abort();
    for (const stop of stops) stop();
  };
  return stopRunning;
}
