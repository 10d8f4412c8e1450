/** From the files in a sandbox to a branch and a pull request. */

import path from "node:path";
import { type GithubRefusalBody, githubReason } from "../../src/lib/githubRefusal.ts";
import type { Account } from "../accounts/accounts.ts";
import { githubFetch } from "../github/access.ts";
import type { Services } from "../group.ts";
import { pullPagePath } from "../hosted-git/pullPage.ts";
import { listPulls } from "../hosted-git/pulls.ts";
import { openPull } from "../hosted-git/review.ts";
import { beginAt, comeBack, type Git, moveTo, publicHead, uncommit } from "../workplace/ground.ts";
import { findCredentials, type Leak } from "../workplace/leaks.ts";
import { githubTokenIn, type RunSecret } from "../workplace/secrets.ts";
import {
  commitAt,
  copyOf,
  fetchBranch,
  newestDefaultBranch,
  openSource,
  pushCommits,
  RESULT,
  RefusedPush,
  receiveCommits,
  type Source,
  type SourceServices,
} from "../workplace/source.ts";
import { gitAt, type Site } from "../workplace/workspace.ts";
import { hasOwnBranch } from "./branches.ts";
import { commitWork, hasUnknownSubmodules } from "./commitWork.ts";
import type { RunDesk } from "./desk.ts";
import type { PullTexts } from "./records.ts";

const PACKED = "commits.bundle";
const MOST_TRIES = 5;
const MAYBE = { answers: [0, 1, 128] };

/** Why the agent has to look at its commits again. */
export interface Refusal {
  /** What would show the run's credentials. */
  leaks?: Leak[];
  /** What the repository's host says. */
  reason?: string;
  /** Why git takes in nothing of them. */
  untaken?: string;
  /** Where work stands that wouldn't be pushed. */
  left?: string[];
}

export interface Push {
  isDone: boolean;
  refusal?: Refusal;
  /** The branch isn't there any more. */
  isGone?: boolean;
  /** Files that others have changed, too, where the agent has: it has to look at them first. */
  conflicts: string[];
}

/**
 * An agent that reaches the repository's host may have pushed its work by itself, which tells nobody of it. Only what has
 * come through the copy counts as known to others.
 */
export const forgetOwnPushes = (git: Git, folder: string): Promise<string> =>
  git(["fetch", "--quiet", "--prune", copyOf(folder), "+refs/heads/*:refs/remotes/origin/*"]);

/** Brings the work to its branch, also when somebody else pushes there. */
export async function pushWork(
  services: SourceServices,
  account: Account,
  desk: Pick<RunDesk, "run" | "progress" | "secrets">,
  site: Site,
  title: string,
): Promise<Push> {
  const { sandbox, place, folder, signal, secrets } = site;
  const git = gitAt(sandbox, place, signal);
  const { request, progress } = desk.run();
  const { branch } = progress;
  let { ground } = progress;
  if (!branch || !ground) return { isDone: false, conflicts: [] };
  const isOwn = hasOwnBranch(desk.run());
  for (let tries = 1; ; tries++) {
    await commitWork(site, title);
    const isGone =
      ground.start && !(await git(["rev-parse", "-q", "--verify", `${ground.start}^{commit}`], MAYBE));
    if (isGone) {
      // The agent has begun the repository anew. What the setup had changed can't be told from its work any more.
      ground = { ...ground, start: ground.known };
      desk.progress({ ground });
    }
    await comeBack(git, ground.start, branch);
    if (ground.start && (await hasUnknownSubmodules(git, ground.start))) {
      await uncommit(git, ground.start);
      await commitWork(site, title);
    }
    const head = await publicHead(git, ground, isOwn ? (desk.run().progress.base?.commit ?? "") : null);
    const unknown = ["--not", "--remotes=origin"];
    if (!head || (await git(["rev-list", "--count", head, ...unknown])) === "0")
      return { isDone: false, conflicts: [] };
    await git(["update-ref", RESULT, head]);
    await git(["bundle", "create", "--quiet", `${sandbox.tmp}/${PACKED}`, RESULT, ...unknown]);
    await receiveCommits(folder, path.join(folder, "tmp", PACKED), signal);
    const leaks = await findCredentials(folder, desk.secrets, signal);
    if (leaks.length > 0) {
      const shown = leaks.flatMap(({ files }) => files);
      await uncommit(git, ground.start, shown);
      return { isDone: false, conflicts: [], refusal: { leaks } };
    }
    const source = await openSource(services, account, request.repoUrl, { secrets, signal });
    const before = await commitAt(folder, branch);
    // Before the push: whoever goes on after a crash finds nothing more to push.
    desk.progress({ isUnproposed: true });
    try {
      await pushCommits(source, folder, branch, before, isOwn, signal);
    } catch (error) {
      signal.throwIfAborted();
      const now = await fetchInto(git, source, folder, branch, signal);
      // Everything may have arrived, and only the answer got lost.
      if (now !== head) {
        if ((now ?? "") === before || tries === MOST_TRIES) {
          if (!(error instanceof RefusedPush)) throw error;
          await uncommit(git, ground.start);
          return { isDone: false, conflicts: [], refusal: { reason: error.message } };
        }
        // Its pull request may have been merged, and the branch removed with it.
        if (!now) return { isDone: false, conflicts: [], isGone: true };
        if ((await git(["merge-base", now, head], MAYBE)) === now) {
          // The agent has pushed it, or taken it in already.
          ground = { ...ground, theirs: now };
          continue;
        }
        const moved = await moveTo(git, ground, now, branch);
        ground = moved.ground;
        desk.progress({ ground });
        if (moved.conflicts.length > 0) return { isDone: false, conflicts: moved.conflicts };
        continue;
      }
    }
    await git(["update-ref", `refs/remotes/origin/${branch}`, head]);
    const pushed = { theirs: ground.known, ...ground, ...(await beginAt(git, head)) };
    desk.progress({ ground: pushed, replaced: before });
    return { isDone: true, conflicts: [] };
  }
}

