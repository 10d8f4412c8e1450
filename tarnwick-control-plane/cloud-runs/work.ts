/** The work of one run, from the first clone to the pull request. Goes on where it was when the process died. */
import { existsSync, mkdirSync } from "node:fs";
import { messageOf } from "../../src/lib/messageOf.ts";
import { createSerial } from "../../system/serial.ts";
import type { Account } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import { failure, PassingFailure } from "../shared/errors.ts";
import { OUTAGE_MS, outlast } from "../shared/outlast.ts";
import { EMPTY_TREE, type Git, UntakenFiles } from "../workplace/ground.ts";
import { formsToHide } from "../workplace/leaks.ts";
import { copiesIn, newestCommit, openSource } from "../workplace/source.ts";
import type { RunEnvironment } from "../workplace/workspace.ts";
import {
  fetchRepositories,
  gitAt,
  mendRepositories,
  openWorkplace,
  placeOf,
  type Site,
} from "../workplace/workspace.ts";
import type { Outcome } from "./agentSteps.ts";
import { hasOwnBranch, subjectOf, titleOf } from "./branches.ts";
import { readChanges } from "./changes.ts";
import { converse, leaksText } from "./converse.ts";
import type { RunDesk } from "./desk.ts";
import {
  findBeside,
  findIgnored,
  findInLfs,
  findLeft,
  findRepositories,
  nameOthers,
  settleLeft,
} from "./leftWork.ts";
import { createModelDoor } from "./modelDoor.ts";
import { takePictures } from "./pictures.ts";
import { prepareFiles, takeOverPushes, workplaceOf } from "./prepare.ts";
import {
  fetchTarget,
  forgetOwnPushes,
  openPullRequest,
  type Push,
  pushWork,
  type Refusal,
} from "./publish.ts";
import { leaveOldPlace, pullUrlOf, readPlace, wasLeftBehind } from "./pullPlace.ts";
import { noteReaders } from "./readers.ts";
import { listWritten, type PullTexts } from "./records.ts";
import type { Spending } from "./spending.ts";

const MOST_PUSHES = 5;

export type RunServices = Omit<Services, "runs">;

