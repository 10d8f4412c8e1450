/** Starts the automations that wait for what happened in a repository at GitHub. */
import { z } from "zod";
import { githubOrigin } from "../../../src/lib/githubAddresses.ts";
import { type Account, findAccount } from "../../accounts/accounts.ts";
import { AGENT_BRANCHES } from "../../cloud-runs/branches.ts";
import { githubFetch, mayWrite } from "../../github/access.ts";
import { readFailedJobs } from "../../github/jobLogs.ts";
import { type AskRepository, listAll } from "../../github/pages.ts";
import type { Services } from "../../group.ts";
import type { QuotedText } from "../../models/quotedData.ts";
import type { Database } from "../../shared/database.ts";
import { PassingFailure } from "../../shared/errors.ts";
import type { Automation } from "../records.ts";
import { startUnwatched } from "../start.ts";
import { HOW_TO_REVIEW, OWN_MARK, SEES_A_PART } from "./answer.ts";
import { type GithubEvent, lineComment, withPlace } from "./events.ts";

/** Of these, the run goes on with the work on the branch. */
const ON_THEIR_BRANCH = ["github_pr_review_comment", "github_ci_failure"];
/** Nobody can choose one: issues have none, and agents name theirs by themselves. */
const ON_ANY_BRANCH = ["github_issue_comment", "github_ci_failure"];
const MAX_DIFF = 100_000;

export const waitsFor = (
  { trigger, githubRepository }: Automation,
  repository: string,
  { triggers }: GithubEvent,
): boolean => triggers.includes(trigger) && githubRepository?.toLowerCase() === repository.toLowerCase();

export async function reactToGithub(
  services: Services,
  automations: readonly Automation[],
  repository: string,
  event: GithubEvent,
): Promise<void> {
  if (event.text.includes(OWN_MARK)) return;
  for (const automation of automations) {
    if (!waitsFor(automation, repository, event)) continue;
    const account = findAccount(services.db, automation.accountId);
    if (!account || !isWanted(services, automation, event)) continue;
    const { login } = event;
    // Anybody may write something in a public repository; that must not move an agent with the owner's rights.
    if (login !== null && !(await mayWrite(services, account, repository, login))) continue;
    await start(services, account, automation, repository, event);
  }
}

/** The run that has made a branch, or gone on with it last. */
const findAgentOn = (db: Database, tenantId: string, branch: string | null): string | undefined =>
  db.get<{ id: string }>(
    "SELECT id FROM agent_runs WHERE tenant_id = ? AND branch = ? ORDER BY created_at DESC, rowid DESC LIMIT 1",
    tenantId,
    branch,
  )?.id;

/** Agents of other control planes may answer those here in turn: what they do in a day counts as one run's work. */
const agentOn = ({ db }: Services, { tenantId }: Automation, branch: string): string =>
  findAgentOn(db, tenantId, branch) ?? `others on ${new Date().toISOString().slice(0, 10)}`;

/**
 * The run of an automation that was at work on an issue or a pull request when something was said there. With a token in
 * its environment the agent may have said it, in its owner's name.
 */
const findAgentAt = (
  db: Database,
  { tenantId, githubRepository, filters }: Automation,
  subject: string,
  saidAt = "",
): string | undefined =>
  filters.agent_mode === "ask"
    ? undefined
    : db.get<{ id: string }>(
        `SELECT run.id FROM automation_starts AS start JOIN automations AS automation ON automation.id = automation_id
         JOIN agent_runs AS run ON run.id = run_id
         WHERE start.subject = ?1 AND automation.tenant_id = ?2 AND github_repository = ?3
           AND run.created_at <= ?4 AND ifnull(run.finished_at, ?4) >= ?4
         ORDER BY start.created_at LIMIT 1`,
        subject,
        tenantId,
        githubRepository,
        saidAt,
      )?.id;

function isWanted({ db }: Services, { trigger, filters, tenantId }: Automation, event: GithubEvent): boolean {
  const { contains = "" } = filters;
  const { conclusion } = event;
  if (trigger === "github_ci_failure")
    return Boolean(
      event.branch?.startsWith(AGENT_BRANCHES) && findAgentOn(db, tenantId, event.branch) !== undefined,
    );
  if (conclusion && conclusion !== "failure" && !contains.toLowerCase().includes(conclusion)) return false;
  return `${event.title}\n${event.text}`.toLowerCase().includes(contains.toLowerCase());
}

