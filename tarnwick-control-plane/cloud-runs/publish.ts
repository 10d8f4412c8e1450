/** From the files in a sandbox to a branch and a pull request. */
import path from "node:path";
import type { Account } from "../accounts/accounts.ts";
import { githubTokenIn, type RunSecret } from "../environments/secrets.ts";
import { githubFetch } from "../github/access.ts";
import { pullPagePath } from "../hosted-git/pullPage.ts";
import { openPull } from "../hosted-git/review.ts";
import type { Services } from "../shared/group.ts";
import type { Run } from "./records.ts";
import { openSource, pushCommits, receiveCommits, type Source, type SourceServices } from "./source.ts";
import { gitInside, type Site } from "./workspace.ts";

const LONGEST_TITLE = 72;

export function titleOf(prompt: string): string {
  const [line = ""] = prompt.trim().split("\n");
  return line.length > LONGEST_TITLE ? `${line.slice(0, LONGEST_TITLE - 1).trimEnd()}…` : line || "Changes";
}

export const AGENT_BRANCHES = "tarnwick/";

/** The name of a branch: "tarnwick/fix-the-login-x7k2". */
export function newBranchName(prompt: string, runId: string): string {
  const words = titleOf(prompt)
    .normalize("NFKD")
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .slice(0, 40)
    .replace(/^-|-$/g, "");
  return `${AGENT_BRANCHES}${[
    words || "run",
    runId
      .slice(-6)
      .toLowerCase()
      .replace(/[^a-z0-9]/g, "0"),
  ].join("-")}`;
}

/** Whatever the agent left in the files. */
export async function commitWork({ sandbox, place, signal }: Site, message: string): Promise<void> {
  const git = (...args: string[]) => gitInside(sandbox, place, args, signal);
  await git("add", "--all");
  if (await git("status", "--porcelain")) await git("commit", "--quiet", "-m", message);
}

const PACKED = "commits.bundle";

/** Answers whether there was anything to push. */
export async function pushWork(
  services: SourceServices,
  account: Account,
  run: Run,
  { sandbox, place, folder, signal, secrets }: Site,
): Promise<boolean> {
  const { branch, base } = run.progress;
  if (!branch || !base) return false;
  const known = ["--not", "--remotes=origin"];
  const count = await gitInside(sandbox, place, ["rev-list", "--count", "HEAD", ...known], signal);
  if (count === "0") return false;
  await gitInside(
    sandbox,
    place,
    ["bundle", "create", "--quiet", `${sandbox.tmp}/${PACKED}`, "HEAD", ...known],
    signal,
  );
  await receiveCommits(folder, path.join(folder, "tmp", PACKED), signal);
  const source = await openSource(services, account, run.request.repoUrl, secrets);
  await pushCommits(source, folder, branch, run.request.ownBranch !== false, signal);
  await gitInside(sandbox, place, ["update-ref", `refs/remotes/origin/${branch}`, "HEAD"], signal);
  return true;
}

/** Answers the pull request's address. */
export async function openPullRequest(
  services: Pick<Services, "db" | "vault" | "settings" | "git" | "address">,
  account: Account,
  { hosted, github }: Source,
  texts: { title: string; body: string; source: string; target: string },
  secrets?: readonly RunSecret[],
): Promise<string | null> {
  const { title, body, source, target } = texts;
  if (hosted) {
    const repository = { ...hosted, folder: services.git.folderOf(hosted.id) };
    const fields = { title, body, source_branch: source, target_branch: target };
    const { number } = await openPull(services.db, repository, account, fields);
    return services.address() + pullPagePath(hosted.id, number);
  }
  if (!github) return null;
  const path = `/repos/${github.owner}/${github.name}/pulls`;
  const request = { method: "POST", body: JSON.stringify({ title, body, head: source, base: target }) };
  const reply = await githubFetch(services, account, path, request, githubTokenIn(secrets));
  const pull = (await reply.json()) as { html_url?: string; message?: string };
  if (!reply.ok || !pull.html_url) throw new Error(pull.message ?? `GitHub answered ${reply.status}.`);
  return pull.html_url;
}
