/** Runs of agents on the control plane: set going, followed up, stopped, and brought to their end whatever happens. */
import { mkdirSync, mkdtempSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { CloudRunRecord, CloudRunStep } from "../../src/lib/cloudRuns/records.ts";
import { secretHider } from "../../tarnwick-orchestrator/secretForms.ts";
import { type Account, findAccount } from "../accounts/accounts.ts";
import { chooseEnvironment, environmentForRun } from "../environments/forRun.ts";
import { accessForRun } from "../hosted-git/transfer/runAccess.ts";
import type { Job } from "../jobs/jobs.ts";
import { cloudSettingsOf } from "../org/cloudSettings.ts";
import { requireSandbox } from "../sandbox/consent.ts";
import { removeFolder } from "../sandbox/removeFolder.ts";
import { removeLeftDoors } from "../sandbox/sandbox.ts";
import { failure } from "../shared/errors.ts";
import { newId } from "../shared/ids.ts";
import type { Background } from "../shared/lease.ts";
import { outlast } from "../shared/outlast.ts";
import { watchRight } from "../shared/watchRight.ts";
import type { RunSecret } from "../workplace/secrets.ts";
import { requireAddress } from "../workplace/source.ts";
import { NO_CHANGES } from "./changes.ts";
import { type AtWork, createDesk } from "./desk.ts";
import { createFeed, type Feed } from "./feed.ts";
import { createLaterPull } from "./laterPull.ts";
import { createMessages } from "./messages.ts";
import { createPullWatch } from "./pullWatch.ts";
import { namesOutside } from "./readers.ts";
import {
  ARTIFACTS,
  addStep,
  countSteps,
  findRun,
  hasOpenRepositories,
  isActive,
  type Progress,
  type Run,
  type RunRequest,
  requireOwnRun,
  requireRun,
  saveTask,
  toRecord,
} from "./records.ts";
import { createSpending } from "./spending.ts";
import { pushLeft } from "./unpushed.ts";
import { KeptBack, type RunServices, workOnRun } from "./work.ts";

/**
 * What listeners get: the record as its starter sees it, with what set the run going, so that they
 * can tell which runs concern them.
 */
export interface EndedRun extends CloudRunRecord {
  cause?: RunRequest["cause"];
  /** Why its commits are in no pull request, and won't be by themselves. */
  unproposed?: string;
}

export interface CloudRuns extends Background {
  /** Answers the run's id. */
  launch(account: Account, request: RunRequest): string;
  find(id: string): CloudRunRecord | null;
  /** Whether something is done for it, if only to bring away what it has after a stop. */
  isAtWork(id: string): boolean;
  /** An agent at work hears it; a finished run goes on with it. */
  followUp(account: Account, id: string, text: string): void;
  /** Works on the same task again, or goes on with it where it was interrupted. */
  resume(account: Account, id: string): void;
  stop(account: Account, id: string): void;
  remove(account: Account, id: string): Promise<void>;
  changes(run: Run): Promise<NonNullable<Run["changes"]>>;
  /** The steps since the run was set going last, and then each new one. */
  follow: Feed["follow"];
  /** Told once, in the transaction that ends the run, with the agent's last words or why it failed. */
  onEnded(listener: (run: EndedRun, summary: string) => void): void;
}

const KIND = "agent-run";
/** Each has a model, a clone and whatever its project starts. */
const AT_ONCE = 10;
const SWEEP = "agent-run-files";
/** A clone and its libraries take much room. Whoever goes on with an older run gets them anew. */
const FILES_KEPT_MS = 7 * 24 * 3600_000;
/** The files of a run that didn't come to its end are kept longer: nothing else may hold the work. */
const UNFINISHED_KEPT_MS = 30 * 24 * 3600_000;
/**
 * Counted in UTF-16 units after trimming; exactly 100,000 still passes.
 */
const LONGEST_PROMPT = 100_000;

/**
 * Made anew for each use, because it serves both as an error to throw and as the reason of an
 * abort.
 */
const closedMeanwhile = () =>
  failure(403, "A repository that this run works with was deleted, or isn't open to its starter any more.");

/** Whoever waits for a run's result doesn't see its steps. */
const lackOf = ({ state, branch, progress: { unproposed } }: Run): string | undefined =>
  state === "succeeded" && unproposed
    ? `There is no pull request for the branch ${branch}. ${unproposed.reason}`
    : undefined;

export function createCloudRuns(services: RunServices): CloudRuns {
  const { db, clock, jobs, settings, vault } = services;
  // Without a data folder the files live in a temporary one that pause() removes. With one they
  // outlast the process, so a run can go on after a restart.
  const top = settings.dataFolder
    ? path.join(settings.dataFolder, "agent-runs")
    : mkdtempSync(path.join(tmpdir(), "tarnwick-runs-"));
  const spending = createSpending(db, settings);
  // Only this process's work, by run id. An entry may outlast the run's active state, since a
  // stopped run still brings away its files; so it, and not the state, tells whether the folder is
  // in use.
  const atWork = new Map<string, AtWork>();
  const feed: Feed = createFeed(db, (id) => atWork.has(id));
  const listeners: Parameters<CloudRuns["onEnded"]>[0][] = [];

  const tellStep = (id: string, step: CloudRunStep) => {
    const { content, payload } = step;
    // While a run is at work its step passes through `hidden` before it is stored, so secrets
    // don't reach the database or a reader. With no work under way the step is stored as it is.
    addStep(db, id, { ...step, ...atWork.get(id)?.hidden({ content, payload }) });
    feed.wake(id);
  };

  const messages = createMessages(db, tellStep);

  // Every end goes through here: success, failure, stop and removal. Callers that do more than
  // this wrap it in a transaction, so that state, last step and what the listeners write hold
  // together.
  const end = (id: string, state: Run["state"], step: CloudRunStep, summary: string) => {
    tellStep(id, step);
    db.run(
      `UPDATE agent_runs SET state = ?, finished_at = ?, progress = json_set(progress, '$.isAtTask', json('false'))
       WHERE id = ?`,
      state,
      new Date().toISOString(),
      id,
    );
    // Read again after the update, since the watchers and the listeners need the new state and the
    // time of the end.
    const run = findRun(db, id);
    if (!run) return;
    // A stopped run gets no watch on its pull request from here, while laterPull is told of every
    // end.
    if (state !== "cancelled") pullWatch.begin(run);
    laterPull.begin(run);
    const { cause } = run.request;
    const lack = lackOf(run);
    // With `texts` present the field `unproposed` is left out of the record, but the summary still
    // carries the sentence, so a listener that shows only words isn't misled about the pull
    // request.
    const ended = {
      ...toRecord(services, run, run.accountId),
      ...(cause && { cause }),
      ...(lack && !run.progress.unproposed?.texts && { unproposed: lack }),
    };
    for (const listen of listeners) listen(ended, lack ? `${summary}\n\n${lack}` : summary);
  };

  /** A new activity: the steps from here on are what a reader gets. */
  const setGoing = (run: Run, steps: CloudRunStep[] = []) => {
    const { id, accountId, tenantId } = run;
    // Counted before any new step is added. With 12 steps stored, active_from becomes 12, and the
    // "user" step told below is the first that belongs to this activity.
    const from = countSteps(db, id);
    const jobId = jobs.start(KIND, { accountId, tenantId, input: id });
    db.run(
      "UPDATE agent_runs SET state = 'queued', finished_at = NULL, job_id = ?, active_from = ? WHERE id = ?",
      jobId,
      from,
      id,
    );
    for (const step of steps) tellStep(id, step);
  };

  // The message is stored before the run is set going, so the new work finds it waiting. For an
  // active run storing is enough: the work asks for messages before it ends.
  const addMessage = (run: Run, text: string, accountId: string | null = null) => {
    messages.add(run.id, text, accountId);
    if (!isActive(run)) setGoing(run);
  };
  const pullWatch = createPullWatch(services, addMessage);
  const laterPull = createLaterPull(services, tellStep, pullWatch.begin);

  const work = async (job: Job<string, null>): Promise<void> => {
    const id = job.input;
    // Stopped and set going again: the work before may still be clearing up.
    await atWork.get(id)?.ended;
    // The wait above can be long, and this job may have been stopped during it.
    job.signal.throwIfAborted();
    const done = Promise.withResolvers<void>();
    const place: AtWork = {
      say: null,
      delivered: Promise.resolve(),
      readFiles: null,
      hidden: (value) => value,
      ended: done.promise,
    };
    // From here on followUp, changes and remove can reach the work through `place`. Whatever
    // happens, the finally block below has to take it out and resolve `ended`, or the next job for
    // this run would wait for good.
    atWork.set(id, place);
    // Hides nothing until the secrets are known; the error handling below uses whatever stands
    // here by then.
    let hide = (text: string) => text;
    const closed = new AbortController();
    let right: ReturnType<typeof watchRight> | undefined;
    try {
      const run = findRun(db, id);
      const account = findAccount(db, job.accountId);
      if (!run || !account) return;
      // The sandbox keeps its copies, whoever may read the repositories by now.
      const isOpen = () => hasOpenRepositories(db, run);
      // Checked once at the start and then watched, because access can end during hours of work.
      // Losing it aborts `closed`, which stops the agent as a stop of the job would, but with its
      // own reason.
      if (!isOpen()) throw closedMeanwhile();
      right = watchRight(isOpen, () => closed.abort(closedMeanwhile()));
      requireSandbox(services, account);
      const findEnvironment = () => environmentForRun(services, account, run.request);
      const environment = await outlast(findEnvironment, job.signal, settings.pauses.outage);
      const { given } = run.progress;
      // Secrets of earlier activities stay in the list, though the environment may have changed:
      // their values can still stand in the files or the conversation.
      const before = given ? (JSON.parse(vault.open(given)) as RunSecret[]) : [];
      const all = [...before, ...(environment?.secrets ?? [])];
      // One entry for each pair of name and value. A TOKEN that was "a" and is now "b" stays
      // twice, so both values get hidden; an unchanged one appears once.
      const secrets = [...new Map(all.map((one) => [`${one.name} ${one.value}`, one])).values()];
      hide = secretHider(secrets);
      const desk = createDesk({ db, messages, tellStep, job, place, secrets });
      desk.keep({ state: "starting" });
      if (secrets.length > 0) {
        // Sealed before it is stored, for the next activity to read as `before`. The task is
        // stored with the values hidden, in case the prompt itself names one.
        desk.progress({ given: vault.seal(JSON.stringify(secrets)) });
        saveTask(db, id, hide(run.request.prompt));
      }
      const folder = path.join(top, id);
      // The same folder for every activity of a run, so a follow-up finds its files again. Nobody
      // but the process's own user may look in.
      mkdirSync(folder, { recursive: true, mode: 0o700 });
      // Goes round again only if a message came in after the agent's last word; the next round
      // works with the same desk, environment and folder.
      for (;;) {
        const { isDone, text } = await workOnRun(services, spending, account, desk, environment, {
          folder,
          signal: AbortSignal.any([job.signal, closed.signal]),
        }).catch(async (error: unknown) => {
          // When only this process ends, the next one goes on with the run.
          const isOver = !job.signal.aborted || findRun(db, id)?.state === "cancelled";
          // Brings away what is there after a failure or a stop, but not when the work was kept
          // back on purpose or the repositories are closed. The job's signal may be aborted
          // already, hence desk.outlive(). If this fails too, the first error is still the one
          // that is thrown.
          if (isOver && !closed.signal.aborted && !(error instanceof KeptBack))
            await pushLeft(services, account, desk.outlive(), environment, folder).catch(() => {});
          throw error;
        });
        // Looking for a message and ending the run are one transaction. A follow-up therefore
        // comes either before it, and is worked on in another round, or after it, and sets the
        // finished run going again.
        const isOver = db.transaction(() => {
          job.save(null);
          // Said while the last changes were pushed.
          if (messages.next(id)) return false;
          if (isDone) end(id, "succeeded", { step: "finish", payload: { summary: text } }, text);
          else end(id, "failed", { step: "failed", payload: { error: text } }, text);
          return true;
        });
        if (isOver) return;
      }
    } catch (error) {
      // When the repositories closed, whatever the aborted work threw is only a consequence, so
      // the reason of `closed` is thrown instead. A stopped job keeps its own error.
      if (!job.signal.aborted) closed.signal.throwIfAborted();
      // Shown and logged, with what a program has printed.
      if (error instanceof Error) {
        error.message = hide(error.message);
        error.stack = hide(error.stack ?? "");
      }
      throw error;
    } finally {
      right?.stop();
      // Removed before anybody waiting on `ended` goes on: the next work puts its own entry under
      // the same id. The feed is woken last, because it asks this map whether the run is still at
      // work.
      atWork.delete(id);
      done.resolve();
      feed.wake(id);
    }
  };
  jobs.define<string>(KIND, work, {
    atOnce: AT_ONCE,
    endsWithAccess: true,
    onFailure: (id, reason) => {
      // The run may have been deleted while its job was failing.
      if (findRun(db, id as string))
        end(id as string, "failed", { step: "failed", payload: { error: reason } }, reason);
    },
  });

  const removeFiles = (id: string) => removeFolder(path.join(top, id));

  // Leaves alone what has no end yet and what is still being cleared up. After 10 days the files
  // of a run that succeeded are gone and those of a failed one are still there. A folder without a
  // run goes at once.
  clock.define(SWEEP, async () => {
    const isPast = (time: string, age: number) => Date.parse(time) < Date.now() - age;
    for (const id of await readdir(top).catch(() => [])) {
      const run = findRun(db, id);
      const age = run?.state === "succeeded" ? FILES_KEPT_MS : UNFINISHED_KEPT_MS;
      const isOld = !run || (run.finishedAt !== null && isPast(run.finishedAt, age));
      if (isOld && !atWork.has(id)) await removeFiles(id);
    }
  });

  return {
    begin() {
      // Every night at three.
      clock.every(SWEEP, "", "0 3 * * *");
      void removeLeftDoors().catch(() => {});
    },
    async pause() {
      if (!settings.dataFolder) await removeFolder(top);
    },
    launch(account, request) {
      const prompt = request.prompt.trim();
      if (!prompt) throw failure(422, "Say what the agent should do.");
      if (prompt.length > LONGEST_PROMPT) throw failure(422, "The task is too long.");
      requireSandbox(services, account);
      // An environment is looked for if one is named, or if no repository is. A repository alone
      // means a run without an environment.
      const environment =
        request.environmentId || !request.repoUrl
          ? chooseEnvironment(db, account, request.environmentId ?? null)
          : null;
      const repoUrl = (request.repoUrl ?? environment?.spec.repos[0]?.url)
        ?.trim()
        .replace(/^(\w+:\/\/)[^/@]*@/, "$1");
      if (!repoUrl) throw failure(422, "Name the repository that the agent should work on.");
      const hosted = accessForRun(services, account, repoUrl);
      if (!hosted) requireAddress(repoUrl);
      // Asking about an archived repository is fine, since a question pushes nothing.
      if (hosted?.repository.archived && request.mode !== "ask")
        throw failure(409, "This repository is archived: no run can push to it.");
      const besides = (environment?.spec.repos ?? []).map(({ url }) => url);
      // Addresses for which accessForRun finds nothing drop out here, but namesOutside is still
      // asked about them below.
      const others = besides.flatMap((url) => accessForRun(services, account, url)?.repository.id ?? []);
      const id = newId("run");
      // The row, its job and its first step appear together, so no run can be left queued without
      // a job.
      return db.transaction(() => {
        db.run(
          `INSERT INTO agent_runs (id, tenant_id, account_id, state, request, repository_id, other_repositories,
             closed_repositories, progress, created_at) VALUES (?, ?, ?, 'queued', ?, ?, ?, ?, ?, ?)`,
          id,
          account.tenantId,
          account.id,
          JSON.stringify({
            ...request,
            prompt,
            repoUrl,
            environmentId: environment?.id,
            environmentVersion: environment?.version,
          }),
          hosted?.repository.id ?? null,
          JSON.stringify(others),
          JSON.stringify(namesOutside(services, [repoUrl, ...besides])),
          JSON.stringify({ isAtTask: true } satisfies Progress),
          new Date().toISOString(),
        );
        setGoing(findRun(db, id) as Run, [{ step: "user", content: prompt }]);
        return id;
      });
    },
    find(id) {
      const run = findRun(db, id);
      return run ? toRecord(services, run, run.accountId) : null;
    },
    isAtWork: (id) => atWork.has(id),
    followUp(account, id, text) {
      const run = requireRun(db, account, id);
      // The starter may always go on. Teammates who can see the run need the workspace's setting
      // for it.
      if (run.accountId !== account.id && !cloudSettingsOf.read(db, account.tenantId).team_follow_ups)
        throw failure(403, "Only the person who started this run can send it follow-ups.");
      if (!text.trim()) throw failure(422, "Write something first.");
      if (!findAccount(db, run.accountId))
        throw failure(409, "Whoever started this run has left the workspace. Start a run of your own.");
      db.transaction(() => {
        if (run.accountId !== account.id)
          db.run(
            "UPDATE agent_runs SET progress = json_set(progress, '$.heardTeammates', json('true')) WHERE id = ?",
            id,
          );
        pullWatch.renew(id);
        addMessage(run, text.trim(), account.id);
      });
      // After the transaction, so that only a message which is really stored is handed to the
      // agent. Without work under way the job finds it by itself.
      const place = atWork.get(id);
      if (place) void messages.deliver(id, place);
    },
    resume(account, id) {
      const run = requireOwnRun(db, account, id);
      if (isActive(run)) throw failure(409, "This run is still at work.");
      // No step and no message: the agent is told to go on with the task that is stored.
      db.transaction(() => setGoing(run));
    },
    stop(account, id) {
      const run = requireOwnRun(db, account, id);
      if (!isActive(run)) return;
      db.transaction(() => {
        // The work's error handling looks for "cancelled" to tell a stop from the end of the
        // process; only after a stop does it push what is left.
        end(id, "cancelled", { step: "stopped" }, "Stopped.");
        if (run.jobId) jobs.stop(run.jobId);
        // Whoever stops a run no longer wants what it was still to hear.
        messages.forget(id);
      });
    },
    async remove(account, id) {
      const run = requireOwnRun(db, account, id);
      db.transaction(() => {
        // Others may wait for its end.
        if (isActive(run)) end(id, "cancelled", { step: "stopped" }, "Stopped.");
        if (run.jobId) jobs.stop(run.jobId);
        // With the row gone, work that was stopped finds no state "cancelled" and pushes nothing
        // more.
        db.run("DELETE FROM agent_runs WHERE id = ?", id);
      });
      feed.wake(id);
      // The work may write to its folder until it has ended, so the files can only be removed
      // after that.
      await atWork.get(id)?.ended;
      await removeFiles(id);
      const { video = [], screenshots = [] } = run.artifacts;
      for (const file of [video, screenshots].flat()) services.files.remove(file, ARTIFACTS);
    },
    async changes(run) {
      const read = atWork.get(run.id)?.readFiles;
      // Between two steps of the work the files may not be there to look at.
      const now = read ? await read().catch(() => null) : null;
      // The files as they are now come first, then what was last stored, and for a run that has
      // neither an empty answer.
      return now ?? run.changes ?? NO_CHANGES;
    },
    follow: feed.follow,
    onEnded: (listener) => void listeners.push(listener),
  };
}