export async function workOnRun(
  services: RunServices,
  spending: Spending,
  account: Account,
  desk: RunDesk,
  chosen: RunEnvironment | null,
  { folder, signal }: { folder: string; signal: AbortSignal },
): Promise<Outcome> {
  const { request } = desk.run();
  const workplace = workplaceOf(desk.run(), chosen, folder);
  const { environment } = workplace;
  const [, ...others] = workplace.repos;

  // The files of old runs are cleared away.
  const isNew = !desk.run().progress.isPrepared || !existsSync(copiesIn(folder));
  const fetchFiles = async () => {
    // What is interrupted from here on has to begin anew.
    desk.progress({ isPrepared: false });
    if (environment?.withheld)
      desk.tell(
        "credentials_withheld",
        {},
        "Only runs on the environment's own repositories get them, from people who may write there.",
      );
    const addresses = workplace.repos.map(({ url }) => url);
    await Promise.all([
      fetchRepositories(services, account, workplace, desk.tell, signal),
      outlast(() => noteReaders(services, account, desk.run().id, addresses), signal, OUTAGE_MS),
    ]);
  };
  const turnEnd = new AbortController();
  const models = createModelDoor(services, account, desk.run(), spending, (error) => turnEnd.abort(error));
  const open = async (withBuildSecrets: boolean) => {
    const sandbox = await openWorkplace(services, account, workplace, {
      doors: { models },
      withBuildSecrets,
    });
    signal.addEventListener("abort", () => void sandbox.close(), { once: true });
    return sandbox;
  };

  // The sandbox sees what comes into this folder later on.
  if (isNew) mkdirSync(copiesIn(folder), { recursive: true, mode: 0o700 });
  const [opened, fetched] = await Promise.allSettled([open(isNew), isNew && fetchFiles()]);
  if (opened.status === "rejected") throw opened.reason;
  let sandbox = opened.value;
  try {
    if (fetched.status === "rejected") throw fetched.reason;
    let conflicts = isNew ? [] : (desk.run().progress.conflicts ?? []);
    let refusal: Refusal | undefined;
    if (isNew) {
      await prepareFiles(services, account, sandbox, workplace, desk, signal);
      // What was started during the setup still holds them.
      if (environment?.secrets.some(({ buildOnly }) => buildOnly)) {
        await sandbox.close();
        sandbox = await open(false);
      }
    } else {
      await mendRepositories(sandbox, workplace, signal);
      // Their copies last longer than the access to where they came from.
      const opening = { secrets: environment?.secrets, signal };
      for (const { url, branch } of others)
        await newestCommit(await openSource(services, account, url, opening), branch, signal);
      try {
        const fresh = await takeOverPushes(services, account, sandbox, workplace, desk, signal);
        conflicts = [...new Set([...conflicts, ...fresh])];
      } catch (error) {
        // The agent can mend that, and what others have pushed is taken in when its work is.
        if (!(error instanceof UntakenFiles)) throw error;
        refusal = { untaken: error.message };
      }
    }
    signal.throwIfAborted();
    desk.keep({ state: "running" });
    const place = placeOf(sandbox, workplace.repos[0]);
    const git = gitAt(sandbox, place);
    // Looks share an index file, which git locks.
    const serial = createSerial();
    const look = () =>
      serial(place, async () => {
        const { base, ground } = desk.run().progress;
        return base && ground ? readChanges(git, ground, base) : null;
      });
    let asked: string[] = [];
    const { base, leftBySetup = [] } = desk.run().progress;
    const known = { commit: base?.commit ?? EMPTY_TREE, leftBySetup };
    const hidden = await formsToHide(folder, desk.secrets, known, signal);
    for (let isDone = false; ; isDone = true) {
      desk.progress({ conflicts });
      desk.show(look);
      const outcome = await converse(
        services,
        sandbox,
        place,
        desk,
        environment,
        AbortSignal.any([signal, turnEnd.signal]),
        { conflicts, refusal, isDone, hidden },
      ).catch((error: unknown): Outcome => {
        if (!turnEnd.signal.aborted || signal.aborted) throw error;
        desk.tell("budget_exhausted");
        return { isDone: false, text: messageOf(error) };
      });
      desk.show(null);
      if (request.mode === "ask") return outcome;
      // One look may still be under way.
      await serial(place, () => mendRepositories(sandbox, workplace, signal));
      const site: Site = { sandbox, place, folder, secrets: environment?.secrets ?? [], signal };
      const unresolved = await findUnresolved(git, conflicts);
      if (unresolved.length > 0) {
        conflicts = unresolved;
        refusal = undefined;
        continue;
      }
      await forgetOwnPushes(git, folder);
      const { leftIgnored = [], ground, others: known = {} } = desk.run().progress;
      const repositories = await findRepositories(site, Object.keys(known));
      const written = listWritten(services.db, desk.run().id);
      const [left, beside, ignored, inLfs] = await Promise.all([
        findLeft(site, repositories),
        findBeside(site, written),
        findIgnored(git, written, ground?.start ?? ""),
        findInLfs(git, ground?.start ?? ""),
      ]);
      const fresh = (files: readonly string[], where: string) =>
        files.filter((name) => !leftIgnored.includes(name)).map((name) => `${name} (${where})`);
      const names = [
        ...left.map(({ name }) => name),
        ...fresh(beside, "beside the repository"),
        ...fresh(ignored, "ignored"),
        ...fresh(inLfs, "its content is in Git LFS"),
      ];
      if (names.length > 0 && asked.length === 0 && outcome.isDone) {
        asked = names;
        conflicts = [];
        refusal = { left: names };
        continue;
      }
      const push = await publish(services, account, site, desk, outcome).catch((error: unknown): Push => {
        const isFirst = !refusal || refusal.left;
        if (!(error instanceof UntakenFiles && isFirst)) throw error;
        return { isDone: false, conflicts: [], refusal: { untaken: error.message } };
      });
      const leaking = push.refusal?.leaks?.flatMap(({ files }) => files);
      if (leaking) desk.progress({ leftIgnored: [...leftIgnored, ...leaking] });
      // Told once: whoever does the same again will go on doing so.
      if (push.refusal && refusal && !refusal.left) throw refused(push.refusal, environment?.name);
      refusal = push.refusal;
      conflicts = push.conflicts;
      if (conflicts.length > 0 || refusal) continue;
      const untold = names.filter((name) => !asked.includes(name));
      if (untold.length > 0) desk.tell("left_behind", {}, untold.join(", "));
      await settleLeft(left);
      await nameOthers(site, repositories, desk);
      desk.progress({ conflicts, leftIgnored: [...beside, ...ignored, ...inLfs] });
      desk.keep({ changes: await look() });
      // The switch stays on for runs that have no environment, which nobody expects to be shown.
      if (request.record && environment && outcome.isDone)
        await showResult(services, account, environment, site, desk);
      return outcome;
    }
  } finally {
    desk.show(null);
    await sandbox.close();
  }
}

/**
 * Nobody wants both versions of a file pushed. Answers those that a merge of the agent's own has left so; fails where it
 * was `asked` to make one of them.
 */
