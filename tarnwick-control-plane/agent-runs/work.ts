/** The work of one run, from the first clone to the pull request. Goes on where it was when the process died. */
import { existsSync } from "node:fs";
import { messageOf } from "../../src/lib/messageOf.ts";
import type { ContinueRequest, SessionSpec, TurnOptions } from "../../src/lib/orchestratorApi.ts";
import type { Account } from "../accounts/accounts.ts";
import type { RunEnvironment } from "../environments/forRun.ts";
import { identityOf } from "../hosted-git/review.ts";
import type { Sandbox } from "../sandbox/sandbox.ts";
import { failure } from "../shared/errors.ts";
import type { Services } from "../shared/group.ts";
import { runAgentTurn } from "./agent.ts";
import { createStepTeller, type Outcome } from "./agentSteps.ts";
import { readChanges } from "./changes.ts";
import { createModelDoor } from "./modelDoor.ts";
import { takePictures } from "./pictures.ts";
import { commitWork, newBranchName, openPullRequest, pushWork, titleOf } from "./publish.ts";
import type { Progress, Run } from "./records.ts";
import {
  copiesIn,
  copyOf,
  defaultBranchOf,
  fetchBranch,
  hasBranch,
  isSameRepository,
  openSource,
} from "./source.ts";
import type { Spending } from "./spending.ts";
import {
  checkOutRepositories,
  fetchRepositories,
  gitInside,
  openWorkplace,
  placeOf,
  restoreSnapshot,
  runSetup,
  type Tell,
  type Workplace,
} from "./workspace.ts";

export type RunServices = Omit<Services, "runs">;

/** How the work tells what became of it, and hears what its user wants. */
export interface RunDesk {
  /**
   * Ask again after `keep` or `progress` rather than holding on to an old record: `publish` does
   * so to see the branch that it has just kept.
   */
  run(): Run;
  /** Without the credentials of the run's environment. */
  hide(text: string): string;
  tell: Tell;
  /** Changes the record, unless the run was stopped. */
  keep(changes: Partial<Pick<Run, "state" | "branch" | "prUrl" | "changes" | "artifacts">>): void;
  /**
   * Takes part of the progress and leaves the rest: `{ session: id }` alone must not lose the base
   * and the branch, which `publish` needs later.
   */
  progress(changes: Progress): void;
  /** Keeps the canvases in an agent's last words. */
  answered(text: string): void;
  /** The next follow-up; it is shown as a step with that. */
  nextMessage(): string | null;
  /** While an agent listens. */
  listen(say: ((text: string) => Promise<boolean>) | null): Promise<void>;
  /** While the files can be looked at. */
  show(readFiles: (() => Promise<Run["changes"]>) | null): void;
}

/**
 * The base of a run on a repository without commits. Compared with a tree that holds nothing, each
 * file counts as added.
 */
const EMPTY_TREE = "4b825dc642cb6eb9a060e54bf8d69288fbee4904";
/**
 * Sent when a conversation exists but no follow-up waits, which is the case after an interruption.
 */
const GO_ON = "You were interrupted while you worked on this. Look at what is already there, then go on.";

