/** The checkout in which a session works, and what git and the host say of it. */
import { changedFilesOf } from "../../agents/session/changedFiles.ts";
import type { ListedSession } from "../../agents/types.ts";
import type { IconName } from "../../app/icons/Icon.tsx";
import { createListeners } from "../../lib/listeners.ts";
import { getCurrentPullRequest } from "../../services/git/pullRequests.ts";
import { getRepoStatus, type RepoStatus } from "../../services/repos/index.ts";
import { commonChangedDir, hasChangesAmong } from "./changes.ts";

/**
 * Only the prefix "cloud:" makes a session a cloud one; a missing or empty worktree counts as
 * local.
 */
export const sessionEnvironment = ({ worktree }: Pick<ListedSession, "worktree">): "cloud" | "local" =>
  worktree?.startsWith("cloud:") ? "cloud" : "local";

/**
 * Remembered per session object, so a changed session gets a new answer only if it is a new
 * object. The wrapper lets an undefined path be remembered too.
 */
const checkoutPaths = new WeakMap<ListedSession, { path: string | undefined }>();

/**
 * Finding the path may walk through all changed files, and each badge look-up asks for it, hence
 * the cache.
 */
export function sessionCheckoutPath(session: ListedSession): string | undefined {
  let known = checkoutPaths.get(session);
  if (!known) {
    known = { path: findCheckoutPath(session) };
    checkoutPaths.set(session, known);
  }
  return known.path;
}

/**
 * Prefers the session's worktree, then the folder shared by all its changes, then the workspace
 * root. With root "/w" and changes in "/w/app/a.ts" and "/w/app/b/c.ts" the shared folder is
 * "/w/app"; a further change in "/w/x.ts" leaves nothing below the root, so "/w" is used. A cloud
 * session has no path here.
 */
function findCheckoutPath(session: ListedSession): string | undefined {
  if (sessionEnvironment(session) === "cloud") return undefined;
  return session.worktree || commonChangedDir(session) || session.workspaceRoot || undefined;
}

// Pull requests

export interface PullRequestStatus {
  exists: boolean;
  number?: number;
  state?: string;
  isDraft?: boolean;
  title?: string;
  url?: string;
  headRef?: string;
  /**
   * True while a look-up runs; the other fields then still hold the previous answer.
   */
  loading: boolean;
}

/**
 * Keyed by checkout path, so sessions in the same checkout share one entry.
 */
const pullRequests = new Map<string, PullRequestStatus>();
const beingFetched = new Set<string>();
const listeners = createListeners();

export const getPullRequestStatus = (path: string): PullRequestStatus | undefined => pullRequests.get(path);
export const onPullRequestStatusChange = (listener: () => void): (() => void) => listeners.add(listener);

/**
 * The map is written before the listeners hear of it, so that they read the new status.
 */
function store(path: string, status: PullRequestStatus): PullRequestStatus {
  pullRequests.set(path, status);
  listeners.notify();
  return status;
}

/** Of the branch that is checked out there. A look-up under way answers later ones with what is known. */
export async function fetchPullRequestStatus(path: string): Promise<PullRequestStatus> {
  const known = pullRequests.get(path) ?? { exists: false, loading: false };
  if (beingFetched.has(path)) return known;
  beingFetched.add(path);
  store(path, { ...known, loading: true });
  // A look-up that fails is treated as having no answer, and doesn't reject the promise of the
  // caller.
  const found = await getCurrentPullRequest(path).catch(() => null);
  // Released before the result is stored: a listener that asks again on that notification can then
  // start a new look-up.
  beingFetched.delete(path);
  // After a failure the earlier answer is kept only if it belongs to the branch checked out now.
  // The branch is read after the wait, so a switch made meanwhile counts, and a pull request of
  // the old branch is dropped.
  const isSame = known.headRef === getRepoStatus(path)?.branch;
  if (!found && isSame) return store(path, { ...known, loading: false });
  if (!found?.exists) return store(path, { exists: false, loading: false });
  const { number, state, isDraft, title, url, headRef } = found;
  return store(path, { exists: true, number, state, isDraft, title, url, headRef, loading: false });
}

