/** Asks GitHub what is new in the repositories that automations watch, where it can't say so by itself. */
import { HTTPException } from "hono/http-exception";
import { z } from "zod";
import { type Account, findAccount } from "../../accounts/accounts.ts";
import { githubFetch } from "../../github/access.ts";
import { workspaceToken } from "../../github/installations.ts";
import type { Services } from "../../group.ts";
import { notify } from "../../notifications/notifications.ts";
import { isReachable } from "../../settings.ts";
import type { Migrations } from "../../shared/database.ts";
import { failure, PassingFailure } from "../../shared/errors.ts";
import { keepForAutomations } from "../incoming.ts";
import { type Automation, listWaitingForGithub, noteProblem, noteRepositoryName } from "../records.ts";
import { targetOf } from "../start.ts";
import { type GithubPayload, githubPayload, kindOfListed, readGithubEvent } from "./events.ts";
import { reactToGithub, waitsFor } from "./react.ts";

export const newsMigrations: Migrations = {
  group: "github-news",
  steps: [
    `CREATE TABLE github_news (
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       path TEXT NOT NULL,
       -- An unchanged answer costs nothing of what GitHub allows in an hour
       etag TEXT NOT NULL,
       -- What was there at the last look, as far back as GitHub lists it
       seen TEXT NOT NULL,
       PRIMARY KEY (account_id, path)
     );`,
    // In milliseconds. How far back the earlier looks went isn't known
    `DELETE FROM github_news;
     ALTER TABLE github_news ADD COLUMN looked_at INTEGER NOT NULL DEFAULT 0;`,
  ],
};

const NEWS = "github-news";
const ALL = "all";

const HOUR = 3600_000;
/** GitHub may list an event so late, and its machines may work on a job so long. */
const LATE_MS = 6 * HOUR;

export function defineNews(services: Services): void {
  let lookedAt = 0;
  services.clock.define(NEWS, () => {
    // GitHub doesn't repeat what it has told while nothing ran here.
    const looksAgain = Date.now() - lookedAt > HOUR;
    if (looksAgain) lookedAt = Date.now();
    return readAllNews(services, looksAgain);
  });
  services.clock.every(NEWS, ALL, "* * * * *");
}

/** For an automation that begins to wait: what was there at the first look starts nothing. */
export const lookNow = ({ clock }: Pick<Services, "clock">): void => clock.hurry(NEWS, ALL);

/** Whether GitHub itself tells what happens there: through the owner's app, to a public address. */
async function isTold(
  services: Pick<Services, "db" | "settings">,
  account: Account,
  repository: string,
): Promise<boolean> {
  const { settings } = services;
  if (!settings.github.app?.webhook_secret || !isReachable(settings)) return false;
  const [owner = "", name = ""] = repository.split("/");
  return (await workspaceToken(services, account, { owner, name })) !== null;
}

/** By its number, an automation finds its repository again when that gets another name. */
async function learnNumber(services: Services, account: Account, automations: readonly Automation[]) {
  const [{ githubRepository, githubRepositoryId }] = automations as [Automation];
  if (githubRepositoryId !== null) return;
  const reply = await githubFetch(services, account, `/repos/${githubRepository}`);
  if (!reply.ok) return;
  const { id = 0 } = (await reply.json()) as { id?: number };
  services.db.run(
    "UPDATE automations SET github_repository_id = ? WHERE account_id = ? AND github_repository = ?",
    id,
    account.id,
    githubRepository,
  );
}

/** What doesn't pass by itself is told once: nobody misses a run that doesn't start. */
function report(
  { db }: Services,
  repository: string,
  automations: readonly Automation[],
  error: unknown,
): void {
  console.error(`[control-plane] news of ${repository}:`, error);
  if (!(error instanceof HTTPException) || error instanceof PassingFailure) return;
  const [first] = automations.filter(({ id }) => noteProblem(db, id, error.message));
  if (!first) return;
  const what = isOfWorkflows(first) ? "workflows" : "issues and pull requests";
  const title = `Your automations hear nothing of ${what} in ${repository}`;
  notify(db, first.accountId, { title, body: error.message, target: targetOf(first.id) });
}

