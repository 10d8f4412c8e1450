/*
 * Lets people make, pause, delete, restore and run automations, and takes in what GitHub and Slack
 * report. Mounting first defines the handlers for delivery, news, incoming events and the clock,
 * then the routes that rely on them. Changes by people go to the table first, and keepTime then
 * brings the clock in line with the row. A due time or a click leads straight to a start, while a
 * Slack event is stored as jobs and answered at once. New automations pass through checked, which
 * asks GitHub and the records before anything is written.
 */
import { z } from "zod";
import type { CloudAutomation } from "../../src/lib/automations/records.ts";
import type { Account } from "../accounts/accounts.ts";
import { stillSignedIn } from "../accounts/session.ts";
import { nextTime } from "../clock/clock.ts";
import { findDefaultEnvironment } from "../environments/records.ts";
import { githubFetch, githubRepository, whyNoPush } from "../github/access.ts";
import type { Group, Services } from "../group.ts";
import { changeWhole } from "../shared/answerOnce.ts";
import { failure } from "../shared/errors.ts";
import { newId } from "../shared/ids.ts";
import { deleteForNow, takeBack } from "../shared/takeBack.ts";
import { valid } from "../shared/validation.ts";
import { listInstallations } from "../slack/installations.ts";
import { requireFromSlack } from "../slack/signature.ts";
import { receiveFromGithub, requireFromGithub } from "./github/hook.ts";
import { defineNews, isOfWorkflows, lookNow, newsMigrations } from "./github/news.ts";
import { defineIncoming, keepForAutomations } from "./incoming.ts";
import {
  type Automation,
  addAutomation,
  automationFilters,
  automationMigrations,
  findAutomation,
  listAutomations,
  requireAutomation,
  TRIGGERS,
  toRecord,
} from "./records.ts";
import { listWaitingForSlack, slackCallback } from "./slackEvents.ts";
import { defineDelivery, startAutomation, startUnwatched } from "./start.ts";

/**
 * Checks each field by itself. Rules that join several, such as a repository for GitHub triggers,
 * are in checked.
 */
const newAutomation = z.object({
  name: z.string().trim().min(1, "Give the automation a name.").max(200),
  prompt: z.string().trim().min(1, "Say what the automation should do.").max(20_000),
  trigger: z.enum(TRIGGERS),
  cron: z.string().trim().max(100).nullish(),
  repo_url: z.string().trim().max(1000).nullish(),
  filters: automationFilters.default({}),
});

const SCHEDULE = "automation";
const WRITERS_ONLY =
  "Nothing said there would start this: it takes people who may write, whom GitHub names to nobody else.";

