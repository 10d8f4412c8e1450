/** Opens the pull request of a run that has ended while its host was too busy for that. */
import type { CloudRunStep } from "../../src/lib/cloudRuns/records.ts";
import { findAccount } from "../accounts/accounts.ts";
import { environmentForRun } from "../environments/forRun.ts";
import { RETRY_LETTER } from "../jobs/jobs.ts";
import { notify } from "../notifications/notifications.ts";
import { openSource } from "../workplace/source.ts";
import { subjectOf, titleOf } from "./branches.ts";
import { openPullRequest } from "./publish.ts";
import { findRun, isActive, type Progress, type Run } from "./records.ts";
import type { RunServices } from "./work.ts";

/**
 * Carries a finished run's leftover proposal through a background job: `begin` queues the run's
 * id, and the job opens the pull request and records its address. `progress.unproposed.texts` is
 * the state that decides: without it nothing is queued, opened or written. It goes only once there
 * is an address to store, in the same transaction that tells the step, so the run's record and
 * what its readers hear stay together.
 */
const KIND = "agent-run-pull";

export interface LaterPull {
  /** For every run that has ended; does nothing where nothing is left to propose. */
  begin(run: Run): void;
}

export function createLaterPull(
  services: RunServices,
  tellStep: (id: string, step: CloudRunStep) => void,
  onOpened: (run: Run) => void,
): LaterPull {
  const { db, jobs } = services;
  /** One at work does it itself. */
  const findWaiting = (id: string) => {
    const run = findRun(db, id);
    return run && !isActive(run) && run.progress.unproposed?.texts ? run : null;
  };
  jobs.define<string>(
    KIND,
    async ({ input: id, accountId, save }) => {
      const account = findAccount(db, accountId);
      const run = findWaiting(id);
      const texts = run?.progress.unproposed?.texts;
      if (!account || !run || !texts) return;
      const secrets = (await environmentForRun(services, account, run.request))?.secrets;
      const source = await openSource(services, account, run.request.repoUrl, { secrets });
      const prUrl = await openPullRequest(services, account, source, texts, secrets);
      db.transaction(() => {
        save(null);
        // Opening the pull request takes a while, and the run may have been continued meanwhile.
        // So it is read again, and the progress of now, not that from the job's start, is written
        // back without `unproposed`.
        const now = findWaiting(id);
        if (!now || !prUrl) return;
        const { unproposed: _opened, work, ...progress } = now.progress;
        db.run(
          "UPDATE agent_runs SET pr_url = ?, progress = ? WHERE id = ?",
          prUrl,
          JSON.stringify({ ...progress, ...(work && { work: { ...work, pull: prUrl } }) } satisfies Progress),
          id,
        );
        tellStep(id, { step: "message", content: `This is in a [pull request](${prUrl}) now.` });
        // What is handed on has the new `prUrl`, but still the progress from before the update,
        // `unproposed` included.
        onOpened({ ...now, prUrl });
      });
    },
    {
      retryAfter: RETRY_LETTER,
      // The texts stay in the run's progress here, so a later `begin` still finds something to
      // propose.
      onFailure(id, reason, { accountId }) {
        const run = findWaiting(id);
        if (!run) return;
        tellStep(id, { step: "no_pull_request", content: reason });
        const title = `“${titleOf(subjectOf(run.request))}” couldn't open its pull request`;
        notify(db, accountId, { title, body: reason });
      },
    },
  );
  return {
    begin({ id, accountId, tenantId, progress }) {
      if (progress.unproposed?.texts) jobs.start(KIND, { accountId, tenantId, input: id });
    },
  };
}
