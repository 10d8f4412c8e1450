/** A run's files, made ready for its agent. */
import path from "node:path";
import { messageOf } from "../../src/lib/messageOf.ts";
import type { Account } from "../accounts/accounts.ts";
import { githubRepository, whyNoPush } from "../github/access.ts";
import { accessForRun } from "../hosted-git/transfer/runAccess.ts";
import { failure } from "../shared/errors.ts";
import { outlast } from "../shared/outlast.ts";
import { findLeftBySetup } from "../workplace/credentials.ts";
import { beginPictures } from "../workplace/pictures.ts";
import { githubTokenIn } from "../workplace/secrets.ts";
import { beginRepository, branchesOf, commitAt, copyOf, isSameRepository } from "../workplace/source.ts";
import { layOutSubmodule, listSubmodules } from "../workplace/submodules.ts";
import {
  checkOutRepositories,
  placeOf,
  type RunEnvironment,
  restoreSnapshot,
  runSetup,
  type Site,
  type Workplace,
} from "../workplace/workspace.ts";
import { AGENT_BRANCHES } from "./branches.ts";
import { begin, findPlace, type Sender } from "./delivery.ts";
import type { RunDesk } from "./desk.ts";
import { formerWork } from "./former.ts";
import { nameLeft, tellLeft } from "./left.ts";
import { noteReaders } from "./readers.ts";
import { noteOtherRepository, type Run } from "./records.ts";
import { createSender, requireWork } from "./sender.ts";
import type { RunServices } from "./work.ts";

/**
 * Puts the run's own repository first, which prepareFiles relies on. With an environment of theme
 * and site, a run on site gets site, theme. A run on a third repository, tool, gets tool, site:
 * theme gives up its place.
 */
export function workplaceOf(
  { request }: Run,
  chosen: RunEnvironment | null,
  folder: string,
): Workplace & { repos: [Workplace["repos"][number], ...Workplace["repos"]] } {
  const { repoUrl } = request;
  const named = chosen?.spec.repos ?? [];
  const own = named.find(({ url }) => isSameRepository(url, repoUrl));
  const first = own ?? { url: repoUrl, branch: "", path: "" };
  // A repository that the environment doesn't name takes the place of its first one, of which nothing is prepared then.
  const others = named.filter((repo) => repo !== (own ?? named[0]));
  // The branch asked for goes before the environment's. Both may be empty; choosePlace then takes
  // the repository's standard one.
  const repos: [typeof first, ...typeof others] = [
    { ...first, branch: request.branch || first.branch },
    ...others,
  ];
  // A snapshot is dropped when the run's repository isn't named in the environment, so files and
  // setup are made anew for the changed list.
  const environment = own ? chosen : chosen && { ...chosen, snapshot: null, spec: { ...chosen.spec, repos } };
  return { folder, environment, repos };
}

/**
 * The order matters: the branch is chosen before files are checked out, submodules are there
 * before the setup runs, and what lies around is recorded before the agent can add to it.
 * isPrepared is set last, so a run that fails or is stopped halfway doesn't count as prepared.
 */
export async function prepareFiles(
  services: RunServices,
  account: Account,
  site: Site,
  workplace: Workplace,
  desk: RunDesk,
): Promise<void> {
  const { sandbox, place: own, folder, signal } = site;
  const { environment, repos } = workplace;
  const [first, ...others] = repos as [Workplace["repos"][number]];
  const { request } = desk.run();
  const isQuestion = request.mode === "ask";
  if (sandbox.isClosed) desk.tell("egress_restricted");
  else desk.tell("not_closed_off", {}, "Its programs have your own rights on this computer.");
  // A question pushes nothing, so it needs no right to push.
  if (!isQuestion) await requirePushable(services, account, request.repoUrl, site);
  const from = await choosePlace(createSender(services, account, desk, site), desk, first.branch);
  if (environment?.snapshot) {
    desk.tell("snapshot_restore_started");
    await restoreSnapshot(environment.snapshot, folder, signal);
    desk.tell("snapshot_restored");
  }
  const isPrepared = Boolean(environment?.snapshot);
  // The chosen branch replaces the wanted one, which may be empty or, for a run that goes on, not
  // the branch its work is on.
  const places = { ...workplace, repos: [{ ...first, branch: from }, ...others] };
  await checkOutRepositories(sandbox, places, signal, { isPrepared });
  const modules = await layOutSubmodules(services, account, site, workplace, desk, from);
  const setupFailures = isPrepared ? [] : await runSetup(sandbox, workplace, desk.tell, signal);
  // Submodules that couldn't be had are listed with the failed setup commands. The search for what
  // the setup left has to wait until the setup is through.
  desk.progress({
    setupFailures: [...modules.missing, ...setupFailures],
    leftBySetup: await findLeftBySetup(sandbox, site.secrets, signal),
    session: null,
  });
  if (!isQuestion) {
    const clones = await beginPictures(site, requireWork(desk.run()).known);
    await begin(createSender(services, account, desk, site));
    const beside = others.map((repo) => placeOf(sandbox, repo));
    // A place can be found in more than one of these ways, and the set keeps it once. The run's
    // own is taken out, since its work is pushed and not just told.
    const all = new Set([...beside, ...clones, ...modules.places]);
    all.delete(own);
    desk.progress({ others: [...all], told: [] });
    // What was there before the agent is nothing that it has left.
    const silent = { ...desk, tell: () => {} };
    // Just `tell` is replaced in this desk, so what is recorded through its `progress` is still
    // kept.
    await tellLeft(site, createSender(services, account, desk, site), silent);
    await nameLeft(site, silent);
  }
  desk.progress({ isPrepared: true });
}

