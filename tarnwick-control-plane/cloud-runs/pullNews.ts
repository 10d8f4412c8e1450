/** What a run's pull request still needs: failed checks, what reviewers say, conflicts with its target. */
import { z } from "zod";
import { type Account, findAccount } from "../accounts/accounts.ts";
import { environmentForRun } from "../environments/forRun.ts";
import { githubFetch, githubRepository, mayWrite } from "../github/access.ts";
import { endOfLog, MOST_JOBS } from "../github/jobLogs.ts";
import { listAll } from "../github/pages.ts";
import { listPullComments, pullCommentAuthors, requirePull } from "../hosted-git/pulls.ts";
import { requireRepository } from "../hosted-git/repositories.ts";
import { bringUpToDate } from "../hosted-git/review.ts";
import { failure } from "../shared/errors.ts";
import { githubTokenIn } from "../workplace/secrets.ts";
import type { Run } from "./records.ts";
import { maySteer } from "./steering.ts";
import type { RunServices } from "./work.ts";

/**
 * A hosted pull request that has ended may still carry items, whereas one on GitHub is answered
 * with an empty list, so look at `isOpen` before acting on `items`.
 */
export interface PullNews {
  isOpen: boolean;
  /** What matters most comes first. `key` tells one that was seen to from a new one. */
  items: { key: string; text: string }[];
  /** The connected access to GitHub may not read the checks; the rest is told. */
  hidesChecks?: boolean;
}

/**
 * The key holds the target's commit, not the run's. While the target stays at commit A the
 * conflict counts as the same one; when the target moves on to B and still conflicts, the key
 * changes and the news is told again.
 */
const conflict = (target: string, commit: string) => ({
  key: `conflict ${commit}`,
  text: `It conflicts with ${target}. Merge origin/${target} and resolve the conflicts.`,
});

const placeOf = (path: string | null | undefined, line: number | null | undefined) =>
  path ? `On ${path}${line ? `, line ${line}` : ""}: ` : "";

/**
 * Takes the digits at the very end of the address, after `/pull/` as on GitHub's pages or
 * `/pulls/` as on hosted ones. Without an address, or with anything behind the number, the result
 * is NaN and not an error, so callers need a run that has a pull request.
 */
const pullNumberOf = ({ prUrl }: Run) => Number(/\/pulls?\/(\d+)$/.exec(prUrl ?? "")?.[1]);

/**
 * A `repositoryId` marks a run on a hosted repository, whose news comes from the database and the
 * git folder. A run without one is looked up at GitHub by the address in its request.
 */
export function readPullNews(services: RunServices, account: Account, run: Run): Promise<PullNews> {
  const number = pullNumberOf(run);
  return run.repositoryId
    ? readHosted(services, account, run, run.repositoryId, number)
    : readGithub(services, account, run, number);
}

/**
 * Both hosted readers come through here, so that state, commits and mergeability are those that
 * `bringUpToDate` returns and not merely what was stored last. It works on the git data, hence the
 * folder that is added to the record.
 */
async function currentPull({ db, git }: RunServices, account: Account, repositoryId: string, number: number) {
  const repository = { ...requireRepository(db, account, repositoryId), folder: git.folderOf(repositoryId) };
  return bringUpToDate(db, repository, requirePull(db, repository, number));
}

async function readHosted(
  services: RunServices,
  account: Account,
  run: Run,
  repositoryId: string,
  number: number,
): Promise<PullNews> {
  const { db } = services;
  const pull = await currentPull(services, account, repositoryId, number);
  const authors = pullCommentAuthors(db, pull);
  // Collects the accounts whose words may direct this run. The set of authors makes `maySteer` run
  // once for each person, however many comments they wrote, and an author whose account isn't
  // found is left out.
  const heard = new Set<string | undefined>();
  for (const id of new Set(authors.values())) {
    const author = findAccount(db, id);
    if (author && (await maySteer(services, author, run))) heard.add(id);
  }
  // `authors` leads from a comment's id to an account's id, which is then looked up in `heard`.
  // Comments of another kind than "person" are dropped even if their account may steer, so an
  // agent's own remarks don't come back to it as news.
  const comments = listPullComments(db, pull)
    .filter(({ id, author_kind }) => author_kind === "person" && heard.has(authors.get(id)))
    .map(({ id, path, line, body }) => ({ key: `comment ${id}`, text: placeOf(path, line) + body }));
  // Tests for false itself, because a missing or null value means that it isn't known whether the
  // two can be merged, and that is no conflict to report.
  const conflicts = pull.mergeable === false ? [conflict(pull.target_branch, pull.target_commit ?? "")] : [];
  return { isOpen: pull.state === "open", items: [...conflicts, ...comments] };
}

export interface PullState {
  state: "open" | "merged" | "closed";
  /** The newest commit that it holds, or held when it was merged. */
  commit: string | null;
  target: string | null;
}

