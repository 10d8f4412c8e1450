/** What git says of each listed repository, kept for the views that show many of them. */
import { createListeners } from "../../lib/listeners.ts";
import { changedPath } from "../git/paths.ts";
import { getOriginUrl } from "../git/remotes.ts";
import { getGitStatus } from "../git/status.ts";
import { isVirtualRoot } from "../orchestrator/virtualFiles.ts";
import { lookUponChanges } from "../workspace/changes.ts";
import { getWorkspaceRoot } from "../workspace/root.ts";

export interface RepoStatus {
  isRepo: boolean;
  branch: string;
  upstream: string;
  /** What the branch followed was deleted on the server. */
  isGone?: true;
  /** Where the repository comes from; "" without a remote. */
  remoteUrl: string;
  ahead: number;
  behind: number;
  dirty: boolean;
  /** What has changed, relative to the folder; a new folder ends with "/" and stands for all in it. */
  changed: readonly string[];
  /** A refresh is running. */
  loading: boolean;
}

const UNKNOWN: RepoStatus = {
  isRepo: false,
  branch: "",
  upstream: "",
  remoteUrl: "",
  ahead: 0,
  behind: 0,
  dirty: false,
  changed: [],
  loading: false,
};

const statuses = new Map<string, RepoStatus>();
const listeners = createListeners();

export const getRepoStatus = (root: string): RepoStatus | undefined => statuses.get(root);
export const onRepoStatusChanged = (listener: () => void): (() => void) => listeners.add(listener);

export async function refreshRepoStatus(root: string): Promise<RepoStatus> {
  store(root, { ...(statuses.get(root) ?? UNKNOWN), loading: true });
  const status = isVirtualRoot(root) ? UNKNOWN : await readStatus(root).catch(() => UNKNOWN);
  store(root, status);
  return status;
}

async function readStatus(root: string): Promise<RepoStatus> {
  const [status, remoteUrl] = await Promise.all([getGitStatus(root), getOriginUrl(root)]);
  const { isRepo, branch, upstream, isGone, ahead, behind, changes } = status;
  const changed = changes.map(({ path }) => changedPath(path));
  return {
    isRepo,
    branch,
    upstream,
    ...(isGone && { isGone }),
    remoteUrl,
    ahead,
    behind,
    dirty: changed.length > 0,
    changed,
    loading: false,
  };
}

function store(root: string, status: RepoStatus): void {
  statuses.set(root, status);
  listeners.notify();
}

/** The lists of folders that views show. */
const followed = new Set<readonly string[]>();

lookUponChanges(async () => {
  const root = getWorkspaceRoot();
  for (const path of new Set([...followed].flat()))
    if (path === root || path.startsWith(`${root}/`)) await refreshRepoStatus(path);
});

/** Until it is stopped, what is known of them is renewed with each change in the open folder. */
export function followRepoStatus(paths: readonly string[]): () => void {
  const shown = [...paths];
  followed.add(shown);
  return () => void followed.delete(shown);
}
