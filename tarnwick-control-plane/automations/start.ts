/** Starts the runs of automations, each once for what happened, and brings their results to who waits for them. */

import { messageOf } from "../../src/lib/messageOf.ts";
import type { Target } from "../../src/lib/target.ts";
import { findAccount } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import { RETRY_SOON, sendInTurn } from "../jobs/jobs.ts";
import { type QuotedText, withQuotedData } from "../models/quotedData.ts";
import { notify } from "../notifications/notifications.ts";
import type { Database } from "../shared/database.ts";
import { textsForSlack } from "../slack/api.ts";
import { callSlackTeam } from "../slack/installations.ts";
import { answerAtGithub, type GithubAnswer, hasAnswered } from "./github/answer.ts";
import { type Automation, findAutomation } from "./records.ts";

export type Answer = { to: "slack"; teamId?: string; channel: string; thread?: string } | GithubAnswer;

/** What an automation was waiting for. */
export interface Occasion {
  /** Names the occasion: the key is the same when a service tells of it again. */
  key: string;
  subject: string;
  /** Written by others, who must not steer the agent. */
  data?: QuotedText[];
  /** Commits go onto this branch. */
  branch?: string | undefined;
  /** Without `branch`, the work goes onto a new branch that begins at this one, and is proposed for it. */
  beginsAt?: string | undefined;
  /** Whose own work made this happen: a run, or agents elsewhere. */
  after?: string | undefined;
  /** The pull request that proposes it. */
  pullUrl?: string | undefined;
  answers?: Answer[];
  /** What the agent has to know of how its result is told. */
  howToAnswer?: string | undefined;
  source: string;
  /** The words come from where not everybody may read them: the run is its owner's alone. */
  isClosed?: boolean;
}

const MOST_AN_HOUR = 5;
/** An agent whose own work is an occasion again would go on forever, on another branch each time. */
const MOST_IN_A_CHAIN = 5;
const HOUR_MS = 3600_000;
const KEPT_MS = 60 * 24 * HOUR_MS;
const CAUSE = "automation";
const DELIVERY = "automation-delivery";

export const targetOf = (id: string): Target => ({ module: "automations", kind: "automation", id });

const timeBefore = (age: number) => new Date(Date.now() - age).toISOString();

/** `refused`: how often this has held it back already. */
function reachedLimit(db: Database, { id, name }: Automation, subject: string, root: string) {
  const count = (which: string, ...values: string[]) =>
    db.get<{ started: number; refused: number }>(
      `SELECT count(run_id) AS started, count(*) - count(run_id) AS refused FROM automation_starts
       WHERE automation_id = ? AND ${which}`,
      id,
      ...values,
    ) ?? { started: 0, refused: 0 };
  return [
    {
      ...count("subject = ? AND created_at > ?", subject, timeBefore(HOUR_MS)),
      most: MOST_AN_HOUR,
      title: `“${name}” pauses for a while`,
      body: `It has started ${MOST_AN_HOUR} times within an hour for the same thing. What comes until then isn't seen to.`,
    },
    {
      ...count("root = ?", root),
      most: MOST_IN_A_CHAIN,
      title: `“${name}” goes no further`,
      body: `What agents did has set it going, ${MOST_IN_A_CHAIN} times in a row. Look at what they couldn't solve.`,
    },
  ].find(({ started, most }) => started >= most);
}