/** Brings the submodules into the run. Those that can't be had are named, to the user and to the agent. */
async function layOutSubmodules(
  services: RunServices,
  account: Account,
  site: Site,
  { repos }: Workplace,
  desk: RunDesk,
  branch: string,
): Promise<{ places: string[]; missing: string[] }> {
  const { id, request } = desk.run();
  // The branch is empty for a question about a repository without commits, which has no submodules
  // to list.
  const modules = branch ? await listSubmodules(site.folder, branch, request.repoUrl) : [];
  if (modules.length === 0) return { places: [], missing: [] };
  // Before they are there: the agent may read out of them, too.
  const addresses = [...repos, ...modules].map(({ url }) => url);
  await outlast(
    () => noteReaders(services, account, id, addresses),
    site.signal,
    services.settings.pauses.outage,
  );
  const missing: string[] = [];
  // One submodule that fails doesn't keep the next from being laid out.
  for (const module of modules) {
    try {
      const hosted = accessForRun(services, account, module.url);
      if (hosted) noteOtherRepository(services.db, id, hosted.repository.id);
      await layOutSubmodule(services, account, site, module);
    } catch (error) {
      // A stopped run ends here; otherwise its abort would be listed as a missing submodule.
      site.signal.throwIfAborted();
      missing.push(`${module.place}: ${desk.hide(messageOf(error))}`);
    }
  }
  if (missing.length > 0) desk.tell("submodules_missing", {}, missing.join("\n"));
  // The places include those of submodules that failed, as the agent may still put files there.
  return {
    places: modules.map(({ place }) => path.posix.join(site.place, place)),
    missing: missing.map((text) => `The submodule ${text}`),
  };
}

/** Where the run begins, or goes on though its files were cleared away. Answers the branch whose files it gets. */
async function choosePlace(run: Sender, desk: RunDesk, wanted: string): Promise<string> {
  const { folder, signal } = run.scene;
  const { names, standard } = await branchesOf(copyOf(folder));
  const { request } = desk.run();
  // Work taken over from before makes the run not new, so the branch check below is skipped: the
  // wanted branch may be gone by now.
  const former = formerWork(desk.run());
  if (former) desk.progress({ work: former });
  const isNew = !desk.run().progress.work;
  if (isNew && wanted && !names.has(wanted)) throw failure(422, `The repository has no branch “${wanted}”.`);
  let target = wanted || standard;
  // A question leaves an empty repository as it is and answers an empty branch. Other runs give it
  // a first commit, since a pull request needs a target.
  if (request.mode === "ask") return target ?? "";
  target ??= await beginRepository(await run.openSource(), folder, run.author, signal);
  const known = await commitAt(folder, target);
  // Without a branch of its own, the run works directly on the target.
  const branch = request.ownBranch === false ? target : run.nameBranch(0);
  if (isNew) desk.progress({ work: { branch, target, known, found: known, pull: request.pullUrl } });
  // What it knew may be long past.
  const place = isNew && !request.pullUrl ? { branch, target } : await findPlace(run);
  // Git can't hold a branch `tarnwick` beside one like `tarnwick/x`, because the first part of the
  // name would have to be both a branch and a folder.
  const [top = ""] = AGENT_BRANCHES.split("/");
  // If the run's branch has a commit, the work goes on from there; otherwise it starts at the
  // target. Only in the second case must the name still be free, as an existing branch has proved
  // that there is room.
  const from = (await commitAt(folder, place.branch)) ? place.branch : place.target;
  if (from !== place.branch && names.has(top))
    throw failure(409, `A branch named “${top}” leaves no room for those of agents. Rename it first.`);
  const start = await commitAt(folder, from);
  // These defaults hold for a new place, which has neither field; one from findPlace overrides
  // them.
  const { earlier, pull } = { pull: undefined, earlier: 0, ...place };
  run.save({ branch: place.branch, target: place.target, earlier, pull, known: start, found: start });
  return from;
}

/** Before the work, not after it. */
async function requirePushable(
  services: RunServices,
  account: Account,
  address: string,
  { secrets, signal }: Pick<Site, "secrets" | "signal">,
): Promise<void> {
  // For an address that isn't a GitHub repository there is nothing to ask.
  const repository = githubRepository(services, address);
  if (!repository) return;
  const ask = () => whyNoPush(services, account, repository, githubTokenIn(secrets));
  const reason = await outlast(ask, signal, services.settings.pauses.outage);
  if (reason) throw failure(409, reason);
}
