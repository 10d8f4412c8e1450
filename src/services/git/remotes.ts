import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { mayUseSignIns } from "../workspace/folderTrust.ts";
import { getWorkspaceRoot } from "../workspace/root.ts";
import { branchRef } from "./branchNames.ts";
import { listWrittenInMerges } from "./ownMerges.ts";
import { isOnGitHub } from "./remoteUrls.ts";
import {
  ENGLISH_GIT,
  type GitActionResult,
  mayChangeFiles,
  readGit,
  runAction,
  runGit,
  runQuery,
} from "./run.ts";
import { unlessWaiting } from "./waiting.ts";

export interface RemoteEntry {
  name: string;
  url: string;
}

/** Runs a git command that talks to a remote. */
export function runRemoteGit(args: string, root?: string): Promise<GitActionResult> {
  // What comes in is added to the record that `indexHistory` began. A server that is silent for so long is gone.
  const git = `${ENGLISH_GIT} -c fetch.writeCommitGraph=true -c http.lowSpeedLimit=1 -c http.lowSpeedTime=600`;
  const options = { changesFiles: mayChangeFiles(args), reachesRemotes: true };
  return runAction(`${git} ${args} 2>&1`, root, options);
}

/** The local name for a remote's branch whose own name is taken by another remote's. */
export const nameWithRemote = (remote: string, branch: string): string => `${remote}-${branch}`;

interface BranchRemotes {
  /** The branch; "" where none is checked out. */
  name: string;
  /** Where the branch is pushed to: a remote, or an address. "" where nothing tells. */
  push: string;
  /** Where its upstream is; "" without one on a server. */
  upstream: string;
  /** A push leaves the upstream as it is: that is the pushed branch already, or on purpose somewhere else. */
  keepsUpstream: boolean;
  /** How the branch is called there. */
  pushedAs: string;
  /** The number of the pull request that it follows without a right to push there; "" for other branches. */
  closedPull: string;
  /** "origin", or the only one: where the repository comes from. */
  home: string;
  names: string[];
}

/** Values of push.default, new and old. */
const PUSHES_TO_UPSTREAM: readonly (string | undefined)[] = ["upstream", "tracking"];

/** The one place that chooses among remotes, in git's own order. `branch`: another one than that checked out. */
async function readBranchRemotes(root?: string, branch?: string, pushTo?: string): Promise<BranchRemotes> {
  const output = await runQuery(
    `printf '%s\\0' ${branch === undefined ? '"$(git branch --show-current)"' : quoteShellArg(branch)}
git config -z --get-regexp '^(branch[.].*[.](pushremote|remote|merge)|remote[.](pushdefault|.*[.](push)?url)|push[.]default)$'
:`,
    root,
  );
  const [name = "", ...entries] = (output ?? "").split("\0");
  // The last one counts.
  const settings = new Map(entries.map((entry) => entry.split("\n", 2) as [string, string]));
  const ofRemote = (key: string) => /^remote\.(.+)\.(?:push)?url$/.exec(key)?.[1] ?? [];
  const names = [...new Set([...settings.keys()].flatMap(ofRemote))].sort();
  const own = settings.get(`branch.${name}.pushremote`);
  const preferred = settings.get("remote.pushdefault");
  const tracked = settings.get(`branch.${name}.remote`) ?? "";
  const merge = settings.get(`branch.${name}.merge`) ?? "";
  const only = names.length === 1 ? (names[0] ?? "") : "";
  const home = names.includes("origin") ? "origin" : only;
  // "." is this repository itself.
  const upstream = merge && tracked !== "." ? tracked : "";
  const push = pushTo || own || preferred || upstream || home;
  const followed = merge.replace("refs/heads/", "");
  // `gh` lets a branch follow that where the author of a fork takes no commits from others.
  const [, closedPull = ""] = /^refs\/pull\/(\d+)\/head$/.exec(merge) ?? [];
  const goesToUpstream =
    upstream !== "" &&
    upstream === push &&
    followed !== merge &&
    (name === nameWithRemote(upstream, followed) ||
      // A pull request's branch in somebody's fork: `gh` calls its copy otherwise where the name is taken.
      !names.includes(upstream) ||
      PUSHES_TO_UPSTREAM.includes(settings.get("push.default")));
  const keepsUpstream = upstream !== "" && (upstream !== push || followed === name || goesToUpstream);
  const pushedAs = goesToUpstream ? followed : name;
  return { name, push, upstream, keepsUpstream, pushedAs, closedPull, home, names };
}