interface PullHead {
  head: { ref: string; repo: { full_name: string } | null };
}

async function start(
  services: Services,
  account: Account,
  automation: Automation,
  repository: string,
  event: GithubEvent,
): Promise<void> {
  const { trigger, filters } = automation;
  const { number } = event;
  const isPull = number !== null && trigger !== "github_issue_comment";
  const pullPath = `/repos/${repository}/pulls/${number}`;
  const pull = isPull ? await readPull(services, account, pullPath) : null;
  if (isPull && !pull) return;
  const branch = pull?.head.ref ?? event.branch;
  if (filters.branch && !ON_ANY_BRANCH.includes(trigger) && !matches(filters.branch, branch ?? "")) return;
  const goesOn = ON_THEIR_BRANCH.includes(trigger);
  const isFork = pull !== null && pull.head.repo?.full_name.toLowerCase() !== repository.toLowerCase();
  // Nothing can be pushed to somebody's fork.
  if (goesOn && isFork) return;
  // Who only looks at a pull request looks at its files.
  const looksOn = isPull && !isFork && filters.agent_mode === "ask";
  // Whoever only looks causes nothing more, and what people say about an agent's work is theirs.
  const isOwnWork = filters.agent_mode !== "ask" && (event.login === null || trigger === "github_pr_opened");
  const diff = trigger === "github_pr_opened" ? await readDiff(services, account, pullPath) : null;
  const ask = (path: string) => githubFetch(services, account, `/repos/${repository}${path}`);
  const { key, texts } = await readWords(services, automation, ask, event);
  const isAnswer = number !== null && trigger !== "github_pr_opened";
  const subject = isAnswer ? await readSubject(services, account, repository, number) : [];
  const data = texts.map((text, index) => ({
    title: event.title,
    text: [index === 0 && event.url, text].filter(Boolean).join("\n\n"),
  }));
  const failure = event.conclusion === "failure" && event.workflowRun;
  const jobs = failure ? await readFailedJobs(ask, failure) : [];
  // What fails or is spoken of there can't be found on another branch. A tag is none, and a merge may have removed it.
  const place = `/branches/${encodeURIComponent(branch ?? "")}`;
  const isHere = event.workflowRun || (isPull && !isFork);
  const isThere = isHere && branch && (await ask(place)).ok;
  const isAgents = branch?.startsWith(AGENT_BRANCHES);
  const origin = isAgents ? branch : await findMergedByRobot(ask, event.commit);
  startUnwatched(services, automation, {
    key,
    subject: number === null ? `branch ${branch}` : `#${number}`,
    after:
      isOwnWork && origin?.startsWith(AGENT_BRANCHES)
        ? agentOn(services, automation, origin)
        : findAgentAt(services.db, automation, `#${number}`, event.saidAt),
    data: [...subject, ...data, ...(diff ? [{ title: "Its changes", text: diff.text }] : []), ...jobs],
    branch: goesOn || looksOn ? (branch ?? undefined) : undefined,
    beginsAt: isThere ? branch : undefined,
    pullUrl: pull
      ? `${githubOrigin(services.settings.github.host)}/${repository}/pull/${number}`
      : branch && goesOn
        ? await findPullOf(services, account, repository, branch)
        : undefined,
    answers: number === null ? [] : [{ to: "github", repository, number, isPull }],
    howToAnswer: isPull
      ? [HOW_TO_REVIEW, diff?.isCut && SEES_A_PART].filter(Boolean).join("\n\n")
      : undefined,
    source: "github",
  });
}

async function readPull(services: Services, account: Account, path: string): Promise<PullHead | null> {
  const reply = await githubFetch(services, account, path);
  return reply.ok ? ((await reply.json()) as PullHead) : null;
}

const UNHEARD =
  "It isn't shown here: only texts of those who may write to the repository are. Who comments can quote what matters.";