/**
 * Tells only how the pull request stands, so it costs a single request at GitHub, against the many
 * of `readGithub`. The token is passed in here, while `readGithub` takes it from the run's
 * environment itself.
 */
export async function readPullState(
  services: RunServices,
  account: Account,
  run: Run,
  ownToken: string | undefined,
): Promise<PullState> {
  const number = pullNumberOf(run);
  if (run.repositoryId) {
    const pull = await currentPull(services, account, run.repositoryId, number);
    return { state: pull.state, commit: pull.source_commit, target: pull.target_branch };
  }
  const repository = githubRepository(services, run.request.repoUrl);
  const path = `/repos/${repository?.owner}/${repository?.name}/pulls/${number}`;
  const reply = await githubFetch(services, account, path, {}, ownToken);
  if (!reply.ok) throw failure(502, `GitHub answered ${reply.status} to ${path}.`);
  const { state, merged, head, base } = pullReply.parse(await reply.json());
  // GitHub calls a merged pull request "closed" as well and tells the two apart by `merged`. This
  // value is therefore used only when the state isn't "open".
  const end = merged ? "merged" : "closed";
  return { state: state === "open" ? "open" : end, commit: head.sha, target: base.ref };
}

/**
 * GitHub works out `mergeable` in the background and answers null until it is done, so null has to
 * pass the check here and is later treated as no conflict.
 */
const pullReply = z.object({
  state: z.string(),
  merged: z.boolean().default(false),
  mergeable: z.boolean().nullish(),
  head: z.object({ sha: z.string() }),
  base: z.object({ ref: z.string(), sha: z.string() }),
});
/**
 * GitHub wraps this list in an object. The transform unwraps it, so that each page parses to a
 * plain array, which is the form that `list` and `listOpen` ask for.
 */
const checksReply = z
  .object({
    check_runs: z.array(
      z.object({
        id: z.number(),
        name: z.string(),
        conclusion: z.string().nullish(),
        app: z.object({ slug: z.string().nullish() }).nullish(),
        output: z.object({ title: z.string().nullish(), summary: z.string().nullish() }).nullish(),
      }),
    ),
  })
  .transform(({ check_runs }) => check_runs);
/** Many build services tell their results so. */
const statusReply = z
  .object({
    statuses: z.array(
      z.object({
        id: z.number(),
        context: z.string(),
        state: z.string(),
        description: z.string().nullish(),
        target_url: z.string().nullish(),
      }),
    ),
  })
  .transform(({ statuses }) => statuses);
/**
 * One form serves three lists: comments on the conversation, which have no path or line, remarks
 * on the code, which have them, and reviews, which have a state. What a list lacks is simply
 * absent.
 */
const commentsReply = z.array(
  z.object({
    id: z.number(),
    body: z.string().nullish(),
    path: z.string().nullish(),
    line: z.number().nullish(),
    /** Of a review. */
    state: z.string().nullish(),
    user: z.object({ login: z.string(), type: z.string().default("User") }).nullish(),
  }),
);

/**
 * Serves check runs and commit statuses alike: "timed_out" occurs only as a conclusion of the
 * former, "error" only as a state of the latter. A cancelled check, or one still running with a
 * null conclusion, doesn't count as failed.
 */
const FAILED = ["failure", "timed_out", "error"];
/** The service whose checks only tell that they failed: the reason stands in the log. */
const ACTIONS = "github-actions";
/** Logs are cut to this length, so that other news have room beside them. */
const LONGEST_LOG = 3000;
/**
 * The pull request is read first, since its head commit is needed for the checks and one that has
 * ended needs no further requests. The lists are then fetched side by side, and only afterwards
 * are logs and permissions asked for, because they depend on what the lists hold.
 */