/** Where the branch is pushed to; "" where there is no remote, or nothing to choose one by. `branch`: a new one. */
export const getPushRemote = async (root?: string, branch?: string): Promise<string> =>
  (await readBranchRemotes(root, branch)).push;

/** How the branch is called where it is pushed to; "" on none. */
export const getPushedName = async (root?: string): Promise<string> =>
  (await readBranchRemotes(root)).pushedAs;

const noRemote = (names: readonly string[]): GitActionResult => ({
  ok: false,
  output:
    names.length === 0
      ? "This repository has no remote."
      : `Nothing says which remote this branch goes to: ${names.join(", ")}. Choose one with “git config remote.pushDefault NAME”.`,
});

/**
 * `to`: a remote to push to whatever is set. `branch`: the one that is meant, though the user may have switched to another.
 */
export async function pushCurrentBranch(
  root?: string,
  to?: string,
  branch?: string,
): Promise<GitActionResult> {
  const { name, push, keepsUpstream, pushedAs, closedPull, names } = await readBranchRemotes(
    root,
    branch,
    to,
  );
  if (!push) return noRemote(names);
  if (!pushedAs)
    return unlessWaiting(root, async () => ({
      ok: false,
      output: "No branch is checked out. Create one, then push it.",
    }));
  // By its name: a push may last, and would change what "HEAD" follows at its end.
  const target = `${quoteShellArg(push)} ${quoteShellArg(`${branchRef(name)}:${branchRef(pushedAs)}`)}`;
  const pushed = await runRemoteGit(`push ${keepsUpstream ? "" : "-u "}-- ${target}`, root);
  if (!pushed.ok || !closedPull) return pushed;
  const remark = `The commits are on the branch ${pushedAs} of ${push}, not in pull request #${closedPull}: you can’t push there.`;
  return { ...pushed, remark };
}

/** The remote has commits that are missing here. */
export const hasMoreThere = (output: string) => /\((?:fetch first|non-fast-forward)\)/.test(output);

async function wouldLoseInRebase(root?: string): Promise<boolean> {
  const asked = 'git config "branch.$(git branch --show-current).rebase" || git config pull.rebase';
  if (/^(false|no|off|0)?$/.test((await runQuery(asked, root))?.trim() ?? "")) return false;
  const followed = '$(git rev-parse -q --verify "@{upstream}" || echo --remotes)';
  return (await listWrittenInMerges(followed, root)).length > 0;
}

/**
 * Where the user has chosen neither merge nor rebase, git refuses to join diverged branches: then it merges. So it does
 * where a rebase would lose something.
 */
async function pull(args: string, root?: string): Promise<GitActionResult> {
  if (await wouldLoseInRebase(root)) return runRemoteGit(`pull --no-edit --no-rebase${args}`, root);
  const pulled = await runRemoteGit(`pull --no-edit${args}`, root);
  if (pulled.ok || !pulled.output.includes("Need to specify how to reconcile")) return pulled;
  return runRemoteGit(`pull --no-edit --no-rebase${args}`, root);
}

/** git joins no histories that have nothing in common, unless it is told that somebody wants that. */
const JOINING = " --allow-unrelated-histories";
/**
 * At which commit a branch, given as shell text, has begun to follow one with a history of its own. Git deletes this with
 * the branch.
 */
const joinedAt = (branch: string) => `branch.${branch}.tarnwick-joins`;

/** The user brings the branch together with what a remote already has under its name: the next pull joins them. */
export const followRemote = (remote: string, branch: string, root?: string): Promise<GitActionResult> =>
  runAction(
    `upstream=${quoteShellArg(`refs/remotes/${remote}/${branch}`)}
git branch --set-upstream-to="$upstream" ${quoteShellArg(branch)} 2>&1 &&
git config ${joinedAt(quoteShellArg(branch))} "$(git rev-parse "$upstream")" 2>&1`,
    root,
    { changesFiles: false },
  );

