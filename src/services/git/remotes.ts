import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { remoteAccess, wouldSignIn } from "./remoteAccess.ts";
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

/** What git says where nobody is signed in. GitHub doesn't even tell such people that a repository exists. */
const NOT_SIGNED_IN =
  /could not read (Username|Password)|Authentication failed|repository .* not found|error: 40[13]/i;

/** Runs a git command that talks to a remote. */
export async function runRemoteGit(args: string, root?: string): Promise<GitActionResult> {
  // What comes in is added to the record that `indexHistory` began.
  const git = `${ENGLISH_GIT} -c fetch.writeCommitGraph=true`;
  const result = await runAction(`${await remoteAccess(root)}${git} ${args} 2>&1`, root, {
    changesFiles: mayChangeFiles(args),
  });
  const needsTrust = !result.ok && NOT_SIGNED_IN.test(result.output) && (await wouldSignIn(root));
  return needsTrust ? { ...result, needsTrust } : result;
}

export const pushCurrentBranch = (root?: string): Promise<GitActionResult> =>
  runRemoteGit("push -u origin HEAD", root);

/** Where the user has chosen neither merge nor rebase, git refuses to join diverged branches: then it merges. */
export const pullCurrentBranch = (root?: string): Promise<GitActionResult> =>
  unlessWaiting(root, async () => {
    const pulled = await runRemoteGit("pull --no-edit", root);
    if (pulled.ok || !pulled.output.includes("Need to specify how to reconcile")) return pulled;
    return runRemoteGit("pull --no-edit --no-rebase", root);
  });

/** Views do this by themselves, so it tidies nothing up: that would run a hook. */
export const fetchPrune = (root?: string): Promise<GitActionResult> =>
  runRemoteGit("fetch --no-auto-gc --prune origin", root);
export const pushTags = (root?: string): Promise<GitActionResult> => runRemoteGit("push origin --tags", root);
export const updateSubmodules = (root?: string): Promise<GitActionResult> =>
  runRemoteGit("submodule update --init --recursive", root);
/** `name` as git lists it, such as "origin/feature/a". */
export async function deleteRemoteBranch(name: string, root?: string): Promise<GitActionResult> {
  const remotes = (await listRemotes(root)).map((remote) => remote.name);
  // One may be called as the beginning of another: "team" and "team/ada".
  const holding = remotes.filter((remote) => name.startsWith(`${remote}/`));
  const remote = holding.sort((a, b) => b.length - a.length)[0];
  if (!remote) return { ok: false, output: `No remote has the branch ${name}.` };
  const branch = name.slice(remote.length + 1);
  return runRemoteGit(`push ${quoteShellArg(remote)} --delete -- ${quoteShellArg(branch)}`, root);
}

/** Pulls what is missing here, then pushes what is missing there; a branch without an upstream is pushed. */
export async function syncBranch(behind = 1, ahead = 1, root?: string): Promise<GitActionResult> {
  const outputs: string[] = [];
  const steps = [behind > 0 && pullCurrentBranch, (ahead > 0 || behind === 0) && pushCurrentBranch];
  for (const step of steps) {
    if (!step) continue;
    const result = await step(root);
    outputs.push(result.output);
    if (!result.ok) return { ...result, output: outputs.join("\n") };
  }
  return { ok: true, output: outputs.join("\n").trim() };
}

/** "" without a remote named origin. */
export async function getOriginUrl(root?: string): Promise<string> {
  return (await readGit("remote get-url origin", root))?.trim() ?? "";
}

/** The address with its real host, where that has a short name in the user's SSH settings. */
export async function withSshHost(url: string, root?: string): Promise<string> {
  const [, user, name] = /^([^/@]+@)([^/.:]+):/.exec(url) ?? [];
  if (!name) return url;
  const settings = await runQuery(`ssh -G -- ${quoteShellArg(name)}`, root);
  const host = /^hostname (\S+)/m.exec(settings ?? "")?.[1];
  return host ? url.replace(`${user}${name}:`, () => `${user}${host}:`) : url;
}

export const hasOrigin = async (root?: string): Promise<boolean> => (await getOriginUrl(root)) !== "";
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