/** Others' pushes to a branch, brought into the sandbox. Answers the newest commit, null without such a branch. */
export async function fetchInto(
  git: Git,
  source: Source,
  folder: string,
  branch: string,
  signal: AbortSignal,
): Promise<string | null> {
  const commit = branch ? await fetchBranch(source, folder, branch, signal) : null;
  if (!commit) return null;
  const place = `refs/remotes/origin/${branch}`;
  const known = await git(["rev-parse", "--verify", "--quiet", `${place}^{commit}`], MAYBE);
  if (known !== commit) await git(["fetch", "--quiet", copyOf(folder), `+refs/heads/${branch}:${place}`]);
  return commit;
}

/**
 * The branch that a pull request is for, as it is now. Where that is gone, its commits went into the default branch, or
 * belong there.
 */
export async function fetchTarget(
  git: Git,
  source: Source,
  folder: string,
  wanted: string,
  signal: AbortSignal,
): Promise<{ commit: string; branch: string } | null> {
  const find = async (branch: string) => {
    const commit = await fetchInto(git, source, folder, branch, signal);
    return commit && { commit, branch };
  };
  return (await find(wanted)) || (await find(await newestDefaultBranch(source, signal))) || null;
}

interface PullAnswer extends GithubRefusalBody {
  html_url?: string;
}

/** Answers the pull request's address; also of one that is open already, whoever has opened it. */
export async function openPullRequest(
  services: Pick<Services, "db" | "vault" | "settings" | "address">,
  account: Account,
  { hosted, github }: Source,
  texts: PullTexts,
  secrets?: readonly RunSecret[],
): Promise<string | null> {
  const { title, body, source, target } = texts;
  if (hosted) {
    const fields = { title, body, source_branch: source, target_branch: target };
    const there = listPulls(services.db, hosted.id, "open").find(
      ({ source_branch, target_branch }) => source_branch === source && target_branch === target,
    );
    const { number } = there ?? (await openPull(services.db, hosted, account, fields));
    return services.address() + pullPagePath(hosted.id, number);
  }
  if (!github) return null;
  const path = `/repos/${github.owner}/${github.name}/pulls`;
  const ownToken = githubTokenIn(secrets);
  const same = new URLSearchParams({ state: "open", head: `${github.owner}:${source}`, base: target });
  const open = await githubFetch(services, account, `${path}?${same}`, {}, ownToken);
  const [there] = open.ok ? ((await open.json()) as { html_url: string }[]) : [];
  if (there) return there.html_url;
  const request = { method: "POST", body: JSON.stringify({ title, body, head: source, base: target }) };
  const reply = await githubFetch(services, account, path, request, ownToken);
  const pull = (await reply.json()) as PullAnswer;
  const said = githubReason(pull);
  const reason = said?.includes("not accessible by")
    ? "What is connected at GitHub may push there, but not open pull requests. Give it that right."
    : said;
  if (!reply.ok || !pull.html_url) throw new Error(reason ?? `GitHub answered ${reply.status}.`);
  return pull.html_url;
}
