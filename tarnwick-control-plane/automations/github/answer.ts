/** Brings what an agent found to the issue or the pull request that it was about. */
import type { Account } from "../../accounts/accounts.ts";
import { githubFetch } from "../../github/access.ts";
import { listAll } from "../../github/pages.ts";
import type { Services } from "../../group.ts";

export interface GithubAnswer {
  to: "github";
  /** "owner/name". */
  repository: string;
  number: number;
  isPull?: boolean;
}

/** Stands in everything that an automation writes, so that none starts another one. */
export const OWN_MARK = "<!-- tarnwick automation -->";
const MAX_COMMENT = 60_000;
const MOST_REMARKS = 50;

/** For the agent, whose machine gets no access to GitHub. */
export const HOW_TO_REVIEW = `There is no access to GitHub from here, so gh doesn't work. In place of that, your last message is published as a review of the pull request. For a comment on a changed line, write a line such as

@@ src/login.ts:42

and below it the comment, which ends at the next such line. What stands before the first one is the review's own text.`;

export const SEES_A_PART =
  "There are too many changes to show them all: you see only the beginning of its changes. Say so in your last message.";

interface Review {
  body: string;
  comments: { path: string; line: number; side: "RIGHT"; body: string }[];
}

function readReview(text: string): Review {
  const [body = "", ...parts] = text.split(/^@@ (.+:\d+)[ \t]*$/m);
  const comments: Review["comments"] = [];
  for (let at = 0; at < parts.length; at += 2) {
    const [, path = "", line] = /^(.+):(\d+)$/.exec(parts[at] ?? "") ?? [];
    const words = parts[at + 1]?.trim();
    if (words) comments.push({ path, line: Number(line), side: "RIGHT", body: words });
  }
  return { body: body.trim(), comments };
}

const marked = (text: string) => `${text.slice(0, MAX_COMMENT)}\n\n${OWN_MARK}`;

const LOOKS_BACK_MS = 7 * 24 * 3600_000;

/** Whether an earlier try has left an answer with this mark, although GitHub's reply to it didn't come. */
export async function hasAnswered(
  services: Services,
  account: Account,
  { repository, number, isPull }: GithubAnswer,
  mark: string,
): Promise<boolean> {
  const since = new Date(Date.now() - LOOKS_BACK_MS).toISOString();
  const places = [
    `/issues/${number}/comments?since=${since}`,
    ...(isPull ? [`/pulls/${number}/reviews`] : []),
  ];
  const ask = (path: string) => githubFetch(services, account, `/repos/${repository}${path}`);
  const read = async (page: Response) => (page.ok ? ((await page.json()) as { body: string | null }[]) : []);
  for (const place of places) {
    const said = await listAll(ask, place, read);
    if (said.some(({ body }) => body?.includes(mark))) return true;
  }
  return false;
}

async function refused(what: string, reply: Response): Promise<Error> {
  const { message = "" } = (await reply.json().catch(() => ({}))) as { message?: string };
  return new Error(`GitHub refused the ${what} (${reply.status}). ${message}`.trim());
}

export async function answerAtGithub(
  services: Services,
  account: Account,
  { repository, number, isPull }: GithubAnswer,
  text: string,
  signal: AbortSignal,
): Promise<void> {
  const send = async (place: string, body: object) =>
    await githubFetch(services, account, `/repos/${repository}/${place}`, {
      method: "POST",
      body: JSON.stringify(body),
      signal,
    });
  const { body, comments } = isPull ? readReview(text) : { body: text, comments: [] };
  if (comments.length > 0 && comments.length <= MOST_REMARKS) {
    const reply = await send(`pulls/${number}/reviews`, {
      event: "COMMENT",
      body: marked(body),
      comments: comments.map((comment) => ({ ...comment, body: marked(comment.body) })),
    });
    if (reply.ok) return;
    // One line that the pull request doesn't change is enough to have the whole review refused.
    if (reply.status !== 422) throw await refused("review", reply);
  }
  const reply = await send(`issues/${number}/comments`, { body: marked(text) });
  if (!reply.ok) throw await refused("comment", reply);
}
