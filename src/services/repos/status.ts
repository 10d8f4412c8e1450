/** What git says of each listed repository, kept for the views that show many of them. */
import { createListeners } from "../../lib/listeners.ts";
import { getOriginUrl } from "../git/remotes.ts";
import { getGitStatus } from "../git/status.ts";
import { isVirtualRoot } from "../orchestrator/virtualFiles.ts";

export interface RepoStatus {
  isRepo: boolean;
  branch: string;
  upstream: string;
  /** Of the remote "origin"; "" without one. */
  remoteUrl: string;
  ahead: number;
  behind: number;
  dirty: boolean;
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
  const { isRepo, branch, upstream, ahead, behind, changes } = status;
  return { isRepo, branch, upstream, remoteUrl, ahead, behind, dirty: changes.length > 0, loading: false };
}

function store(root: string, status: RepoStatus): void {
  statuses.set(root, status);
  listeners.notify();
}
