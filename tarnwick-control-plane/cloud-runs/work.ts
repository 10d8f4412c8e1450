/** The work of one run, from the first clone to the pull request. Goes on where it was when the process died. */
import { existsSync, mkdirSync } from "node:fs";
import { HTTPException } from "hono/http-exception";
import { messageOf } from "../../src/lib/messageOf.ts";
import { createSerial } from "../../system/serial.ts";
import type { Account } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import { PassingFailure } from "../shared/errors.ts";
import { outlast } from "../shared/outlast.ts";
import { formsToHide } from "../workplace/credentials.ts";
import { takePicture, UntakenFiles } from "../workplace/pictures.ts";
import { copiesIn, copyOf, newestCommit, openSource } from "../workplace/source.ts";
import {
  fetchRepositories,
  mendRepositories,
  openWorkplace,
  placeOf,
  type RunEnvironment,
  type Site,
} from "../workplace/workspace.ts";
import type { Outcome } from "./agentSteps.ts";
import { subjectOf, titleOf } from "./branches.ts";
import { listUnpushed, readChanges } from "./changes.ts";
import { converse, leaksText, type Trouble } from "./converse.ts";
import { catchUp, findUnproposed, push, type Sender } from "./delivery.ts";
import type { RunDesk } from "./desk.ts";
import { takeOverFormer } from "./former.ts";
import { nameLeft, nameSome, tellLeft } from "./left.ts";
import { createModelDoor } from "./modelDoor.ts";
import { prepareFiles, workplaceOf } from "./prepare.ts";
import { openPullRequest } from "./publish.ts";
import { noteReaders } from "./readers.ts";
import { takePictures } from "./recording.ts";
import { createSender, taskTitle } from "./sender.ts";
import type { Spending } from "./spending.ts";
import { leaveWork } from "./unpushed.ts";

/**
 * Without runs, code that takes this type can't launch or stop runs through it; it reaches its own
 * run by the desk.
 */
export type RunServices = Omit<Services, "runs">;

/**
 * Opens the sandbox, makes the files ready and hands over to workTillDelivered. A new run fetches
 * everything; one that goes on mends its copies and takes in what others pushed. Once the sandbox
 * is open, each way out closes it.
 */
export async function workOnRun(
  services: RunServices,
  spending: Spending,
  account: Account,
  desk: RunDesk,
  chosen: RunEnvironment | null,
  { folder, signal }: { folder: string; signal: AbortSignal },
): Promise<Outcome> {
  const { request, id } = desk.run();
  const workplace = workplaceOf(desk.run(), chosen, folder);
  const { environment } = workplace;
  const [own, ...others] = workplace.repos;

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
      outlast(() => noteReaders(services, account, id, addresses), signal, services.settings.pauses.outage),
    ]);
  };
  // Ends the agent's turn but not the run: the model door aborts this one with its error, while
  // signal stays as it is, so that the work can still be pushed afterwards.
  const turnEnd = new AbortController();
  const models = createModelDoor(services, account, desk.run(), spending, (error) => turnEnd.abort(error));
  const open = async (withBuildSecrets: boolean) => {
    const sandbox = await openWorkplace(services, account, workplace, {
      doors: { models },
      withBuildSecrets,
    });
    // On an abort the sandbox is closed here and once more in the finally below, so close has to
    // bear a second call.
    signal.addEventListener("abort", () => void sandbox.close(), { once: true });
    return sandbox;
  };

  // The sandbox sees what comes into this folder later on.
  if (isNew) mkdirSync(copiesIn(folder), { recursive: true, mode: 0o700 });
  // Both are waited for even if one fails. With Promise.all a failed fetch would end the function
  // while the sandbox is still opening, and nobody would close it. For a run that goes on, the
  // second is just false.
  const [opened, fetched] = await Promise.allSettled([open(isNew), isNew && fetchFiles()]);
  if (opened.status === "rejected") throw opened.reason;
  let sandbox = opened.value;
  try {
    // Thrown inside the try, unlike the failure to open, because by now there is a sandbox to
    // close.
    if (fetched.status === "rejected") throw fetched.reason;
    // Made anew at each call, since sandbox may be replaced below; a site from before that would
    // point to the closed one.
    const siteNow = (): Site => ({
      sandbox,
      place: placeOf(sandbox, own),
      folder,
      secrets: environment?.secrets ?? [],
      signal,
    });
    let trouble: Trouble | null = null;
    if (isNew) {
      await prepareFiles(services, account, siteNow(), workplace, desk);
      // What was started during the setup still holds them.
      if (environment?.secrets.some(({ buildOnly }) => buildOnly)) {
        // The new sandbox opens without the build secrets. If that fails, sandbox is still the old
        // one, and the finally closes it again.
        await sandbox.close();
        sandbox = await open(false);
      }
    } else {
      await mendRepositories(sandbox, workplace, signal);
      // Their copies last longer than the access to where they came from.
      const opening = { secrets: environment?.secrets, signal };
      // The commit isn't used. The call is there to fail when the account can't reach the
      // repository any more. The run's own repository is seen to by takeUp.
      for (const { url, branch } of others)
        await newestCommit(await openSource(services, account, url, opening), branch, signal);
      // A run that only asks pushes nothing, so it has no branch to catch up with and starts
      // without trouble.
      if (request.mode !== "ask") {
        await takeOverFormer(siteNow(), desk);
        trouble = await takeUp(createSender(services, account, desk, siteNow()));
      }
    }
    // A run that was stopped in the meantime must not be set to running again.
    signal.throwIfAborted();
    desk.keep({ state: "running" });
    // The await matters: without it the finally would close the sandbox while the agent still
    // works in it.
    return await workTillDelivered({
      services,
      account,
      desk,
      environment,
      site: siteNow(),
      mend: () => mendRepositories(sandbox, workplace, signal),
      turnSignal: AbortSignal.any([signal, turnEnd.signal]),
      trouble,
    });
  } finally {
    // Taken away first, so that nobody looks at changes through a closed sandbox.
    desk.show(null);
    await sandbox.close();
  }
}