/**
 * Prepares the files or takes up those that are there, lets the agent talk until no follow-up is
 * left, then publishes. `signal` ends everything; reaching the spending limit ends just the
 * agent's turn, so what it has done by then is still published.
 */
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
  // Only the environment's first repository is compared with the run's. With A and B in the
  // environment, a run on A gets A, B and the snapshot; a run on C gets C and B, without the
  // snapshot.
  const [first, ...others] = chosen?.spec.repos ?? [];
  const isOwn = first !== undefined && isSameRepository(first.url, repoUrl);
  const own = isOwn ? first : { branch: "", path: "" };
  // What was prepared holds the environment's own repositories.
  const environment = chosen && { ...chosen, snapshot: isOwn ? chosen.snapshot : null };
  // The run's own repository has to come first: `prepare`, `takeOverPushes` and the place of the
  // agent's work all take the first one. An empty branch means the repository's default.
  const workplace: Workplace = {
    folder,
    environment,
    repos: [{ url: repoUrl, path: own.path, branch: request.branch || own.branch }, ...others],
  };

  // The files of old runs are cleared away.
  const isNew = !desk.run().progress.isPrepared || !existsSync(copiesIn(folder));
  // `isPrepared` is recorded at the very end of `prepare`, so a process that died halfway through
  // starts over here.
  if (isNew) await fetchRepositories(services, account, workplace, desk.tell, signal);
  let isExhausted = false;
  const turnEnd = new AbortController();
  // Aborts the turn and not `signal`. The flag lets the catch below tell this apart from other
  // failures.
  const models = createModelDoor(services, account, desk.run(), spending, () => {
    isExhausted = true;
    turnEnd.abort(new Error("The monthly limit for cloud runs is reached."));
  });
  const open = async (withBuildSecrets: boolean) => {
    const sandbox = await openWorkplace(services, workplace, {
      doors: { models },
      environment: identityOf(account),
      withBuildSecrets,
    });
    // Registered for each sandbox that is opened, so a stop reaches the second one, too.
    signal.addEventListener("abort", () => void sandbox.close(), { once: true });
    return sandbox;
  };

  let sandbox = await open(isNew);
  try {
    if (isNew) {
      await prepare(sandbox, workplace, desk, signal);
      // What was started during the setup still holds them.
      if (environment?.secrets.some(({ buildOnly }) => buildOnly)) {
        await sandbox.close();
        // Assigned to the same variable, so that the `finally` below closes the sandbox in use.
        sandbox = await open(false);
      }
    } else await takeOverPushes(services, account, sandbox, workplace, desk, signal);
    // A run that was stopped during the preparation must not go on to the agent.
    signal.throwIfAborted();
    desk.keep({ state: "running" });
    const place = placeOf(sandbox, workplace.repos[0] as Workplace["repos"][number]);
    // Read after the preparation, which is what records the base of a new run.
    const { base } = desk.run().progress;
    const look = () => (base ? readChanges(sandbox, place, base) : Promise.resolve(null));
    desk.show(look);
    const outcome = await converse(
      services,
      sandbox,
      place,
      desk,
      environment,
      AbortSignal.any([signal, turnEnd.signal]),
    ).catch((error: unknown): Outcome => {
      // Running out of money becomes an outcome that isn't done, and publishing follows. Any other
      // error, or a stop that came as well, ends the work here.
      if (!isExhausted || signal.aborted) throw error;
      desk.tell("budget_exhausted");
      return { isDone: false, text: messageOf(error) };
    });
    desk.show(null);
    // A run that only asks leaves nothing to commit or push.
    if (request.mode !== "ask") {
      const secrets = environment?.secrets;
      await publish(services, account, { sandbox, place, folder, signal, secrets }, desk, outcome);
      // Read while the sandbox is still open, since the comparison runs inside it.
      desk.keep({ changes: await look() });
      if (request.record && outcome.isDone)
        await showResult(services, account, environment, { sandbox, place, folder, signal }, desk);
    }
    return outcome;
  } finally {
    // Needed once more for errors that skipped the call above; the files can't be read after the
    // sandbox has closed.
    desk.show(null);
    await sandbox.close();
  }
}