/** “Fix this” says nothing without what it stands under. Strangers' words don't reach the agent in this way either. */
async function readSubject(
  services: Services,
  account: Account,
  repository: string,
  number: number,
): Promise<QuotedText[]> {
  const reply = await githubFetch(services, account, `/repos/${repository}/issues/${number}`);
  const { body, user } = reply.ok
    ? ((await reply.json()) as { body?: string | null; user?: { login: string } | null })
    : {};
  if (!body) return [];
  const isHeard = user ? await mayWrite(services, account, repository, user.login) : false;
  return [{ title: `The text of #${number}`, text: isHeard ? body : UNHEARD }];
}

/** All that a reviewer sends at once is one task: GitHub tells each remark by itself, and the review without them. */
async function readWords(
  services: Services,
  automation: Automation,
  ask: AskRepository,
  event: GithubEvent,
): Promise<{ key: string; texts: string[] }> {
  const { key, text, number, review } = event;
  if (!review) return { key, texts: [text] };
  const comments = await listAll(ask, `/pulls/${number}/reviews/${review}/comments`, async (page) =>
    page.ok ? z.array(lineComment).parse(await page.json()) : [],
  );
  const remarks = comments.map(withPlace);
  if (automation.trigger === "github_pr_review") return { key, texts: [text, ...remarks] };
  const wanted = remarks.filter((remark) => isWanted(services, automation, { ...event, text: remark }));
  return wanted.length > 0 ? { key: `review ${review}`, texts: wanted } : { key, texts: [text] };
}

/** The newest pull request that proposes a branch of the repository itself, open or not. */
async function findPullOf(
  services: Services,
  account: Account,
  repository: string,
  branch: string,
): Promise<string | undefined> {
  const [owner] = repository.split("/");
  const query = new URLSearchParams({ state: "all", head: `${owner}:${branch}` });
  const reply = await githubFetch(services, account, `/repos/${repository}/pulls?${query}`);
  const [newest] = reply.ok ? ((await reply.json()) as { html_url: string }[]) : [];
  return newest?.html_url;
}

/** The branch whose merge has brought a commit. Null where a person has decided on that: what follows is theirs. */
async function findMergedByRobot(
  ask: (path: string) => Promise<Response>,
  commit: string | undefined,
): Promise<string | null> {
  if (!commit) return null;
  const pulls = await ask(`/commits/${commit}/pulls`);
  const [found] = pulls.ok ? ((await pulls.json()) as { number: number }[]) : [];
  const reply = found && (await ask(`/pulls/${found.number}`));
  if (!reply?.ok) return null;
  const { head, merged_by } = (await reply.json()) as PullHead & { merged_by?: { type?: string } | null };
  return merged_by?.type === "Bot" ? head.ref : null;
}

async function readDiff(
  services: Services,
  account: Account,
  path: string,
): Promise<{ text: string; isCut: boolean }> {
  const headers = { accept: "application/vnd.github.diff" };
  const reply = await githubFetch(services, account, path, { headers }).catch((error: unknown) => {
    if (error instanceof PassingFailure) return null;
    throw error;
  });
  // A long one GitHub gives only file by file: it refuses the whole, or fails to make it each time.
  const text = reply?.ok ? await reply.text() : await readPatches(services, account, path);
  return { text: text.slice(0, MAX_DIFF), isCut: !reply?.ok || text.length > MAX_DIFF };
}

async function readPatches(services: Services, account: Account, path: string): Promise<string> {
  const reply = await githubFetch(services, account, `${path}/files?per_page=100`);
  const files = reply.ok ? ((await reply.json()) as { filename: string; patch?: string }[]) : [];
  return files.map(({ filename, patch = "" }) => `+++ b/${filename}\n${patch}\n`).join("");
}

/** `pattern` has * for any characters. */
export function matches(pattern: string, branch: string): boolean {
  const [first = "", ...rest] = pattern.split("*");
  const last = rest.pop();
  if (last === undefined) return branch === pattern;
  if (!branch.startsWith(first) || !branch.endsWith(last)) return false;
  let place = first.length;
  for (const part of rest) {
    const found = branch.indexOf(part, place);
    if (found < 0) return false;
    place = found + part.length;
  }
  return place <= branch.length - last.length;
}