/** Others may have gone on since the run ended. Answers what the agent has to see to first. */
async function takeUp(run: Sender): Promise<Trouble | null> {
  try {
    await catchUp(run, await takePicture(run.scene, run.work(), run.listWritten()), true);
    // A copy, so that the trouble keeps its names when the sender's own list changes later.
    return run.conflicts.length > 0 ? { kind: "conflicts", files: [...run.conflicts] } : null;
  } catch (error) {
    // The agent can mend that, and what others have pushed is taken in when its work is.
    if (error instanceof UntakenFiles) return { kind: "untaken", reason: error.message };
    throw error;
  }
}

/** What can't be pushed is named already. */
export class KeptBack extends HTTPException {}

interface Task {
  services: RunServices;
  account: Account;
  desk: RunDesk;
  environment: RunEnvironment | null;
  site: Site;
  mend(): Promise<void>;
  /** Ends the agent's turn with the run, and when nothing is left to spend. */
  turnSignal: AbortSignal;
  /**
   * What the agent's first turn has to deal with, or null when it can start on the request itself.
   */
  trouble: Trouble | null;
}

/** The agent is told once of each thing that keeps its work back. */
async function workTillDelivered(task: Task): Promise<Outcome> {
  const { services, account, desk, environment, site, turnSignal } = task;
  const { place, folder, signal } = site;
  const { request, progress } = desk.run();
  const sender = createSender(services, account, desk, site);
  // Pictures share an index file, which git locks.
  const serial = createSerial();
  // The desk may call this while the agent works. Looks at the same place wait for one another.
  const look = () => serial(place, async () => (request.mode === "ask" ? null : readChanges(sender)));
  const known = { known: progress.work?.known ?? "HEAD", leftBySetup: progress.leftBySetup ?? [] };
  const hidden = await formsToHide(copyOf(folder), desk.secrets, known, signal);
  // Kinds of trouble the agent has already had a turn for.
  const told = new Set<Trouble["kind"]>();
  let { trouble } = task;
  // isDone is false in the first round. A further round begins only after a turn that was done,
  // when something still keeps the work back.
  for (let isDone = false; ; isDone = true) {
    desk.show(look);
    const outcome = await converse(services, site.sandbox, place, desk, environment, turnSignal, {
      trouble,
      isDone,
      hidden,
    }).catch((error: unknown): Outcome => {
      // With nothing left to spend, turnSignal is aborted and signal isn't: the turn counts as not
      // done, and leaveWork saves what it can. When the run itself is stopped both are aborted,
      // and the error goes on up, as does one that came without an abort.
      if (!turnSignal.aborted || signal.aborted) throw error;
      desk.tell("budget_exhausted");
      return { isDone: false, text: messageOf(error) };
    });
    desk.show(null);
    if (request.mode === "ask") return outcome;
    // One look may still be under way.
    await serial(place, task.mend);
    if (!outcome.isDone) {
      await leaveWork(sender, desk, site);
      return outcome;
    }
    if (trouble) told.add(trouble.kind);
    // The files the agent was last asked about. Read before the push, after which the list may be
    // emptied.
    const asked = desk.run().progress.conflicts ?? [];
    // Files left behind cost the agent one turn. After that they are merely named, and the push
    // goes ahead.
    trouble = await findTrouble(sender, desk, site, !told.has("left"));
    if (!trouble) {
      await propose(task, sender, outcome.text);
      await nameLeft(site, desk);
      desk.keep({ changes: await look() });
      // The switch stays on for runs that have no environment, which nobody expects to be shown.
      if (request.record && environment) await showResult(task, environment);
      return outcome;
    }
    // Other kinds get one turn each, but conflicts can arise anew while others push. If the agent
    // was asked about a.ts and a.ts is still left, that is again; if now only b.ts is in conflict,
    // it gets another turn.
    const isAgain =
      trouble.kind === "conflicts"
        ? trouble.areLeft && trouble.files.some((file) => asked.includes(file))
        : told.has(trouble.kind);
    if (isAgain) {
      desk.keep({ changes: await look() });
      desk.tell("kept_unpushed", {}, nameSome(await listUnpushed(sender)));
      throw new KeptBack(409, { message: reasonOf(trouble, environment?.name) });
    }
    // Kept for the comparison in the next round. Other troubles empty the list, so that a later
    // conflict doesn't pass for a repeated one.
    desk.progress({ conflicts: trouble.kind === "conflicts" ? trouble.files : [] });
  }
}