async function findUnresolved(git: Git, asked: readonly string[]): Promise<string[]> {
  const merging = await git(["diff", "--name-only", "--diff-filter=U", "-z"]);
  const files = [...new Set([...asked, ...merging.split("\0").filter(Boolean)])];
  if (files.length === 0) return [];
  const search = ["--literal-pathspecs", "grep", "--files-with-matches", "-z", "-E", "^(<{7}|>{7}) "];
  const found = (await git([...search, "--", ...files], { answers: [0, 1] })).split("\0").filter(Boolean);
  if (found.some((file) => asked.includes(file)))
    throw failure(
      409,
      `Others have changed the same as this run. Both versions still stand in: ${found.join(", ")}`,
    );
  return found;
}

const refused = ({ leaks, reason = "" }: Refusal, environment = "the environment") =>
  failure(
    409,
    leaks
      ? `Nothing was pushed, because it would show credentials: ${leaksText(leaks)}. The work is kept: tell the agent what to write there instead. A mere setting, such as the name of a region, doesn't belong among the credentials. Remove it there before you start another run: Settings → Cloud Agents → “${environment}”.`
      : reason,
  );

/** Answers what the agent has to see to first. */
async function publish(
  services: RunServices,
  account: Account,
  site: Site,
  desk: RunDesk,
  outcome: Outcome,
): Promise<Push> {
  const { tell } = desk;
  const { request } = desk.run();
  /** A further pull request is about what was said last. */
  const titleNow = () => {
    const { earlier, task } = desk.run().progress;
    return titleOf(desk.hide((earlier && task) || subjectOf(request)));
  };
  const git = gitAt(site.sandbox, site.place, site.signal);
  const readNow = () => readPlace(services, account, desk, site);
  let pull = await readNow();
  let isDone = false;
  for (let tries = 1; ; tries++) {
    const conflicts = await leaveOldPlace(services, account, desk, git, site, pull);
    if (conflicts.length > 0) return { isDone, conflicts };
    const push = await pushWork(services, account, desk, site, titleNow());
    if (push.conflicts.length > 0 || push.refusal) return push;
    const { progress } = desk.run();
    if (push.isDone) {
      isDone = true;
      tell("pushed", { branch: progress.branch });
      desk.keep({ branch: progress.branch ?? null });
    }
    pull = await readNow();
    const goesOn = push.isGone || (push.isDone && (await wasLeftBehind(git, pull, progress)));
    if (!goesOn || tries === MOST_PUSHES) break;
  }
  const { branch, progress: now } = desk.run();
  const { base, formerPull, isUnproposed } = now;
  const opened = pullUrlOf(desk.run());
  const isOpen = opened !== null && opened !== formerPull;
  const isOwn = hasOwnBranch(desk.run()) || formerPull !== undefined;
  const nothing = { isDone, conflicts: [] };
  desk.progress({ unopened: undefined, whyNoPull: undefined, ...(isOpen && { isUnproposed: false }) });
  if (!branch || isOpen || !isOwn || !base?.branch || (formerPull && !isUnproposed)) return nothing;
  const texts: PullTexts = {
    title: titleNow(),
    body: outcome.isDone ? outcome.text : "",
    source: branch,
    target: base.branch,
  };
  try {
    const source = await openSource(services, account, request.repoUrl, site);
    const found = await fetchTarget(git, source, site.folder, base.branch, site.signal);
    if (found) texts.target = found.branch;
    if (texts.target !== base.branch) desk.progress({ base: { ...base, branch: texts.target } });
    const prUrl = await outlast(
      () => openPullRequest(services, account, source, texts, site.secrets),
      site.signal,
    );
    if (prUrl) desk.keep({ prUrl });
    // Somebody may have opened the earlier one again.
    const isAgain = prUrl === formerPull;
    desk.progress({ isUnproposed: false, ...(isAgain && { formerPull: undefined }) });
    if (prUrl && formerPull && !isAgain)
      tell(
        "message",
        {},
        `This is in a [new pull request](${prUrl}); the [earlier one](${formerPull}) is over.`,
      );
  } catch (error) {
    site.signal.throwIfAborted();
    const isBusy = error instanceof PassingFailure;
    const reason = isBusy
      ? "Its host is too busy for one now. It comes as soon as that is over."
      : desk.hide(messageOf(error));
    desk.progress({ whyNoPull: reason, ...(isBusy && { unopened: texts }) });
    tell("no_pull_request", {}, reason);
  }
  return nothing;
}

/** The change is there with or without pictures of it. */
async function showResult(
  services: RunServices,
  account: Account,
  environment: RunEnvironment,
  site: Site,
  desk: RunDesk,
): Promise<void> {
  try {
    const artifacts = await takePictures(services, account, environment, site);
    if (!artifacts) {
      desk.tell("not_recorded", {}, "It takes an environment with a start command and a preview address.");
      return;
    }
    desk.keep({ artifacts });
    desk.tell("video_recorded");
  } catch (error) {
    site.signal.throwIfAborted();
    desk.tell("not_recorded", {}, messageOf(error));
  }
}
