/** From a pushed branch to a pull request. */
import { type GithubRefusalBody, githubReason } from "../../src/lib/githubRefusal.ts";
import type { Account } from "../accounts/accounts.ts";
import { githubFetch } from "../github/access.ts";
import type { Services } from "../group.ts";
import { pullPagePath } from "../hosted-git/pullPage.ts";
import { listPulls } from "../hosted-git/pulls.ts";
import { openPull } from "../hosted-git/review.ts";
import { githubTokenIn, type RunSecret } from "../workplace/secrets.ts";
import type { Source } from "../workplace/source.ts";
import type { PullTexts } from "./records.ts";

/**
 * Holds either answer of GitHub: the address of a new pull request, or the reasons for a refusal.
 */
interface PullAnswer extends GithubRefusalBody {
  html_url?: string;
}

/** Answers the pull request's address; also of one that is open already, whoever has opened it. */
export async function openPullRequest(
  services: Pick<Services, "db" | "vault" | "settings" | "address">,
  account: Account,
  { hosted, github }: Source,
  texts: PullTexts,
  secrets?: readonly RunSecret[],
): Promise<string | null> {
  const { title, body, source, target } = texts;
  if (hosted) {
    const fields = { title, body, source_branch: source, target_branch: target };
    // An open pull request with the same source and target is used again, so a run that pushes
    // twice doesn't open a second one.
    const there = listPulls(services.db, hosted.id, "open").find(
      ({ source_branch, target_branch }) => source_branch === source && target_branch === target,
    );
    const { number } = there ?? (await openPull(services.db, hosted, account, fields));
    return services.address() + pullPagePath(hosted.id, number);
  }
  // A source that is neither hosted here nor at GitHub gets no pull request.
  if (!github) return null;
  const path = `/repos/${github.owner}/${github.name}/pulls`;
  const ownToken = githubTokenIn(secrets);
  // GitHub filters by `owner:branch`; the bare branch name does for creating one below.
  const same = new URLSearchParams({ state: "open", head: `${github.owner}:${source}`, base: target });
  const open = await githubFetch(services, account, `${path}?${same}`, {}, ownToken);
  // A search that fails counts as nothing found. The attempt to create one then brings out the
  // actual reason.
  const [there] = open.ok ? ((await open.json()) as { html_url: string }[]) : [];
  if (there) return there.html_url;
  const request = { method: "POST", body: JSON.stringify({ title, body, head: source, base: target }) };
  const reply = await githubFetch(services, account, path, request, ownToken);
  const pull = (await reply.json()) as PullAnswer;
  const said = githubReason(pull);
  // GitHub's own words for a missing right don't tell the user what to do, so they are replaced.
  const reason = said?.includes("not accessible by")
    ? "What is connected at GitHub may push there, but not open pull requests. Give it that right."
    : said;
  // A reply without an address is a failure even if its status is fine. Without a reason, the
  // status is named.
  if (!reply.ok || !pull.html_url) throw new Error(reason ?? `GitHub answered ${reply.status}.`);
  return pull.html_url;
}