export const pullCurrentBranch = (root?: string): Promise<GitActionResult> =>
  unlessWaiting(root, async () => {
    const isJoining = `start=$(git config ${joinedAt('"$(git branch --show-current)"')}) && ! git merge-base --is-ancestor "$start" HEAD`;
    const pulled = await pull((await runQuery(isJoining, root)) === null ? "" : JOINING, root);
    const followsNone = !pulled.ok && pulled.output.includes("no tracking information");
    return followsNone ? pullPushed(root) : pulled;
  });

/** From where the branch is pushed to, whatever it follows: others may have pushed one of its name. */
async function pullPushed(root?: string): Promise<GitActionResult> {
  const { push, upstream, pushedAs, names } = await readBranchRemotes(root);
  if (!push) return noRemote(names);
  const from = `${quoteShellArg(push)} ${quoteShellArg(branchRef(pushedAs))}`;
  return pull(`${upstream ? "" : JOINING} -- ${from}`, root);
}

/** Asks all remotes that the branch has to do with. Views do this by themselves, so it tidies nothing up: that would run a hook. */
export async function fetchPrune(root?: string): Promise<GitActionResult> {
  const { push, upstream, home, names } = await readBranchRemotes(root);
  const asked = names.filter((name) => [push, upstream, home].includes(name));
  if (asked.length === 0) return noRemote(names);
  return runRemoteGit(`fetch --no-auto-gc --prune --multiple -- ${asked.map(quoteShellArg).join(" ")}`, root);
}
export async function pushTags(root?: string): Promise<GitActionResult> {
  const { push, names } = await readBranchRemotes(root);
  return push ? runRemoteGit(`push --tags -- ${quoteShellArg(push)}`, root) : noRemote(names);
}

/** Submodules in which somebody has committed without a branch, as none is checked out there at first. */
const LOOSE_SUBMODULES = `git submodule foreach --quiet --recursive '
case $(git log -g -1 --format=%gs) in checkout:* | clone:* | "") exit 0 ;; esac
recorded=$(git rev-parse -q --verify "$sha1^{commit}")
loose=$(git rev-list -1 HEAD --not --branches --remotes --tags $recorded)
[ -z "$loose" ] || echo "$displaypath"'`;

/** Checks out what is recorded here. Commits that no branch holds would be lost by that. */
export async function updateSubmodules(root?: string): Promise<GitActionResult> {
  const loose = ((await runQuery(LOOSE_SUBMODULES, root)) ?? "").trim().replaceAll("\n", ", ");
  if (!loose) return runRemoteGit("submodule update --init --recursive", root);
  const output = `No branch holds what was committed in ${loose}. Open it as a folder and create a branch there, then try again.`;
  return { ok: false, output };
}

/** `name` as git lists it, such as "origin/feature/a". Without a remote of that name, `remote` is "". */
export async function splitRemoteBranch(
  name: string,
  root?: string,
): Promise<{ remote: string; branch: string }> {
  const remotes = (await listRemotes(root)).map((remote) => remote.name);
  // A remote's name may be the beginning of another's: "team" and "team/ada".
  const holding = remotes.filter((remote) => name.startsWith(`${remote}/`));
  const remote = holding.sort((a, b) => b.length - a.length)[0] ?? "";
  return { remote, branch: name.slice((remote || name.split("/", 1)[0] || "").length + 1) };
}

export async function deleteRemoteBranch(name: string, root?: string): Promise<GitActionResult> {
  const { remote, branch } = await splitRemoteBranch(name, root);
  if (!remote) return { ok: false, output: `No remote has the branch ${name}.` };
  const ref = quoteShellArg(branchRef(branch));
  return runRemoteGit(`push --delete -- ${quoteShellArg(remote)} ${ref}`, root);
}

/** Others may have pushed since the last look at the remote. */
async function pushJoined(root?: string): Promise<GitActionResult> {
  const pushed = await pushCurrentBranch(root);
  if (pushed.ok || !hasMoreThere(pushed.output)) return pushed;
  const pulled = await unlessWaiting(root, () => pullPushed(root));
  return pulled.ok ? pushCurrentBranch(root) : pulled;
}