export const automationsGroup: Group = {
  migrations: [automationMigrations, newsMigrations],
  mount(app, services) {
    const { db, clock } = services;
    defineDelivery(services);
    defineNews(services);
    defineIncoming(services);
    // The clock's key is the automation's id. The due time serves as the key of the start, so the
    // same time reported twice is the same occasion, while the subject is new at each call.
    clock.define(SCHEDULE, ({ key, dueAt }) => {
      const automation = findAutomation(db, key);
      if (!automation?.enabled) return;
      const subject = newId("time");
      startUnwatched(services, automation, { key: dueAt.toISOString(), subject, source: "automations" });
    });
    // Has to be called after each change to `enabled` or a restore, with the row as it is
    // afterwards. Without a cron expression it cancels, which also covers automations that never
    // had a time.
    const keepTime = ({ id, cron, enabled, githubRepository }: Automation) => {
      if (githubRepository && enabled) lookNow(services);
      if (cron && enabled) clock.every(SCHEDULE, id, cron);
      else clock.cancel(SCHEDULE, id);
    };

    app.get("/v1/automations", (c) =>
      c.json(listAutomations(db, c.var.account).map(toRecord) satisfies CloudAutomation[]),
    );
    app.post("/v1/automations", valid("json", newAutomation), async (c) => {
      // The questions to GitHub are done before changeWhole begins, so its callback can write and
      // set the clock without waiting for anything.
      const fields = await stillSignedIn(c, db, checked(services, c.var.account, c.req.valid("json")));
      return changeWhole(db, () => {
        const added = addAutomation(db, c.var.account, fields);
        keepTime(added);
        return c.json(toRecord(added), 201);
      });
    });
    app.patch("/v1/automations/:id", valid("json", z.object({ enabled: z.boolean() })), (c) => {
      // Proves that the automation belongs to the account; the UPDATE below goes by id alone.
      const { id } = requireAutomation(db, c.var.account, c.req.param("id"));
      db.run("UPDATE automations SET enabled = ? WHERE id = ?", Number(c.req.valid("json").enabled), id);
      // Read again, because keepTime must see the new value of `enabled`.
      const automation = requireAutomation(db, c.var.account, id);
      keepTime(automation);
      return c.json(toRecord(automation));
    });
    app.delete("/v1/automations/:id", (c) => {
      const { id } = requireAutomation(db, c.var.account, c.req.param("id"));
      // Restoring sets the time again through keepTime.
      clock.cancel(SCHEDULE, id);
      deleteForNow(db, "automations", id);
      return c.body(null, 204);
    });
    app.post("/v1/automations/:id/restore", (c) => {
      const id = c.req.param("id");
      // requireAutomation can't come first here as in the other routes: it doesn't find a row that
      // is still deleted.
      takeBack(db, "automations", c.var.account, id);
      const automation = requireAutomation(db, c.var.account, id);
      keepTime(automation);
      return c.json(toRecord(automation));
    });
    app.post("/v1/automations/:id/run", (c) => {
      const automation = requireAutomation(db, c.var.account, c.req.param("id"));
      // A new key for each request, so that two clicks are two occasions. With a fixed key the
      // second would count as the first told again.
      const key = newId("hand");
      startAutomation(services, automation, { key, subject: key, source: "automations" });
      return c.json(toRecord(requireAutomation(db, c.var.account, automation.id)));
    });

    // Keeps the body as the text that arrived. Signatures are made over exactly that, and JSON
    // that was parsed and written again could differ from it.
    const hookOf = async (c: {
      req: { header(name: string): string | undefined; text(): Promise<string> };
    }) => ({
      header: (name: string) => c.req.header(name),
      body: await c.req.text(),
    });
    app.post("/hooks/github", async (c) => {
      const request = await hookOf(c);
      requireFromGithub(services, request);
      receiveFromGithub(services, request);
      return c.body(null, 200);
    });
    app.post("/hooks/slack", async (c) => {
      const request = await hookOf(c);
      if (!services.settings.slack) throw failure(404, "There is nothing at this address.");
      // Comes before the parsing, so that nothing in the body is acted on until the signature has
      // been checked.
      requireFromSlack(request, services.settings.slack.signing_secret);
      const message = JSON.parse(request.body) as { type?: string; challenge?: string };
      // Slack asks this when the address is entered there, and expects its challenge back.
      if (message.type === "url_verification") return c.json({ challenge: message.challenge });
      const event = slackCallback.safeParse(message);
      if (event.success) {
        const waiting = listWaitingForSlack(services, event.data);
        keepForAutomations(services, waiting, { from: "slack", event: event.data });
      }
      // Messages of other kinds get a 200 too, since Slack sends again what isn't acknowledged.
      return c.body(null, 200);
    });
  },
};

/** An automation that could never run is refused while its maker is still there. */
async function checked(services: Services, account: Account, fields: z.output<typeof newAutomation>) {
  const { trigger, repo_url, filters, name, prompt } = fields;
  // A cron expression sent along with another trigger is dropped, so that keepTime doesn't set a
  // clock for it.
  const cron = trigger === "schedule" ? (fields.cron ?? "") : null;
  // Called for the error it throws on an expression it can't use; the result isn't needed.
  if (cron !== null) nextTime(cron, new Date());
  // Slack is needed for delivery as well, so a schedule that posts to a channel is checked too.
  const needsSlack = trigger.startsWith("slack_") || filters.deliver?.slack_channel;
  if (needsSlack && listInstallations(services, account.tenantId).length === 0)
    throw failure(422, "Add Tarnwick to your Slack first.");
  if (trigger === "slack_reaction" && !filters.emoji) throw failure(422, "Name the emoji.");
  const isAtGithub = trigger.startsWith("github_");
  const repository = isAtGithub && repo_url ? githubRepository(services, repo_url) : null;
  if (isAtGithub && !repository) {
    throw failure(422, "Name the repository at GitHub that this waits for, such as github.com/team/project.");
  }
  const fullName = repository && `${repository.owner}/${repository.name}`;
  const shown = fullName ? await githubFetch(services, account, `/repos/${fullName}`) : null;
  if (shown && !shown.ok) throw failure(422, `GitHub shows no repository ${fullName} to you.`);
  const refusal =
    repository && !isOfWorkflows({ trigger }) && (await whyNoPush(services, account, repository));
  if (refusal) throw failure(422, `${refusal} ${WRITERS_ONLY}`);
  // Stays null for triggers outside GitHub, where nothing was asked.
  const { id: githubRepositoryId = null } = shown ? ((await shown.json()) as { id?: number }) : {};
  // Concerns schedules and Slack triggers; those of GitHub have named a repository by now.
  if (!repo_url && !findDefaultEnvironment(services.db, account)?.spec.repos[0]?.url) {
    throw failure(422, "Name the repository that the agent should work on, or make a default environment.");
  }
  return {
    name,
    prompt,
    trigger,
    cron,
    repoUrl: repo_url || null,
    githubRepository: fullName,
    githubRepositoryId,
    filters,
  };
}
