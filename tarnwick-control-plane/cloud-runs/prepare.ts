/** A run's files, made ready for its agent. */
import path from "node:path";
import type { Account } from "../accounts/accounts.ts";
import { githubRepository, whyNoPush } from "../github/access.ts";
import { identityOf } from "../hosted-git/review.ts";
import type { Sandbox } from "../sandbox/sandbox.ts";
import { failure } from "../shared/errors.ts";
import { OUTAGE_MS, outlast } from "../shared/outlast.ts";
import { beginAt, EMPTY_TREE, type Git, type Ground, moveTo } from "../workplace/ground.ts";
import { findLeftBySetup } from "../workplace/leaks.ts";
import { githubTokenIn } from "../workplace/secrets.ts";
import {
  beginRepository,
  branchesOf,
  commitAt,
  copyOf,
  isSameRepository,
  openSource,
} from "../workplace/source.ts";
import {
  checkOutRepositories,
  gitAt,
  placeOf,
  type RunEnvironment,
  restoreSnapshot,
  runSetup,
  type Site,
  takeInNested,
  type Workplace,
} from "../workplace/workspace.ts";
import { AGENT_BRANCHES, hasOwnBranch, nextBranchName } from "./branches.ts";
import type { RunDesk } from "./desk.ts";
import { findLeft, findRepositories, readOthers, settleLeft } from "./leftWork.ts";
import { fetchInto } from "./publish.ts";
import { leaveOldPlace, pullUrlOf, readPlace } from "./pullPlace.ts";
import type { Run } from "./records.ts";
import type { RunServices } from "./work.ts";

export function workplaceOf(
  { request }: Run,
  chosen: RunEnvironment | null,
  folder: string,
): Workplace & { repos: [Workplace["repos"][number], ...Workplace["repos"]] } {
  const { repoUrl } = request;
  const named = chosen?.spec.repos ?? [];
  const own = named.find(({ url }) => isSameRepository(url, repoUrl));
  const first = own ?? { url: repoUrl, branch: "", path: "" };
  // One that the environment doesn't name takes the place of its first one, of which nothing is prepared then.
  const others = named.filter((repo) => repo !== (own ?? named[0]));
  const repos: [typeof first, ...typeof others] = [
    { ...first, branch: request.branch || first.branch },
    ...others,
  ];
  const environment = own ? chosen : chosen && { ...chosen, snapshot: null, spec: { ...chosen.spec, repos } };
  return { folder, environment, repos };
}

export async function prepareFiles(
  services: RunServices,
  account: Account,
  sandbox: Sandbox,
  workplace: Workplace,
  desk: RunDesk,
  signal: AbortSignal,
): Promise<void> {
  const { folder, environment, repos } = workplace;
  const [first, ...others] = repos as [Workplace["repos"][number]];
  const { request, branch: pushed, progress } = desk.run();
  if (sandbox.isClosed) desk.tell("egress_restricted");
  else desk.tell("not_closed_off", {}, "Its programs have your own rights on this computer.");
  const copy = copyOf(folder);
  const { names, standard } = await branchesOf(copy);
  // The files of an older run were cleared away, and what it knew of its pull request may be long past.
  desk.progress({ formerPull: undefined });
  const site = { secrets: environment?.secrets ?? [], signal };
  if (request.mode !== "ask") await requirePushable(services, account, request.repoUrl, site);
  const pull = await readPlace(services, account, desk, site);
  if (pull && pull.state !== "open") desk.progress({ formerPull: pullUrlOf(desk.run()) ?? undefined });
  const isTheirs = !hasOwnBranch(desk.run());
  const isOver =
    pull?.state === "merged" || (pull?.state === "closed" && isTheirs && !names.has(first.branch));
  const wanted = (isOver && pull?.target) || progress.base?.branch || first.branch;
  const isWantedThere = names.has(wanted);
  if (wanted && !isWantedThere && !isOver && (isTheirs || pushed === null))
    throw failure(422, `The repository has no branch “${wanted}”.`);
  let baseBranch = isWantedThere ? wanted : standard;
  if (baseBranch === null && request.mode !== "ask") {
    const source = await openSource(services, account, request.repoUrl, site);
    baseBranch = await beginRepository(source, folder, identityOf(account), signal);
    names.add(baseBranch);
  }
  baseBranch ??= "";
  const isThere = pushed !== null && !isOver && names.has(pushed);
  const from = isThere ? pushed : baseBranch;
  let setupFailures: string[] = [];
  if (environment?.snapshot) {
    desk.tell("snapshot_restore_started");
    await restoreSnapshot(environment.snapshot, folder, signal);
    desk.tell("snapshot_restored");
  }
  const isPrepared = Boolean(environment?.snapshot);
  const places = { ...workplace, repos: [{ ...first, branch: from }, ...others] };
  await checkOutRepositories(sandbox, places, signal, { isPrepared });
  const git = gitAt(sandbox, placeOf(sandbox, first), signal);
  const known = from && (await commitAt(folder, from));
  const earlier = (progress.earlier ?? 0) + Number(isOver);
  const branch = (isTheirs && !isOver) || isThere ? from : nextBranchName(desk, earlier);
  const [top = ""] = AGENT_BRANCHES.split("/");
  if (branch !== from && request.mode !== "ask" && names.has(top))
    throw failure(409, `A branch named “${top}” leaves no room for those of agents. Rename it first.`);
  if (branch !== from) await git(["switch", "--quiet", "--create", branch]);
  if (!isPrepared) setupFailures = await runSetup(sandbox, workplace, desk.tell, signal);
  const own = placeOf(sandbox, first);
  const beside = others.map((repo) => placeOf(sandbox, repo));
  const inside: string[] = [];
  for (const place of [own, ...beside]) inside.push(...(await takeInNested(sandbox, place, "new", signal)));
  const notPushed = new Set([...beside, ...inside, ...(await submodulesIn(git, own))]);
  notPushed.delete(own);
  const where = { sandbox, place: own, signal };
  // Whose commits these are is known of those that the run has seen before.
  const ground = { ...(progress.ground?.known === known && progress.ground), ...(await beginAt(git, known)) };
  if (environment) {
    const repositories = await findRepositories(where, [...notPushed]);
    await settleLeft(await findLeft(where, repositories));
  }
  desk.progress({
    isPrepared: true,
    others: await readOthers(where, [...notPushed]),
    setupFailures,
    leftBySetup: await findLeftBySetup(sandbox, site.secrets, signal),
    branch,
    earlier,
    ground,
    base: {
      ...((isThere && progress.base) || { commit: known || EMPTY_TREE, branch: baseBranch }),
      // What was only closed is proposed again for the same branch.
      ...(!isOver && pull?.state === "closed" && pull.target && { branch: pull.target }),
    },
    session: null,
  });
}