/** `looksAgain`: also where GitHub tells by itself. What it has told starts nothing twice. */
async function readAllNews(services: Services, looksAgain: boolean): Promise<void> {
  // What may not be read in a repository keeps nothing else there from being heard.
  const watches = Map.groupBy(listWaitingForGithub(services.db), (automation) =>
    [automation.accountId, automation.githubRepository?.toLowerCase(), isOfWorkflows(automation)].join(" "),
  );
  const found = await Promise.all(
    [...watches.values()].map(async (automations) => {
      const [{ accountId, githubRepository }] = automations as [Automation];
      const account = findAccount(services.db, accountId);
      if (!account || !githubRepository) return [];
      await learnNumber(services, account, automations).catch(() => {});
      // Where GitHub doesn't answer, there is nothing to be asked for either.
      const told = await isTold(services, account, githubRepository).catch((error: unknown) => {
        report(services, githubRepository, automations, error);
        return true;
      });
      return [{ account, githubRepository, automations, isTold: told }];
    }),
  );
  const watched = found.flat();
  forgetOthers(
    services,
    watched.map(
      ({ account, githubRepository, automations }) =>
        `${account.id} ${pathOf(githubRepository, automations)}`,
    ),
  );
  await Promise.all(
    watched.map(async ({ account, githubRepository, automations, isTold }) => {
      if (isTold && !looksAgain) return;
      try {
        await readNews(services, account, githubRepository, automations, isTold);
        for (const { id } of automations) noteProblem(services.db, id, null);
      } catch (error) {
        // The next minute asks again.
        report(services, githubRepository, automations, error);
      }
    }),
  );
}

/** What happens while nobody waits for it must not start anything later. */
function forgetOthers({ db }: Services, asked: readonly string[]): void {
  db.run(
    "DELETE FROM github_news WHERE account_id || ' ' || path NOT IN (SELECT value FROM json_each(?))",
    JSON.stringify(asked),
  );
}

const OF_WORKFLOWS: readonly string[] = ["github_workflow_run", "github_ci_failure"];
export const isOfWorkflows = ({ trigger }: Pick<Automation, "trigger">) => OF_WORKFLOWS.includes(trigger);

/** Where GitHub lists what they wait for, which is of one kind. */
const pathOf = (repository: string, [first]: readonly Automation[]): string =>
  first && isOfWorkflows(first)
    ? `/repos/${repository}/actions/runs?status=completed&per_page=100`
    : `/repos/${repository}/events?per_page=100`;

const listed = z.array(
  z.object({
    id: z.string(),
    type: z.string(),
    actor: z.object({ login: z.string() }),
    payload: z.looseObject({}),
    created_at: z.string(),
  }),
);
const run = z.looseObject({ id: z.number(), created_at: z.string(), updated_at: z.string() });
const runs = z.object({ workflow_runs: z.array(run) });

async function readNews(
  services: Services,
  account: Account,
  repository: string,
  automations: readonly Automation[],
  isTold: boolean,
): Promise<void> {
  const path = pathOf(repository, automations);
  const react = async (kind: string | undefined, body: unknown, id: string) => {
    const { data } = githubPayload.safeParse(body);
    const event = kind && data && readGithubEvent(kind, repository, data, id);
    const waiting = event ? automations.filter((automation) => waitsFor(automation, repository, event)) : [];
    if (!event || waiting.length === 0) return;
    try {
      const whole = data.pull_request ? await withPull(services, account, repository, data) : data;
      const told = readGithubEvent(kind, repository, whole, id) ?? event;
      await reactToGithub(services, waiting, repository, told);
    } catch (error) {
      if (!(error instanceof PassingFailure)) throw error;
      // GitHub may have trouble with this one alone, for good: what came after it must not wait.
      keepForAutomations(services, waiting, { from: "github", repository, event });
    }
  };
  if (automations.every(isOfWorkflows)) {
    await readFresh(services, account, {
      path,
      read: (body) => runs.parse(body).workflow_runs,
      keyOf: (run) => `${run.id} ${run.run_attempt ?? 1}`,
      timeOf: ({ updated_at }) => updated_at,
      take: (run) => react("workflow_run", { action: "completed", workflow_run: run }, String(run.id)),
    });
  } else {
    await readFresh(services, account, {
      path,
      read: (body) => listed.parse(body),
      keyOf: ({ id }) => id,
      timeOf: ({ created_at }) => created_at,
      async take({ id, type, actor, payload }) {
        const kind = kindOfListed(type);
        // GitHub tells it by another number than it lists it.
        if (isTold && kind === "pull_request_review_thread") return;
        await react(kind, { ...payload, sender: actor }, id);
      },
    });
  }
}