export function startAutomation(services: Services, automation: Automation, occasion: Occasion): void {
  const { db } = services;
  const { key, subject, after, data = [], branch, beginsAt, pullUrl, answers = [] } = occasion;
  const { howToAnswer, source, isClosed } = occasion;
  const { id, accountId, name, prompt, repoUrl, filters } = automation;
  const account = findAccount(db, accountId);
  const now = new Date();
  if (!account) return;
  db.transaction(() => {
    db.run("DELETE FROM automation_starts WHERE created_at < ?", timeBefore(KEPT_MS));
    const before = db.get<{ root: string }>(
      "SELECT coalesce(root, key) AS root FROM automation_starts WHERE run_id = ?",
      after ?? "",
    );
    const root = before?.root ?? after ?? key;
    const reached = reachedLimit(db, automation, subject, root);
    const deliver = filters.deliver?.slack_channel;
    const answerTo: Answer[] = [...answers, ...(deliver ? [{ to: "slack", channel: deliver } as const] : [])];
    const isNew = db.run(
      `INSERT INTO automation_starts (automation_id, key, subject, root, answer_to, created_at)
       VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT DO NOTHING`,
      id,
      key,
      subject,
      root,
      JSON.stringify(answerTo),
      now.toISOString(),
    );
    if (!isNew) return;
    if (reached) {
      const { refused, title, body } = reached;
      if (refused === 0) notify(db, accountId, { title, body, target: targetOf(id) });
      return;
    }
    const runId = services.runs.launch(account, {
      title: name,
      prompt: withQuotedData([prompt, howToAnswer].filter(Boolean).join("\n\n"), data),
      repoUrl: repoUrl ?? undefined,
      ...(branch ? { branch, ownBranch: false, pullUrl } : { branch: beginsAt }),
      mode: filters.agent_mode ?? "agent",
      mayRun: data.length === 0,
      source,
      isClosed,
      cause: { kind: CAUSE, id },
    });
    db.run("UPDATE automation_starts SET run_id = ? WHERE automation_id = ? AND key = ?", runId, id, key);
    db.run(
      "UPDATE automations SET run_count = run_count + 1, last_run_at = ? WHERE id = ?",
      now.toISOString(),
      id,
    );
  });
}

/** For starts that nobody watches: what goes wrong is told by the bell. */
export function startUnwatched(services: Services, automation: Automation, occasion: Occasion): void {
  try {
    startAutomation(services, automation, occasion);
  } catch (error) {
    const { id, accountId, name } = automation;
    const title = `“${name}” couldn't start`;
    notify(services.db, accountId, { title, body: messageOf(error), target: targetOf(id) });
  }
}

interface Delivery {
  automationId: string;
  answer: Answer;
  text: string;
}

export function defineDelivery(services: Services): void {
  const { db, jobs, runs } = services;
  runs.onEnded(({ id, state, cause, pr_url, unproposed }, summary) => {
    const automation = cause?.kind === CAUSE && findAutomation(db, cause.id);
    const start = db.get<{ answer_to: string }>(
      "SELECT answer_to FROM automation_starts WHERE run_id = ?",
      id,
    );
    if (!automation || !start) return;
    // Whoever goes on with the run does so for themselves.
    db.run("UPDATE automation_starts SET answer_to = '[]' WHERE run_id = ?", id);
    if (state === "cancelled") return;
    const { accountId, tenantId, name } = automation;
    const result = pr_url ? `${summary}\n\nPull request: ${pr_url}` : summary;
    const text = state === "succeeded" ? result : `“${name}” didn't work out: ${summary}`;
    const answers = JSON.parse(start.answer_to) as Answer[];
    if ((state !== "succeeded" || unproposed) && answers.length === 0)
      notify(db, accountId, {
        title: unproposed ? `“${name}” couldn't open its pull request` : `“${name}” didn't work out`,
        body: unproposed ?? summary,
        target: targetOf(automation.id),
      });
    for (const answer of answers) {
      const input: Delivery = { automationId: automation.id, answer, text };
      jobs.start(DELIVERY, { accountId, tenantId, input });
    }
  });
  jobs.define<Delivery, number>(
    DELIVERY,
    async ({ id, accountId, tenantId, input: { answer, text }, signal, state, save }) => {
      const account = findAccount(db, accountId);
      if (!account) return;
      if (answer.to === "github") {
        const mark = `<!-- ${id} -->`;
        if (state && (await hasAnswered(services, account, answer, mark))) return;
        save(1);
        await answerAtGithub(services, account, answer, `${mark}\n\n${text}`, signal);
        return;
      }
      const { teamId, channel, thread } = answer;
      await sendInTurn(textsForSlack(text), { state, save }, (part) => {
        const message = { channel, thread_ts: thread, text: part };
        return callSlackTeam(services, { tenantId, teamId }, "chat.postMessage", message);
      });
    },
    {
      retryAfter: RETRY_SOON,
      onFailure({ automationId }, reason) {
        const automation = findAutomation(db, automationId);
        if (!automation) return;
        const title = `The result of “${automation.name}” couldn't be delivered`;
        notify(db, automation.accountId, { title, body: reason, target: targetOf(automationId) });
      },
    },
  );
}