async function prepare(
  sandbox: Sandbox,
  workplace: Workplace,
  desk: RunDesk,
  signal: AbortSignal,
): Promise<void> {
  const { folder, environment, repos } = workplace;
  const [first] = repos as [Workplace["repos"][number]];
  // `pushed` is the branch in the run's record, kept after a push. The one in `progress` is chosen
  // beforehand and may not exist anywhere else yet.
  const { id, request, branch: pushed, progress } = desk.run();
  if (sandbox.isClosed) desk.tell("egress_restricted");
  else desk.tell("not_closed_off", {}, "Its programs have your own rights on this computer.");
  const copy = copyOf(folder);
  // Stays empty for a repository that has no branch at all.
  const baseBranch = first.branch || (await defaultBranchOf(copy)) || "";
  if (first.branch && !(await hasBranch(copy, first.branch)))
    throw failure(422, `The repository has no branch “${first.branch}”.`);
  let setupFailures: string[] = [];
  if (environment?.snapshot) {
    desk.tell("snapshot_restore_started");
    await restoreSnapshot(environment.snapshot, folder, signal);
    desk.tell("snapshot_restored");
  }
  await checkOutRepositories(sandbox, workplace, signal, { isPrepared: Boolean(environment?.snapshot) });
  // A snapshot already holds what the setup makes, so the commands run only without one.
  if (!environment?.snapshot) setupFailures = await runSetup(sandbox, workplace, desk.tell, signal);
  const place = placeOf(sandbox, first);
  const git = (...args: string[]) => gitInside(sandbox, place, args, signal);
  // Has to come after the setup and before the agent: later, the agent's own new files would be
  // left out of the change as well.
  await ignoreSetupFiles(sandbox, place, signal);
  // Taken before any switch of branches, so that it is the commit from which the run starts.
  const commit = baseBranch ? await git("rev-parse", "HEAD") : EMPTY_TREE;
  const branch = request.ownBranch === false ? baseBranch : newBranchName(request.prompt, id);
  // True for a run whose files were cleared away after it had pushed. It goes on from its branch
  // and keeps its old base, so its changes still cover all that it did.
  const isThere = pushed !== null && (await hasBranch(copy, pushed));
  if (isThere) await git("switch", "--quiet", pushed);
  else if (branch !== baseBranch) await git("switch", "--quiet", "--create", branch);
  // Comes last, since it marks the files as ready. The session is emptied because a fresh
  // preparation has no conversation to continue.
  desk.progress({
    isPrepared: true,
    setupFailures,
    branch: isThere ? pushed : branch,
    base: (isThere && progress.base) || { commit, branch: baseBranch },
    session: null,
  });
}

/** What the setup has made and the project doesn't ignore isn't part of the change. */
async function ignoreSetupFiles(sandbox: Sandbox, place: string, signal: AbortSignal): Promise<void> {
  // Names are separated by null characters, so spaces in them do no harm. A folder whose files are
  // all new is one entry: "dist/" becomes "/dist/", and the leading slash ties it to the top of
  // the repository. The exclude file belongs to the clone and is never committed.
  const script = `git ls-files --others --exclude-standard --directory -z | while IFS= read -r -d '' name; do
    printf '/%s\\n' "$name"; done >> .git/info/exclude`;
  await sandbox.run("bash", ["-c", script], { cwd: place, signal });
}

/** Others may have pushed since the run ended: to its branch, which is merged, and to the one that it started from. */
async function takeOverPushes(
  services: RunServices,
  account: Account,
  sandbox: Sandbox,
  { folder, repos: [first], environment }: Workplace,
  desk: RunDesk,
  signal: AbortSignal,
): Promise<void> {
  const { request, progress } = desk.run();
  const { branch } = progress;
  if (!branch || !first) return;
  const source = await openSource(services, account, request.repoUrl, environment?.secrets);
  const place = placeOf(sandbox, first);
  const git = (...args: string[]) => gitInside(sandbox, place, args, signal);
  // Goes in two steps: from the source into the copy outside the sandbox, and from there into the
  // clone inside it. The plus sign lets the remote's state replace the old one even if its history
  // was rewritten.
  const follow = async (name: string) => {
    if (!name || !(await fetchBranch(source, folder, name, signal))) return false;
    await git("fetch", "--quiet", copyOf(folder), `+refs/heads/${name}:refs/remotes/origin/${name}`);
    return true;
  };
  // Updates what is known of the base branch without merging it.
  await follow(progress.base?.branch ?? "");
  // If the source has no such branch, the run hasn't pushed yet and there is nothing to merge.
  if (!(await follow(branch))) return;
  // The run may have ended after its push, before it could be told.
  if (request.ownBranch !== false) desk.keep({ branch });
  await git("merge", "--quiet", "--no-edit", `refs/remotes/origin/${branch}`).catch(
    async (error: unknown) => {
      // A stop also makes the merge fail, and must not be reported as a conflict.
      signal.throwIfAborted();
      // Puts the files back as they were before the merge. Should this fail too, the conflict is
      // still what gets reported.
      await git("merge", "--abort").catch(() => {});
      throw failure(409, `“${branch}” has changed where this run has, too. ${messageOf(error)}`);
    },
  );
}