/** Pulls what is missing here, then pushes what is missing there; a branch without an upstream is pushed. */
export async function syncBranch(behind = 1, ahead = 1, root?: string): Promise<GitActionResult> {
  const outputs: string[] = [];
  let remark: string | undefined;
  const steps = [behind > 0 && pullCurrentBranch, (ahead > 0 || behind === 0) && pushJoined];
  for (const step of steps) {
    if (!step) continue;
    const result = await step(root);
    outputs.push(result.output);
    if (!result.ok) return { ...result, output: outputs.join("\n") };
    remark = result.remark;
  }
  return { ok: true, output: outputs.join("\n").trim(), ...(remark && { remark }) };
}

const urlOf = async (remote: string, root?: string): Promise<string> =>
  (remote && (await readGit(`remote get-url -- ${quoteShellArg(remote)}`, root))?.trim()) || "";

/** Where the repository comes from; "" where nothing tells. */
export const getHomeRemote = async (root?: string): Promise<string> => (await readBranchRemotes(root)).home;
/**
 * Into which work goes where the repository comes from; "" where nothing tells. Only a clone knows it from the start: for
 * what was made here, the remote is asked once.
 */
export async function getHomeBranch(root?: string): Promise<string> {
  const remote = await getHomeRemote(root);
  if (!remote) return "";
  const branches = `refs/remotes/${remote}/`;
  const read = () => readGit(`symbolic-ref -q ${quoteShellArg(`${branches}HEAD`)}`, root);
  // Views ask this by themselves, and the user would be asked first whether they trust the folder.
  const mayAsk = mayUseSignIns(root || getWorkspaceRoot());
  const ask = () => runRemoteGit(`remote set-head ${quoteShellArg(remote)} --auto`, root);
  const head = (await read()) || (mayAsk && (await ask()).ok && (await read())) || "";
  return head.trim().slice(branches.length);
}

/** For the user: where the branch goes, or else any remote; "" without one. */
export async function getShownRemote(root?: string): Promise<string> {
  const { push, names } = await readBranchRemotes(root);
  return push || names[0] || "";
}

/** Where the repository comes from: the address of "origin", or of its only remote; else "". */
export const getOriginUrl = async (root?: string): Promise<string> => urlOf(await getHomeRemote(root), root);
/** Where the branch is pushed to, which is where its pull request begins. */
export async function getPushUrl(root?: string): Promise<string> {
  const { push, names } = await readBranchRemotes(root);
  return names.includes(push) ? urlOf(push, root) : push;
}

/** The address with its real host, where that has a short name in the user's SSH settings. */
export async function withSshHost(url: string, root?: string): Promise<string> {
  const [, user, name] = /^([^/@]+@)([^/:]+):/.exec(url) ?? [];
  if (!name || isOnGitHub(url)) return url;
  const settings = await runQuery(`ssh -G -- ${quoteShellArg(name)}`, root);
  const host = /^hostname (\S+)/m.exec(settings ?? "")?.[1];
  return host ? url.replace(`${user}${name}:`, () => `${user}${host}:`) : url;
}

export const addOrigin = (url: string, root?: string): Promise<GitActionResult> =>
  addRemote("origin", url, root);

export async function listRemotes(root?: string): Promise<RemoteEntry[]> {
  const lines = ((await readGit("remote -v", root)) ?? "").split("\n");
  const matches = lines.map((line) => /^(\S+)\s+(.+?)\s+\(fetch\)/.exec(line));
  const urls = new Map(matches.flatMap((match) => (match ? [[match[1] ?? "", match[2] ?? ""]] : [])));
  return [...urls].map(([name, url]) => ({ name, url }));
}

const changeRemote = (command: string, names: string[], root?: string) =>
  runGit(`remote ${command} -- ${names.map(quoteShellArg).join(" ")}`, root);
export const addRemote = (name: string, url: string, root?: string): Promise<GitActionResult> =>
  changeRemote("add", [name, url], root);
export const removeRemote = (name: string, root?: string): Promise<GitActionResult> =>
  changeRemote("remove", [name], root);
export const renameRemote = (oldName: string, newName: string, root?: string): Promise<GitActionResult> =>
  changeRemote("rename", [oldName, newName], root);
