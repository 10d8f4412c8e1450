/** What GitHub and Slack have told is kept until each automation that waits for it has dealt with it. */

import type { Services } from "../group.ts";
import { RETRY_SOON } from "../jobs/jobs.ts";
import { notify } from "../notifications/notifications.ts";
import type { GithubEvent } from "./github/events.ts";
import { reactToGithub } from "./github/react.ts";
import { type Automation, findAutomation } from "./records.ts";
import { reactToSlack, type SlackCallback } from "./slackEvents.ts";
import { targetOf } from "./start.ts";

type Told =
  { from: "github"; repository: string; event: GithubEvent } | { from: "slack"; event: SlackCallback };

/**
 * The id is kept instead of the automation, so a job works with the row as it is when it runs: a
 * changed filter or a switch turned off counts even for an event told earlier.
 */
interface Incoming {
  automationId: string;
  told: Told;
}

const KIND = "automation-event";

/**
 * One job per automation, so trying again for one doesn't repeat the reaction of the others. The
 * transaction is there so that an error halfway doesn't leave jobs for some of the automations and
 * none for the rest.
 */
export function keepForAutomations(services: Services, automations: readonly Automation[], told: Told): void {
  services.db.transaction(() => {
    for (const { id: automationId, accountId, tenantId } of automations)
      services.jobs.start(KIND, { accountId, tenantId, input: { automationId, told } satisfies Incoming });
  });
}

export function defineIncoming(services: Services): void {
  const { db, jobs } = services;
  const react = async (automation: Automation, told: Told) => {
    if (told.from === "slack") await reactToSlack(services, automation, told.event);
    else {
      // The repository may have got another name since.
      const repository = automation.githubRepository ?? told.repository;
      await reactToGithub(services, [automation], repository, told.event);
    }
  };
  jobs.define<Incoming>(
    KIND,
    async ({ input: { automationId, told } }) => {
      const automation = findAutomation(db, automationId);
      // One that was paused or deleted in the meantime ends the job without an error, so nothing
      // is tried again.
      if (automation?.enabled) await react(automation, told);
    },
    {
      retryAfter: RETRY_SOON,
      onFailure({ automationId }, reason) {
        const automation = findAutomation(db, automationId);
        // findAutomation hides deleted rows, so a failure after the deletion tells its owner
        // nothing.
        if (!automation) return;
        const title = `“${automation.name}” couldn't start`;
        notify(db, automation.accountId, { title, body: reason, target: targetOf(automationId) });
      },
    },
  );
}
