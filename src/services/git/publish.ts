/** From a folder on disk to a repository on GitHub or elsewhere. */
import { messageOf } from "../../lib/messageOf.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import {
  createGitHubRepo,
  type ExistingRepository,
  findGitHubRepo,
  forkGitHubRepo,
} from "../github/createRepository.ts";
import { noteOwnRepository } from "../workspace/folderTrust.ts";
import { getWorkspaceRoot } from "../workspace/root.ts";
import { branchRef, getCurrentBranch } from "./branchNames.ts";
import { commitAll } from "./commit.ts";
import {
  addOrigin,
  addRemote,
  fetchPrune,
  followRemote,
  getOriginUrl,
  listRemotes,
  pushCurrentBranch,
  type RemoteEntry,
  removeRemote,
  runRemoteGit,
} from "./remotes.ts";
import { remoteRepoPath, remoteWebUrl } from "./remoteUrls.ts";
import { type GitActionResult, runAction, runGit, runQuery } from "./run.ts";
import { hasCommits, isInsideWorkTree } from "./status.ts";

export interface PublishResult extends GitActionResult {
  /** The repository's page. */
  url?: string;
  /** Told also when the repository was made and only the push was refused. */
  nameWithOwner?: string;
  /** Why none was made: there is one, maybe from an earlier try whose answer got lost. */
  existing?: ExistingRepository;
}

const failed = (output: string): GitActionResult => ({ ok: false, output });
const commitNothing = (root?: string) => runGit('commit --allow-empty -m "Initial commit"', root);

export function gitInit(root?: string): Promise<GitActionResult> {
  return runAction(
    `d=$(pwd -P)
if [ "$d" = "$HOME" ] || [ "$d" = "/" ]; then
  echo "Refusing to 'git init' in your home or root directory ($d). Open the actual project folder and initialise git there instead." >&2
  exit 3
fi
git init 2>&1`,
    root,
  );
}

const NESTED_DEPTH = 5;

/** A repository around others, such as one of the folder with all projects, would take them for its own files. */
export async function holdsRepositories(root?: string): Promise<boolean> {
  const found = await runQuery(
    `find . -mindepth 2 -maxdepth ${NESTED_DEPTH} -name node_modules -prune -o -name .git -print -quit 2>/dev/null; :`,
    root,
  );
  return Boolean(found?.trim());
}

async function replaceOrigin(url: string, root?: string): Promise<GitActionResult> {
  const known = (await listRemotes(root)).find(({ name }) => name === "origin");
  // To take it away would make branches forget that they belong to it.
  if (known?.url === url) return { ok: true, output: "" };
  const removed = known && (await removeRemote("origin", root));
  return removed?.ok === false ? removed : addOrigin(url, root);
}

export async function publishToGitHub(
  name: string,
  options: { private?: boolean; org?: string; description?: string } = {},
  root?: string,
): Promise<PublishResult> {
  if (!(await isInsideWorkTree(root))) {
    const created = await gitInit(root);
    if (!created.ok) return created;
  }
  if (!(await hasCommits(root))) {
    const first = await commitAll("Initial commit", root);
    if (first.refused) return failed(first.output);
    // An empty folder has nothing to commit.
    const empty = first.ok ? first : await commitNothing(root);
    if (!empty.ok) return failed(first.output + empty.output);
  }
  const created = await createGitHubRepo(name, options).catch(messageOf);
  if (typeof created === "string") {
    const existing = await findGitHubRepo(name, options.org);
    return { ...failed(created), ...(existing && { existing }) };
  }
  const { nameWithOwner, httpsUrl, htmlUrl: url } = created;
  const connected = await replaceOrigin(httpsUrl, root);
  noteOwnRepository(root || getWorkspaceRoot());
  const pushed = connected.ok ? await pushCurrentBranch(root, "origin") : connected;
  return pushed.ok
    ? { ok: true, output: `Published to ${nameWithOwner}`, url, nameWithOwner }
    : { ...pushed, url, nameWithOwner };
}

/** Attaches the folder to a repository that exists already. `published`: this pushed the branch. */
export async function connectRemote(
  url: string,
  root?: string,
): Promise<PublishResult & { published?: boolean }> {
  const address = url.trim();
  if (!address) return failed("No repository URL provided.");
  if (!(await isInsideWorkTree(root))) {
    const created = await gitInit(root);
    if (!created.ok) return created;
  }
  if (!(await hasCommits(root))) {
    const first = await commitNothing(root);
    if (!first.ok) return failed(first.output.trim());
  }
  const connected = await replaceOrigin(address, root);
  if (!connected.ok) return connected;
  noteOwnRepository(root || getWorkspaceRoot());
  const page = remoteWebUrl(address);
  await fetchPrune(root);
  const branch = await getCurrentBranch(root);
  if (!branch) return { ok: true, output: `Connected to ${page}.`, url: page, published: false };
  const existing = await runRemoteGit(`ls-remote origin ${quoteShellArg(branchRef(branch))}`, root);
  if (existing.ok && existing.output.includes("refs/heads/")) {
    const tracked = await followRemote("origin", branch, root);
    const output = tracked.ok
      ? `Connected to ${page} — tracking origin/${branch}. Use Sync to reconcile.`
      : `Connected to ${page}.`;
    return { ok: true, output, url: page, published: false };
  }
  const pushed = await pushCurrentBranch(root, "origin");
  return pushed.ok
    ? { ok: true, output: `Connected and published ${branch} to ${page}.`, url: page, published: true }
    : { ...pushed, url: page };
}

/** For someone who may not push to the origin: `headRef` names the branch for a pull request. */
export async function pushToFork(
  branch: string,
  root?: string,
): Promise<GitActionResult & { headRef: string }> {
  const refuse = (output: string) => ({ ok: false, output, headRef: "" });
  if (!branch) return refuse("No current branch to publish.");
  const origin = remoteRepoPath(await getOriginUrl(root));
  if (!origin) return refuse("Could not determine the origin repository to fork.");
  const fork = await forkGitHubRepo(origin).catch(messageOf);
  if (typeof fork === "string") return refuse(fork);
  const isFork = ({ url }: RemoteEntry) => remoteWebUrl(url) === remoteWebUrl(fork.httpsUrl);
  // The user may have it already, under a name and an address of their own.
  const remotes = await listRemotes(root);
  const known = remotes.find(isFork);
  // A remote called "fork" may be a colleague's.
  const newName = remotes.some(({ name }) => name === "fork") ? fork.nameWithOwner.replace("/", "-") : "fork";
  const remote = known?.name ?? newName;
  if (!known) {
    const connected = await addRemote(remote, fork.httpsUrl, root);
    if (!connected.ok) return refuse(connected.output);
  }
  const pushed = await pushCurrentBranch(root, remote);
  if (!pushed.ok) return refuse(pushed.output);
  // Later commits belong there too, while a branch such as "main" goes on following the original.
  await runGit(`config ${quoteShellArg(`branch.${branch}.pushRemote`)} ${quoteShellArg(remote)}`, root);
  return { ok: true, output: "", headRef: `${fork.nameWithOwner.split("/")[0]}:${branch}` };
}
