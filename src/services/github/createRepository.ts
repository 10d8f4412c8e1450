/** New repositories on GitHub, by the application's token or else by the user's `gh` login. */

import { messageOf } from "../../lib/messageOf.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { wait } from "../../lib/wait.ts";
import { GitHubRefused, readJson, repoPath } from "./api.ts";
import { getGitHubLogin, getGitHubToken } from "./connection.ts";
import { ghCliLogin, runGhAnywhere } from "./ghCli.ts";
import { githubApiBase, githubWebBase } from "./host.ts";
import { githubGet, githubWrite, parseJsonOrNull } from "./transport.ts";

export interface NewRepository {
  nameWithOwner: string;
  httpsUrl: string;
  htmlUrl: string;
}
export interface ExistingRepository extends NewRepository {
  isPrivate: boolean;
}
interface RestRepo {
  full_name: string;
  clone_url: string;
  html_url: string;
  private: boolean;
}

/**
 * With a pause of 1.5 seconds after each miss, half a minute allows 20 tries at most, fewer when
 * the answers are slow.
 */
const FORK_WAIT_MS = 30_000;
const FORK_POLL_MS = 1_500;

/**
 * `my app!` becomes `my-app-` and then `my-app`; `???` becomes `---`, then nothing, and so `repo`.
 * Since hyphens at the start go, `gh` can't take the name for an option.
 */
const usableName = (name: string) => name.replace(/[^\w.-]/g, "-").replace(/^-+|-+$/g, "") || "repo";

export async function createGitHubRepo(
  name: string,
  options: { private?: boolean; org?: string; description?: string } = {},
): Promise<NewRepository> {
  // Private unless the caller says otherwise, on both ways.
  const { private: isPrivate = true, org, description = "" } = options;
  const safeName = usableName(name);
  const token = await getGitHubToken();
  if (token) {
    const path = org ? `/orgs/${encodeURIComponent(org)}/repos` : "/user/repos";
    const fields = { name: safeName, private: isPrivate, description };
    const made = await write(token, path, fields, "Could not create repository");
    // Taken from GitHub's answer and not from what was asked for, so it holds the name that GitHub
    // really gave.
    return { nameWithOwner: made.full_name, httpsUrl: made.clone_url, htmlUrl: made.html_url };
  }
  const args = [
    quoteShellArg(org ? `${org}/${safeName}` : safeName),
    isPrivate ? "--private" : "--public",
    ...(description ? ["--description", quoteShellArg(description)] : []),
  ];
  const { ok, output } = await runGhAnywhere(`repo create ${args.join(" ")}`);
  if (!ok) throw new Error(output || "gh repo create failed");
  // The output of `gh` isn't parsed: the name is put together from the organization, or else the
  // login, and the addresses follow from it.
  return describe(await ownedBy(org, safeName));
}

/** What stands where `createGitHubRepo` would make one; null also when GitHub doesn't say. */
export async function findGitHubRepo(name: string, org?: string): Promise<ExistingRepository | null> {
  const token = await getGitHubToken();
  // The owner has to come from the same sign-in that would create the repository, or the search
  // would look in another account.
  const owner = org || (token ? getGitHubLogin() : await ghCliLogin());
  if (!owner) return null;
  // Cleaned in the same way as on creating, so `my app` is looked for as `my-app`.
  const place = `repos/${owner}/${usableName(name)}`;
  // A failed request becomes an empty text, which parses to null. A refusal needs no case of its
  // own either: it has no `full_name`.
  const { text } = token
    ? await githubGet(token, `${githubApiBase()}/${place}`).catch(() => ({ text: "" }))
    : { text: (await runGhAnywhere(`api ${quoteShellArg(place)}`)).output };
  const found = parseJsonOrNull<Partial<RestRepo>>(text);
  return found?.full_name ? { ...describe(found.full_name), isPrivate: found.private ?? false } : null;
}

/** Answers once the fork can be cloned, or half a minute later. */
export async function forkGitHubRepo(
  nameWithOwner: string,
  { org }: { org?: string } = {},
): Promise<NewRepository> {
  // ` ada/shop.git ` gives `ada` and `shop`. A whole web address is refused below, because the
  // part after `https:/` is empty. What follows a second slash after the name is ignored.
  const [owner, repo] = nameWithOwner
    .trim()
    .replace(/\.git$/i, "")
    .split("/");
  if (!owner || !repo || owner.startsWith("-")) throw new Error(`Invalid repository "${nameWithOwner}".`);
  const token = await getGitHubToken();
  const fork = token ? await forkByToken(token, owner, repo, org) : await forkByGh(owner, repo, org);
  // GitHub fills a fork in the background, so its name is known before it can be cloned. Running
  // out of time throws nothing: the fork is answered all the same.
  await waitForRepository(fork, token);
  return describe(fork);
}

const forkByToken = async (token: string, owner: string, repo: string, org?: string): Promise<string> => {
  const fields = org ? { organization: org } : {};
  return (await write(token, `${repoPath({ owner, repo })}/forks`, fields, "Could not fork repository"))
    .full_name;
};

async function forkByGh(owner: string, repo: string, org?: string): Promise<string> {
  const target = org ? ` -f ${quoteShellArg(`organization=${org}`)}` : "";
  // `repoPath` begins with a slash, which is cut off here to give `repos/ada/shop`.
  const place = quoteShellArg(repoPath({ owner, repo }).slice(1));
  const { ok, output } = await runGhAnywhere(`api -X POST ${place}/forks${target} --jq .full_name`);
  // Where the user has another repository of that name, GitHub chooses a new one.
  const [name] = /^[\w.-]+\/[\w.-]+$/m.exec(output) ?? [];
  // Success alone isn't enough: some line of the output must be an `owner/name` and nothing else.
  // Otherwise the output itself serves as the error.
  if (!ok || !name) throw new Error(output || "GitHub made no fork.");
  return name;
}

async function waitForRepository(name: string, token: string | null): Promise<void> {
  const isThere = async () => {
    if (token) return (await githubGet(token, `${githubApiBase()}/repos/${name}`)).status === 200;
    return (await runGhAnywhere(`api repos/${quoteShellArg(name)}`)).ok;
  };
  const deadline = Date.now() + FORK_WAIT_MS;
  while (Date.now() < deadline) {
    // A failed request counts as "not yet", so a short outage doesn't end the waiting.
    if (await isThere().catch(() => false)) return;
    await wait(FORK_POLL_MS);
  }
}

async function write(token: string, path: string, body: unknown, failure: string): Promise<RestRepo> {
  try {
    // `readJson` stands inside the `try` too, so that what it throws also gets the caller's words
    // in front.
    return readJson(await githubWrite(token, "POST", githubApiBase() + path, body));
  } catch (error) {
    throw new Error(`${failure}: ${error instanceof GitHubRefused ? error.reason : messageOf(error)}`);
  }
}

async function ownedBy(org: string | undefined, name: string): Promise<string> {
  const owner = org || (await ghCliLogin());
  return owner ? `${owner}/${name}` : name;
}

/**
 * Works without a request, from the name and the chosen host: `ada/shop` gives a page ending in
 * `/ada/shop` and a clone address ending in `/ada/shop.git`.
 */
function describe(nameWithOwner: string): NewRepository {
  const htmlUrl = `${githubWebBase()}/${nameWithOwner}`;
  return { nameWithOwner, httpsUrl: `${htmlUrl}.git`, htmlUrl };
}