/** The list tells hardly more of a pull request than its number. */
async function withPull(
  services: Services,
  account: Account,
  repository: string,
  payload: GithubPayload,
): Promise<GithubPayload> {
  const path = `/repos/${repository}/pulls/${payload.pull_request?.number}`;
  const reply = await githubFetch(services, account, path);
  if (!reply.ok) return payload;
  const pull_request = { ...payload.pull_request, ...((await reply.json()) as object) };
  return githubPayload.safeParse({ ...payload, pull_request }).data ?? payload;
}

interface Feed<T> {
  path: string;
  /** The one that was created last comes first. */
  read(body: unknown): T[];
  keyOf(entry: T): string;
  /** When it happened. */
  timeOf(entry: T): string;
  take(entry: T): Promise<void>;
}

/**
 * Takes the entries that weren't there at the last look, the oldest first; at the first look, none. What is older than
 * that was there: it only shows again, as when a workflow that runs once more leaves its place in the list.
 */
async function readFresh<T extends { created_at: string }>(
  services: Services,
  account: Account,
  { path, read, keyOf, timeOf, take }: Feed<T>,
): Promise<void> {
  const { db } = services;
  const before = db.get<{ etag: string; seen: string; lookedAt: number }>(
    "SELECT etag, seen, looked_at AS lookedAt FROM github_news WHERE account_id = ? AND path = ?",
    account.id,
    path,
  );
  const headers: Record<string, string> = before?.etag ? { "if-none-match": before.etag } : {};
  const reply = await githubFetch(services, account, path, { headers });
  if (reply.redirected) {
    const [, repository] = /^\/repos\/([^/]+\/[^/]+)/.exec(path) ?? [];
    const renamed = await githubFetch(services, account, `/repos/${repository}`);
    const { id, full_name } = (await renamed.json()) as { id?: number; full_name?: string };
    // From the next look on it is asked for by this name.
    if (renamed.ok && id && full_name) noteRepositoryName(db, id, full_name);
    return;
  }
  if (reply.status === 304) return;
  if (!reply.ok)
    throw failure(
      409,
      `GitHub answers with ${reply.status}. The repository may be gone, or the access to it taken away.`,
    );
  const now = Date.now();
  const since = (before?.lookedAt ?? now) - LATE_MS;
  const listed: T[] = [];
  for (let page = 2, next = reply; next.ok; page++) {
    listed.push(...read(await next.json()));
    const hasMore = next.headers.get("link")?.includes('rel="next"');
    if (!hasMore || Date.parse(listed.at(-1)?.created_at ?? "") < since) break;
    next = await githubFetch(services, account, `${path}&page=${page}`);
  }
  // Meanwhile newer ones may have moved one onto the next page.
  const entries = new Map(listed.map((entry) => [keyOf(entry), entry]));
  const seen = new Set(before && (JSON.parse(before.seen) as string[]));
  const isFresh = ([key, entry]: [string, T]) => !seen.has(key) && Date.parse(timeOf(entry)) > since;
  const fresh = before ? [...entries].filter(isFresh).reverse() : [];
  for (const [, entry] of fresh) await take(entry);
  // Only now: after an interruption they are taken once more, and nothing starts twice.
  db.run(
    "INSERT OR REPLACE INTO github_news VALUES (?, ?, ?, ?, ?)",
    account.id,
    path,
    reply.headers.get("etag") ?? "",
    JSON.stringify([...entries.keys()]),
    now,
  );
}