async function readGithub(
  services: RunServices,
  account: Account,
  { request, createdAt: since, progress }: Run,
  number: number,
): Promise<PullNews> {
  const repository = githubRepository(services, request.repoUrl);
  if (!repository) return { isOpen: false, items: [] };
  const ownToken = githubTokenIn((await environmentForRun(services, account, request))?.secrets);
  const place = `/repos/${repository.owner}/${repository.name}`;
  const fetchHere = (path: string) => githubFetch(services, account, place + path, {}, ownToken);
  // Turns any refusal by GitHub into a 502 that names the path, and throws as well when the reply
  // doesn't have the expected form. `path` serves the message alone; the request has been made by
  // then.
  const read = async <T>(reply: Response, path: string, form: z.ZodType<T>): Promise<T> => {
    if (!reply.ok) throw failure(502, `GitHub answered ${reply.status} to ${path}.`);
    return form.parse(await reply.json());
  };
  const pullPath = `/pulls/${number}`;
  const pull = await read(await fetchHere(pullPath), pullPath, pullReply);
  if (pull.state !== "open") return { isOpen: false, items: [] };
  const list = <T>(path: string, form: z.ZodType<T[]>) =>
    listAll(fetchHere, path, (page) => read(page, path, form));
  /** Answers null where the connected access to GitHub may not read the list. */
  const listOpen = async <T>(path: string, form: z.ZodType<T[]>): Promise<T[] | null> => {
    let isOpen = true;
    const found = await listAll(fetchHere, path, async (page) => {
      // Only a 403 means that the list is hidden; a 404 or 500 still goes to `read` and throws.
      // Once false it stays false, so pages that were read before the refusal are given up too and
      // the answer is null, not a partial list.
      isOpen &&= page.status !== 403;
      return isOpen ? read(page, path, form) : [];
    });
    return isOpen ? found : null;
  };
  const commit = `/commits/${pull.head.sha}`;
  // Keeps out comments from before the run was created. GitHub compares `since` with the time of
  // the last change, so an older comment that was edited later does come, under its old key. The
  // list of reviews has no such parameter and is read whole.
  const recent = new URLSearchParams({ since });
  const [runs, statuses, said, remarks, reviews] = await Promise.all([
    // GitHub shows them to no fine-grained token of a person.
    listOpen(`${commit}/check-runs`, checksReply),
    // A GitHub App may have been let at checks alone.
    listOpen(`${commit}/status`, statusReply),
    list(`/issues/${number}/comments?${recent}`, commentsReply),
    list(`${pullPath}/comments?${recent}`, commentsReply),
    list(`${pullPath}/reviews`, commentsReply),
  ]);
  const failed = (runs ?? []).filter(({ conclusion }) => FAILED.includes(conclusion ?? ""));
  // Only decides whether a log is worth fetching. With "check 41" among the seen keys, check 41
  // still becomes an item under that key, but without its log. Before anything has been watched,
  // each check is new.
  const isNew = ({ id }: { id: number }) => !progress.watch?.seen.includes(`check ${id}`);
  // The filter comes before the cut, so that checks seen earlier don't use up places among the
  // `MOST_JOBS` logs. Failed checks beyond that number are still told, with their title and
  // summary.
  const withLogs = failed.filter((check) => check.app?.slug === ACTIONS && isNew(check)).slice(0, MOST_JOBS);
  const checks = await Promise.all(
    failed.map(async (check) => {
      const { id, name, output } = check;
      // A job has the id of its check.
      const log = withLogs.includes(check) ? await endOfLog(fetchHere, id, LONGEST_LOG) : null;
      const parts = [`The check “${name}” failed.`, output?.title, output?.summary];
      if (log) parts.push(`The end of its log:\n${log}`);
      return { key: `check ${id}`, text: parts.filter(Boolean).join("\n") };
    }),
  );
  const red = (statuses ?? [])
    .filter(({ state }) => FAILED.includes(state))
    .map(({ id, context, description, target_url }) => ({
      key: `status ${id}`,
      text: [`The check “${context}” failed.`, description, target_url].filter(Boolean).join("\n"),
    }));
  // Anybody may comment on a public repository. GitHub hides from an app who belongs to the organization.
  const name = `${repository.owner}/${repository.name}`;
  // Gathers the logins whose rights must be asked for. Bots and entries without a user are left
  // out here and thereby stay out of `heard`.
  const people = [...said, ...remarks, ...reviews].flatMap(({ user }) =>
    user && user.type !== "Bot" ? [user.login] : [],
  );
  const heard = new Set<string>();
  // Asks GitHub one login after another, and once for each: five comments by one person cost one
  // question.
  for (const login of new Set(people))
    if (await mayWrite(services, account, name, login, ownToken)) heard.add(login);
  const isHeard = ({ user }: (typeof said)[number]) => heard.has(user?.login ?? "");
  const comments = [...said, ...remarks]
    .filter(isHeard)
    .map(({ id, body, path, line }) => ({ key: `comment ${id}`, text: placeOf(path, line) + (body ?? "") }));
  // A review without text, such as a bare approval, gives the agent nothing to act on. Remarks on
  // single lines that belong to a review arrive through `remarks`.
  const verdicts = reviews
    // A pending review is shown to its author alone, and isn't sent yet.
    .filter((review) => isHeard(review) && review.body && review.state !== "PENDING")
    .map(({ id, body }) => ({ key: `review ${id}`, text: body ?? "" }));
  const conflicts = pull.mergeable === false ? [conflict(pull.base.ref, pull.base.sha)] : [];
  // This order keeps the promise made for `items`: conflicts first, then what people say, then
  // failed statuses, and last the checks, which may bring long logs.
  const items = [...conflicts, ...comments, ...verdicts, ...red, ...checks];
  // Follows the check runs alone. Where just the statuses are hidden, `red` is empty and the flag
  // stays false.
  return { isOpen: true, items, hidesChecks: runs === null };
}