/** Before the work, not after it. */
async function requirePushable(
  services: RunServices,
  account: Account,
  address: string,
  { secrets, signal }: Pick<Site, "secrets" | "signal">,
): Promise<void> {
  const repository = githubRepository(services, address);
  if (!repository) return;
  const ask = () => whyNoPush(services, account, repository, githubTokenIn(secrets));
  const reason = await outlast(ask, signal, OUTAGE_MS);
  if (reason) throw failure(409, reason);
}

async function submodulesIn(git: Git, place: string): Promise<string[]> {
  const list = ["config", "--file", ".gitmodules", "--null", "--get-regexp", "^submodule\\..*\\.path$"];
  const listed = (await git(list, { answers: [0, 1] })).split("\0").filter(Boolean);
  return listed.map((entry) => path.posix.join(place, entry.slice(entry.indexOf("\n") + 1)));
}

/**
 * Others may have gone on since the run ended: pushed to its branch, or merged it, after which the run begins a new one
 * from theirs. Answers the files that the agent has to look at because both have changed them.
 */
export async function takeOverPushes(
  services: RunServices,
  account: Account,
  sandbox: Sandbox,
  workplace: Workplace,
  desk: RunDesk,
  signal: AbortSignal,
): Promise<string[]> {
  const { folder, repos, environment } = workplace;
  const [first] = repos as [Workplace["repos"][number]];
  const { request, progress, branch: pushed } = desk.run();
  const { branch, base, earlier = 0 } = progress;
  if (!branch || !base) return [];
  const site = { folder, secrets: environment?.secrets ?? [], signal };
  const source = await openSource(services, account, request.repoUrl, site);
  const git = gitAt(sandbox, placeOf(sandbox, first), signal);
  const ground = progress.ground ?? (await findGround(git, branch, base.commit));
  const pull = await readPlace(services, account, desk, site);
  if (!progress.ground) desk.progress({ ground });
  const clashes = await leaveOldPlace(services, account, desk, git, site, pull);
  if (desk.run().progress.branch !== branch) return clashes;
  const target = await fetchInto(git, source, folder, base.branch, signal);
  const newest = await fetchInto(git, source, folder, branch, signal);
  const go = async (commit: string, place: string) => {
    const moved = await moveTo(git, ground, commit, place);
    return { ...moved, change: { ground: moved.ground } };
  };
  // Hosts without pull requests show it by their commits alone.
  const isMerged = !pullUrlOf(desk.run()) && pushed && target && (await contains(git, target, ground.known));
  if (isMerged && request.ownBranch !== false) {
    const next = nextBranchName(desk, earlier + 1);
    const { conflicts, change } = await go(target, next);
    desk.progress({
      ...change,
      branch: next,
      earlier: earlier + 1,
      base: { commit: target, branch: base.branch },
    });
    return conflicts;
  }
  // The run may have ended after its push, before it could be told.
  if (newest && request.ownBranch !== false) desk.keep({ branch });
  if (!newest || newest === ground.known) {
    desk.progress({ ground });
    return [];
  }
  const { conflicts, change } = await go(newest, branch);
  desk.progress(change);
  return conflicts;
}

const contains = async (git: Git, branch: string, commit: string) =>
  commit !== "" && (await git(["merge-base", branch, commit], { answers: [0, 1] })) === commit;

/** Of a run that began before this was kept. */
async function findGround(git: Git, branch: string, base: string): Promise<Ground> {
  const pushed = ["rev-parse", "--verify", "--quiet", `refs/remotes/origin/${branch}`];
  const known = (await git(pushed, { answers: [0, 1] })) || (base === EMPTY_TREE ? "" : base);
  return { known, start: known };
}