/** The prompt and whatever the user says behind it, until there is nothing more. */
async function converse(
  services: RunServices,
  sandbox: Sandbox,
  place: string,
  desk: RunDesk,
  environment: RunEnvironment | null,
  signal: AbortSignal,
): Promise<Outcome> {
  const { request } = desk.run();
  // Worked out once and used for each follow-up, so a replaced model is told of once per call and
  // not at every turn.
  const options = await turnOptions(services, desk, environment, sandbox.isClosed);
  if (!desk.run().progress.session) desk.tell("plan_start");
  let message = firstMessage(desk.run(), desk.nextMessage());
  for (;;) {
    // New for each turn, so that the outcome is that of this turn.
    const teller = createStepTeller(desk.tell);
    // Read again each time: the first turn records its session through `onSession`, and the second
    // then continues it.
    const { session } = desk.run().progress;
    await runAgentTurn(sandbox, {
      root: place,
      models: sandbox.doors.models ?? "",
      signal,
      message: session
        ? { session, continue: { ...options, message } satisfies ContinueRequest }
        : { start: newSession(options, message, request.mode ?? "agent") },
      onSession: (id) => desk.progress({ session: id }),
      onEvent: teller.take,
      onStart: (say) => void desk.listen(say),
    });
    // Stops the handing over of messages to an agent that has ended, before the next one is asked
    // for.
    await desk.listen(null);
    const { isDone, text } = teller.outcome() ?? { isDone: false, text: "The agent ended without a word." };
    // Hidden here because this text goes on to the steps and the body of the pull request.
    const outcome = { isDone, text: desk.hide(text) };
    desk.answered(outcome.text);
    const next = desk.nextMessage();
    // The last outcome is returned and not told here; earlier ones become steps of their own.
    if (next === null) return outcome;
    desk.tell(outcome.isDone ? "message" : "failed_attempt", {}, outcome.text);
    message = next;
  }
}

/**
 * With a session the agent knows the task, so a follow-up is sent alone. Without one, and with
 * "Add tests" waiting, the prompt is marked as an earlier task if a branch was pushed, or else put
 * before "Add tests" as work still to do.
 */
function firstMessage({ request: { prompt }, progress, branch }: Run, said: string | null): string {
  if (progress.session) return said ?? `${GO_ON}\n\n## Task\n${progress.task ?? prompt}`;
  if (said === null) return prompt;
  // The conversation is gone, its result isn't.
  if (branch) return `<earlier_task>\nIts result is in the files: ${prompt}\n</earlier_task>\n\n${said}`;
  return `${prompt}\n\n${said}`;
}

/**
 * A session with a single agent that depends on nobody. In "ask" mode it becomes a reader,
 * otherwise a worker that builds.
 */
const newSession = (options: TurnOptions, goal: string, mode: "agent" | "ask"): SessionSpec => ({
  ...options,
  goal,
  agents: [
    {
      key: "main",
      name: "Cloud agent",
      role: mode === "ask" ? "reader" : "worker",
      goal,
      depends_on: [],
      mode: mode === "ask" ? "ask" : "build",
    },
  ],
  max_concurrency: 1,
  root: "",
  allow: [],
  deny: [],
});

