/** The work of one run, from the first clone to the pull request. Goes on where it was when the process died. */
import { existsSync } from "node:fs";
import { messageOf } from "../../src/lib/messageOf.ts";
import { createSerial } from "../../system/serial.ts";
import type { Account } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import { identityOf } from "../hosted-git/review.ts";
import { failure } from "../shared/errors.ts";
import type { Git } from "../workplace/ground.ts";
import { copiesIn, isSameRepository, openSource } from "../workplace/source.ts";
import type { RunEnvironment } from "../workplace/workspace.ts";
import {
  fetchRepositories,
  gitAt,
  openWorkplace,
  placeOf,
  type Site,
  type Workplace,
} from "../workplace/workspace.ts";
import type { Outcome } from "./agentSteps.ts";
import { readChanges } from "./changes.ts";
import { converse } from "./converse.ts";
import type { RunDesk } from "./desk.ts";
import { createModelDoor } from "./modelDoor.ts";
import { takePictures } from "./pictures.ts";
import { prepareFiles, takeOverPushes } from "./prepare.ts";
import { openPullRequest, pushWork, titleOf } from "./publish.ts";
import { noteReaders } from "./readers.ts";
import type { Spending } from "./spending.ts";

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
  const { repoUrl } = request;
  const [first, ...others] = chosen?.spec.repos ?? [];
  const isOwn = first !== undefined && isSameRepository(first.url, repoUrl);
  const own = isOwn ? first : { branch: "", path: "" };
  // What was prepared holds the environment's own repositories.
  const environment = chosen && { ...chosen, snapshot: isOwn ? chosen.snapshot : null };
  const workplace: Workplace = {
    folder,
    environment,
    repos: [{ url: repoUrl, path: own.path, branch: request.branch || own.branch }, ...others],
  };

  // The files of old runs are cleared away.
  const isNew = !desk.run().progress.isPrepared || !existsSync(copiesIn(folder));
  if (isNew) {
    if (environment?.withheld)
      desk.tell(
        "credentials_withheld",
        {},
        "Only runs on the environment's own repositories get them, from people who may write there.",
      );
    const addresses = workplace.repos.map(({ url }) => url);
    await Promise.all([
      fetchRepositories(services, account, workplace, desk.tell, signal),
      noteReaders(services, account, desk.run().id, addresses),
    ]);
  }
  const turnEnd = new AbortController();
  const models = createModelDoor(services, account, desk.run(), spending, (error) => turnEnd.abort(error));
  const open = async (withBuildSecrets: boolean) => {
    const sandbox = await openWorkplace(services, workplace, {
      doors: { models },
      environment: identityOf(account),
      withBuildSecrets,
    });
    signal.addEventListener("abort", () => void sandbox.close(), { once: true });
    return sandbox;
  };

  let sandbox = await open(isNew);
  try {
    let conflicts = isNew ? [] : (desk.run().progress.conflicts ?? []);
    if (isNew) {
      await prepareFiles(services, account, sandbox, workplace, desk, signal);
      // What was started during the setup still holds them.
      if (environment?.secrets.some(({ buildOnly }) => buildOnly)) {
        await sandbox.close();
        sandbox = await open(false);
      }
    } else {
      const fresh = await takeOverPushes(services, account, sandbox, workplace, desk, signal);
      conflicts = [...new Set([...conflicts, ...fresh])];
    }
    signal.throwIfAborted();
    desk.keep({ state: "running" });
    const place = placeOf(sandbox, workplace.repos[0] as Workplace["repos"][number]);
    const git = gitAt(sandbox, place);
    // Looks share an index file, which git locks.
    const serial = createSerial();
    const look = () =>
      serial(place, async () => {
        const { base, ground } = desk.run().progress;
        return base && ground ? readChanges(git, ground, base) : null;
      });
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
        { conflicts, isDone },
      ).catch((error: unknown): Outcome => {
        if (!turnEnd.signal.aborted || signal.aborted) throw error;
        desk.tell("budget_exhausted");
        return { isDone: false, text: messageOf(error) };
      });
      desk.show(null);
      if (request.mode === "ask") return outcome;
      const site: Site = { sandbox, place, folder, secrets: environment?.secrets ?? [], signal };
      await requireResolved(git, conflicts);
      conflicts = await publish(services, account, site, desk, outcome);
      if (conflicts.length > 0) continue;
      desk.progress({ conflicts });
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

/** Nobody wants both versions of a file pushed. */
async function requireResolved(git: Git, files: readonly string[]): Promise<void> {
  if (files.length === 0) return;
  const left = await git(["grep", "--files-with-matches", "-E", "^(<{7}|>{7}) ", "--", ...files], {
    answers: [0, 1],
  });
  if (left)
    throw failure(409, `Others have changed the same as this run. Both versions still stand in: ${left}`);
}

/** Answers the files in which the agent has to resolve conflicts first. */
async function publish(
  services: RunServices,
  account: Account,
  site: Site,
  desk: RunDesk,
  outcome: Outcome,
): Promise<string[]> {
  const { tell } = desk;
  const { request, progress } = desk.run();
  // A further pull request is about what was said last.
  const title = titleOf((progress.earlier && progress.task) || request.prompt);
  const { isDone, conflicts } = await pushWork(services, account, desk, site, title);
  if (conflicts.length > 0) return conflicts;
  if (isDone) {
    tell("pushed", { branch: progress.branch });
    desk.keep({ branch: progress.branch ?? null });
  }
  const { branch, prUrl: opened } = desk.run();
  const target = progress.base?.branch;
  const { formerPull } = progress;
  const isOpen = opened !== null && opened !== formerPull;
  if (!branch || isOpen || request.ownBranch === false || !target || (formerPull && !isDone)) return [];
  try {
    const source = await openSource(services, account, request.repoUrl, site.secrets);
    const body = outcome.isDone ? outcome.text : "";
    const prUrl = await openPullRequest(
      services,
      account,
      source,
      { title, body, source: branch, target },
      site.secrets,
    );
    if (prUrl) desk.keep({ prUrl });
    if (prUrl && formerPull)
      tell(
        "message",
        {},
        `This is in a [new pull request](${prUrl}); the [earlier one](${formerPull}) is over.`,
      );
  } catch (error) {
    site.signal.throwIfAborted();
    tell("no_pull_request", {}, messageOf(error));
  }
  return [];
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
