import { useEffect } from "react";
import type { ListedSession } from "../../agents/types.ts";
import { inBackground } from "../../services/looks.ts";
import { followRepoStatus, getRepoStatus, refreshRepoStatus } from "../../services/repos/index.ts";
import { onWorkspaceRootChanged } from "../../services/workspace/index.ts";
import { fetchPullRequestStatus, hasUpstream, sessionCheckoutPath } from "./checkout.ts";

const STATUS_PERIOD_MS = 30_000;
const PULL_REQUEST_DELAY_MS = 1500;
const PULL_REQUEST_PERIOD_MS = 120_000;
const AT_ONCE = 2;

/** Visits each path at once and then in every period, but never while the last round is still at work. */
function startRounds(
  paths: readonly string[],
  periodMs: number,
  visit: (path: string) => Promise<unknown>,
): () => void {
  let waiting: string[] = [];
  let atWork = 0;
  const work = async () => {
    atWork += 1;
    for (let path = waiting.shift(); path !== undefined; path = waiting.shift())
      await inBackground(() => visit(path as string)).catch(() => undefined);
    atWork -= 1;
  };
  const start = () => {
    if (atWork > 0) return;
    waiting = [...paths];
    for (let i = 0; i < AT_ONCE; i++) void work();
  };
  start();
  const timer = setInterval(start, periodMs);
  return () => {
    clearInterval(timer);
    waiting = [];
  };
}

const lookUpPullRequest = async (path: string) => {
  if (hasUpstream(getRepoStatus(path))) await fetchPullRequestStatus(path);
};

function startPolls(paths: readonly string[]): () => void {
  const stops = [startRounds(paths, STATUS_PERIOD_MS, refreshRepoStatus)];
  const delay = setTimeout(() => {
    stops.push(startRounds(paths, PULL_REQUEST_PERIOD_MS, lookUpPullRequest));
  }, PULL_REQUEST_DELAY_MS);
  return () => {
    clearTimeout(delay);
    for (const stop of stops) stop();
  };
}

/** Keeps the git state of the sessions' checkouts fresh while they are shown. */
export function useGitPolls(sessions: readonly ListedSession[]): void {
  const key = [...new Set(sessions.map(sessionCheckoutPath))].filter(Boolean).sort().join("\n");
  useEffect(() => {
    if (!key) return;
    const paths = key.split("\n");
    let stop = startPolls(paths);
    // The service reads open folders only: what it refused before may be readable now.
    const stopFollowing = onWorkspaceRootChanged(() => {
      stop();
      stop = startPolls(paths);
    });
    // What was just changed, or committed, shows before the next round.
    const stopWatching = followRepoStatus(paths);
    return () => {
      stopWatching();
      stopFollowing();
      stop();
    };
  }, [key]);
}