async function turnOptions(
  { models }: RunServices,
  desk: RunDesk,
  environment: RunEnvironment | null,
  isClosed: boolean,
): Promise<TurnOptions> {
  const { request, progress } = desk.run();
  const { modelClass = "auto", modelOverride } = request;
  // A model that was named goes before the class. If the answer isn't as asked, the class becomes
  // "auto" and the named model is left out below.
  const { asAsked } = await models.route(modelOverride ?? modelClass, modelClass);
  if (!asAsked) desk.tell("answered_by_auto", {}, `${modelOverride ?? modelClass} isn't available here.`);
  const { test_command, start_command } = environment?.spec ?? {};
  // Conditions that don't hold leave false or empty entries, which the filter below removes before
  // the lines are joined.
  const rules = [
    "You work alone on a fresh clone, on a machine that is there for this task only. Nobody can answer questions.",
    "When you are done, what stands in the files is committed, pushed to a branch and proposed as a pull request for you: don't push, and don't switch branches.",
    isClosed &&
      "Only some hosts can be reached: those of package registries and those that the user has listed.",
    test_command && `Prove that your change works with \`${test_command}\`.`,
    start_command && `\`${start_command}\` starts the project.`,
    ...(progress.setupFailures ?? []).map((text) => `A setup command failed before you began: ${text}`),
  ];
  return {
    permission: "full-auto",
    spend_chunk_usd: 0,
    model_class: asAsked ? modelClass : "auto",
    ...(asAsked && modelOverride && { model_override: modelOverride }),
    wishes: { rules: rules.filter(Boolean).join("\n"), no_sign_in_wait: true },
  };
}

async function publish(
  services: RunServices,
  account: Account,
  place: Parameters<typeof pushWork>[3],
  desk: RunDesk,
  outcome: Outcome,
): Promise<void> {
  const { tell } = desk;
  const { request, progress } = desk.run();
  const title = titleOf(request.prompt);
  // Comes before the push, which can carry only what is committed.
  await commitWork(place.sandbox, place.place, title, place.signal);
  if (await pushWork(services, account, desk.run(), place)) {
    tell("pushed", { branch: progress.branch });
    desk.keep({ branch: progress.branch ?? null });
  }
  // Read anew for the branch kept just above. One from an earlier push counts as well, so a pull
  // request that couldn't be opened then is tried again.
  const { branch, prUrl: opened } = desk.run();
  const target = progress.base?.branch;
  // No second pull request is opened, and none for work directly on the base branch or on a
  // repository that began without a branch.
  if (!branch || opened || request.ownBranch === false || !target) return;
  try {
    const source = await openSource(services, account, request.repoUrl, place.secrets);
    // An unfinished run gets its pull request too, but without the agent's last words.
    const body = outcome.isDone ? outcome.text : "";
    const prUrl = await openPullRequest(
      services,
      account,
      source,
      { title, body, source: branch, target },
      place.secrets,
    );
    if (prUrl) desk.keep({ prUrl });
  } catch (error) {
    // A stop is passed on. Any other failure becomes a step, since the branch is already pushed
    // and the outcome still holds.
    place.signal.throwIfAborted();
    tell("no_pull_request", {}, messageOf(error));
  }
}

/** The change is there with or without pictures of it. */
async function showResult(
  services: RunServices,
  account: Account,
  environment: RunEnvironment | null,
  place: Parameters<typeof takePictures>[3],
  desk: RunDesk,
): Promise<void> {
  try {
    const artifacts = environment && (await takePictures(services, account, environment, place));
    // Reached without an environment, and also when no pictures came back.
    if (!artifacts) {
      desk.tell("not_recorded", {}, "It takes an environment with a start command and a preview address.");
      return;
    }
    desk.keep({ artifacts });
    desk.tell("video_recorded");
  } catch (error) {
    // As in `publish`, a stop must end the run and not pass for a failed recording.
    place.signal.throwIfAborted();
    desk.tell("not_recorded", {}, messageOf(error));
  }
}