// Badges

export type GitBadge =
  "uncommitted" | "unpushed" | "pushed" | "pr-draft" | "pr-open" | "pr-merged" | "pr-closed";

export const GIT_BADGE_ICONS: Record<GitBadge, IconName> = {
  uncommitted: "pencil",
  unpushed: "arrow-up",
  pushed: "check",
  "pr-draft": "git-pull-request-draft",
  "pr-open": "git-pull-request",
  "pr-merged": "git-merge",
  "pr-closed": "git-pull-request-closed",
};

/**
 * A branch whose upstream was deleted on the remote counts as well, as long as the repository has
 * a remote.
 */
export const hasUpstream = (status: RepoStatus | undefined): boolean =>
  Boolean(status?.isRepo && status.remoteUrl && (status.upstream || status.isGone));

/**
 * The first match wins, with local work ahead of the pull request: a clean branch with 2 commits
 * ahead and an open pull request gives "unpushed", and "pr-open" only once ahead is 0. Without a
 * remote, a clean checkout has no badge.
 */
export function gitBadgeFor(
  status: RepoStatus | undefined,
  pullRequest: PullRequestStatus | undefined,
): GitBadge | undefined {
  if (!status?.isRepo) return undefined;
  if (status.dirty) return "uncommitted";
  if (!status.remoteUrl) return undefined;
  const state = pullRequest?.exists ? pullRequest.state?.toUpperCase() : undefined;
  // The branch of a merged pull request is often deleted on the server.
  const isThere = status.upstream || (status.isGone && state === "MERGED");
  if (!isThere || status.ahead > 0) return "unpushed";
  if (!pullRequest?.exists) return "pushed";
  if (state === "MERGED") return "pr-merged";
  if (state === "CLOSED") return "pr-closed";
  return pullRequest.isDraft ? "pr-draft" : "pr-open";
}

/** What others have left uncommitted or unpushed in the same folder says nothing about this session. */
export function sessionGitBadge(session: ListedSession): GitBadge | undefined {
  const path = sessionCheckoutPath(session);
  const status = path ? getRepoStatus(path) : undefined;
  if (!path || !status) return undefined;
  // Only changes to this session's own files count as dirty. The status is copied with the
  // narrower flag, because the original is shared with others.
  const dirty = status.dirty && hasChangesAmong(session, path, status.changed);
  const badge = gitBadgeFor({ ...status, dirty }, getPullRequestStatus(path));
  // A session in the plain folder that has changed nothing shows no "pushed" or "unpushed", but
  // still the badge of a pull request.
  const hasWork = session.worktree || changedFilesOf(session).length > 0;
  return hasWork || badge?.startsWith("pr-") ? badge : undefined;
}

/**
 * A missing badge and those such as "uncommitted" or "pushed" all fall under "no-pr".
 */
export const prStateFilterValue = (badge: GitBadge | undefined): string =>
  badge?.startsWith("pr-") ? badge : "no-pr";

export function gitBadgeTooltip(
  badge: GitBadge,
  { branch, upstream, isGone, ahead }: RepoStatus,
  pullRequest: PullRequestStatus | undefined,
): string {
  const number = pullRequest?.exists && pullRequest.number ? ` — PR #${pullRequest.number}` : "";
  switch (badge) {
    case "uncommitted":
      return `Uncommitted changes in this checkout${number}`;
    case "unpushed":
      // A deleted remote branch is told apart first, before the texts that speak of an upstream.
      if (isGone) return `Branch ${branch} was deleted on the remote`;
      if (!upstream) return `Branch ${branch ? `${branch} ` : ""}has never been pushed`;
      return `${ahead} commit${ahead === 1 ? "" : "s"} not pushed to ${upstream}${number}`;
    case "pushed":
      return `Pushed to ${upstream} — no pull request`;
    case "pr-draft":
      return `Draft pull request${number} — not ready for review`;
    case "pr-open":
      return `Pull request${number} awaiting review or merge`;
    case "pr-merged":
      return `Pull request${number} merged`;
    case "pr-closed":
      return `Pull request${number} closed without merging`;
  }
}