/** Brings the work to its branch, unless the agent has to see to something first. */
async function findTrouble(
  sender: Sender,
  desk: RunDesk,
  site: Site,
  mayAskForLeft: boolean,
): Promise<Trouble | null> {
  const left = await tellLeft(site, sender, desk);
  // Returns before the push, so that the agent can still move these changes to where they are
  // pushed from.
  if (left.length > 0 && mayAskForLeft) return { kind: "left", names: left };
  if (left.length > 0) desk.tell("left_behind", {}, nameSome(left));
  try {
    const problem = await push(sender, taskTitle(desk), true);
    if (!problem) desk.progress({ conflicts: [] });
    return problem;
  } catch (error) {
    // Becomes a trouble, as in takeUp, because the agent can mend it. Other errors end the work.
    if (error instanceof UntakenFiles) return { kind: "untaken", reason: error.message };
    throw error;
  }
}

/**
 * Puts a trouble into words for people. With an environment called “web”, the advice on
 * credentials ends in “Settings → Cloud Agents → “web””; leaveWork passes no name, and there it
 * ends at Cloud Agents.
 */
export function reasonOf(trouble: Trouble, environment?: string): string {
  if (trouble.kind === "conflicts")
    return `Others have changed the same as this run. Both versions still stand in: ${trouble.files.join(", ")}`;
  if (trouble.kind === "credentials")
    return `Nothing was pushed, because it would show credentials: ${leaksText(trouble.leaks)}. The work is kept: tell the agent what to write there instead. A mere setting, such as the name of a region, doesn't belong among the credentials. Remove it there before you start another run: Settings → Cloud Agents${environment ? ` → “${environment}”` : ""}.`;
  if (trouble.kind === "left")
    return `Changes were left where nothing is pushed from: ${trouble.names.join(", ")}`;
  if (trouble.kind === "refused" && trouble.isNewBranch)
    return `${trouble.reason}\nWhere it is the branch's name that the repository refuses, write “call the branch …”.`;
  return trouble.reason;
}

/** A pull request for what no other one holds. */
async function propose({ services, account, desk, site }: Task, sender: Sender, body: string): Promise<void> {
  // Read before the new address is kept, which overwrites prUrl.
  const { prUrl: former, request } = desk.run();
  // Cleared even if there turns out to be nothing to propose, so that the reason of an earlier
  // failure doesn't linger.
  desk.progress({ unproposed: undefined });
  const open = await findUnproposed(sender);
  if (!open) return;
  const run = desk.run();
  const texts = {
    // A further one is about what was said last.
    title: run.progress.work?.earlier ? taskTitle(desk) : titleOf(desk.hide(subjectOf(request))),
    body,
    source: open.branch,
    target: open.target,
  };
  try {
    const source = await sender.openSource();
    const ask = () => openPullRequest(services, account, source, texts, site.secrets);
    const pull = await outlast(ask, site.signal, services.settings.pauses.moment);
    if (!pull) return;
    desk.keep({ prUrl: pull });
    sender.save({ pull, target: open.target });
    // The run's own former pull request goes before the one it was started on. If the address is
    // the same as now, nothing is said.
    const earlier = former ?? request.pullUrl;
    if (earlier && earlier !== pull)
      desk.tell(
        "message",
        {},
        `This is in a [new pull request](${pull}); the [earlier one](${earlier}) is over.`,
      );
  } catch (error) {
    // A stopped run is no failed pull request: the abort goes on up instead of being noted.
    site.signal.throwIfAborted();
    const isBusy = error instanceof PassingFailure;
    const reason = isBusy
      ? "Its host is too busy for one now. It comes as soon as that is over."
      : desk.hide(messageOf(error));
    // The texts are kept only when the host was busy, since that pull request is still to come.
    // After other failures just the reason stays.
    desk.progress({ unproposed: { reason, ...(isBusy && { texts }) } });
    desk.tell("no_pull_request", {}, reason);
  }
}

/** The change is there with or without pictures of it. */
async function showResult(
  { services, account, desk, site }: Task,
  environment: RunEnvironment,
): Promise<void> {
  // Apart from an abort, what goes wrong here ends in a note: the work is pushed by now, and the
  // run must not fail for want of pictures.
  try {
    const artifacts = await takePictures(services, account, environment, site);
    if (!artifacts) {
      desk.tell("not_recorded", {}, "It takes an environment with a start command and a preview address.");
      return;
    }
    // Kept before it is told, so that whoever hears of it finds the artifacts.
    desk.keep({ artifacts });
    desk.tell("video_recorded");
  } catch (error) {
    site.signal.throwIfAborted();
    desk.tell("not_recorded", {}, messageOf(error));
  }
}
