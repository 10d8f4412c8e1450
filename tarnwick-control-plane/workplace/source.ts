/**
 * The way between a run's repository and its sandbox. The control plane clones and pushes; the sandbox reads the clone
 * and hands back commits, so no credential ever gets into it.
 */

import { lookup } from "node:dns/promises";
import { constants, createWriteStream } from "node:fs";
import { open, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { githubOrigin } from "../../src/lib/githubAddresses.ts";
import { messageOf } from "../../src/lib/messageOf.ts";
import type { Account } from "../accounts/accounts.ts";
import { type GithubRepository, githubAccess, githubRepository } from "../github/access.ts";
import type { Services } from "../group.ts";
import { type Environment, type GitOptions, type GitOutput, git, gitLine } from "../hosted-git/git.ts";
import { hostedNameIn, type Repository } from "../hosted-git/repositories.ts";
import { accessForRun } from "../hosted-git/transfer/runAccess.ts";
import { servesOneUser } from "../settings.ts";
import { failure, PassingFailure } from "../shared/errors.ts";
import { outlast } from "../shared/outlast.ts";
import { isPublicAddress } from "../shared/publicAddress.ts";
import { githubTokenIn, type RunSecret } from "./secrets.ts";
import { EMPTY_TREE } from "./trees.ts";

export type SourceServices = Pick<Services, "db" | "vault" | "settings" | "git" | "ownAddress">;

export interface Source {
  /** Without a secret in it. */
  url: string;
  environment: Environment;
  /** `folder`: where it can be asked without a way over the network. */
  hosted?: Repository & { folder: string };
  github?: GithubRepository;
  /** False: a private repository can't be cloned, and nothing pushed. */
  hasCredential: boolean;
  /** With which an outage of its host is waited out. Without them, somebody waits for the answer. */
  pauses?: readonly number[];
}

const CLONE_MS = 30 * 60_000;

/** What git's own client would use here: on a computer that serves only its owner, these are the owner's. */
const OWNERS_GIT: Environment = {
  GIT_CONFIG_GLOBAL: undefined,
  GIT_CONFIG_NOSYSTEM: undefined,
  HOME: process.env.HOME,
  SSH_AUTH_SOCK: process.env.SSH_AUTH_SOCK,
  GIT_SSH_COMMAND: "ssh -o BatchMode=yes",
};
const PROTOCOLS = { GIT_ALLOW_PROTOCOL: "http:https" };
const OWNERS_PROTOCOLS = { GIT_ALLOW_PROTOCOL: "http:https:ssh:file" };

/** "<host>/<owner>/<name>" as the application names a repository, a whole address, or a folder of this computer. */
export function requireAddress(typed: string): string {
  const text = typed.trim();
  if (text.startsWith("/") || /^[\w.-]+@[\w.-]+:\S+$/.test(text)) return text;
  const url = /^\w+:\/\//.test(text) ? text : `https://${text}`;
  if (text.startsWith("-") || /\s/.test(text) || !URL.parse(url)?.pathname.slice(1)) throw noAddress(typed);
  return url;
}

const noAddress = (typed: string) =>
  failure(422, `“${typed}” is no address of a repository. One looks like https://example.com/team/project.`);

/** However the two are written: as the application names it, for the browser, for git. */
export function isSameRepository(one: string, other: string): boolean {
  const plain = (address: string) =>
    hostedNameIn(address)?.join("/") ??
    address
      .trim()
      .toLowerCase()
      .replace(/^\w+:\/\//, "")
      .replace(/^[^/@]*@/, "")
      .replace(":", "/")
      .replace(/(\.git)?\/*$/, "");
  return plain(one) === plain(other);
}

interface Opening {
  /** Of the run's environment. */
  secrets?: readonly RunSecret[] | undefined;
  /** Of long work, which waits out an outage. */
  signal?: AbortSignal;
}

/** Ask again before each clone and push: an access doesn't live long. */
export async function openSource(
  services: SourceServices,
  account: Account,
  typed: string,
  { secrets, signal }: Opening = {},
): Promise<Source> {
  const open = () => findSource(services, account, typed, secrets);
  const pauses = services.settings.pauses.outage;
  return signal ? { ...(await outlast(open, signal, pauses)), pauses } : open();
}

async function findSource(
  services: SourceServices,
  account: Account,
  typed: string,
  secrets: readonly RunSecret[] | undefined,
): Promise<Source> {
  const isOwners = servesOneUser(services.settings);
  const hosted = accessForRun(services, account, typed);
  if (hosted)
    return {
      url: hosted.url,
      environment: hosted.environment,
      hosted: { ...hosted.repository, folder: services.git.folderOf(hosted.repository.id) },
      hasCredential: true,
    };
  const github = await githubAccess(services, account, typed, githubTokenIn(secrets));
  const own = isOwners ? { ...OWNERS_GIT, ...OWNERS_PROTOCOLS } : PROTOCOLS;
  if (github) {
    const { url, environment, canPush, owner, name } = github;
    return {
      url,
      environment: canPush ? { ...PROTOCOLS, ...environment } : own,
      github: { owner, name },
      hasCredential: canPush || isOwners,
    };
  }
  const url = requireAddress(typed);
  if (!isOwners && !/^https?:\/\//.test(url)) throw noAddress(typed);
  return {
    url,
    environment: isOwners ? own : { ...own, ...(await publicOnly(url)) },
    hasCredential: isOwners,
  };
}

/** A server for many people stands in a network of its own, which is none of their business. */
async function publicOnly(url: string): Promise<Environment> {
  const { hostname, port, protocol } = new URL(url);
  const host = hostname.replace(/^\[|\]$/g, "");
  const { address } = await lookup(host).catch(() => {
    throw failure(422, `${host} isn't known.`);
  });
  if (!isPublicAddress(address)) throw failure(422, `${host} isn't on the public internet.`);
  return {
    GIT_CONFIG_COUNT: "2",
    GIT_CONFIG_KEY_0: "http.followRedirects",
    GIT_CONFIG_VALUE_0: "false",
    // The very address that was judged: a second look-up could answer another one.
    GIT_CONFIG_KEY_1: "http.curloptResolve",
    GIT_CONFIG_VALUE_1: `${host}:${port || (protocol === "http:" ? 80 : 443)}:${address}`,
  };
}

const LOOK_MS = 10_000;

/** Whether a repository that is hosted elsewhere can be read without any access. */
export async function isOpenToAll(
  { settings }: Pick<Services, "settings">,
  address: string,
): Promise<boolean> {
  const github = githubRepository({ settings }, address);
  try {
    const url = github
      ? `${githubOrigin(settings.github.host)}/${github.owner}/${github.name}.git`
      : requireAddress(address);
    if (!/^https?:\/\//.test(url)) return false;
    const environment = { ...PROTOCOLS, ...(!servesOneUser(settings) && (await publicOnly(url))) };
    const signal = AbortSignal.timeout(LOOK_MS);
    await transfer(tmpdir(), ["ls-remote", "--", url, "HEAD"], { environment, signal });
    return true;
  } catch {
    return false;
  }
}

/** Copies of the repositories outside of the sandbox, which reads them; the first is the one that is pushed. */
export const copiesIn = (runFolder: string): string => path.join(runFolder, "repositories");
export const copyOf = (runFolder: string, index = 0): string =>
  path.join(copiesIn(runFolder), `${index}.git`);

/** The commit that the sandbox hands back, there and here. */
export const RESULT = "refs/run/result";

/** What git says when a repository can't be read, and what that means to its user. */
const REASONS: readonly [RegExp, string][] = [
  [/certificate/i, "The repository's host shows a certificate that isn't trusted here."],
  [
    /authentication failed|could not read (?:username|password)|permission denied|error: 403/i,
    "The repository refuses this access. Connect its host under Settings, Cloud Agents.",
  ],
  [
    /not found|does not exist|does not appear to be a git repository/i,
    "There is no such repository, or it isn't shared with you.",
  ],
];

/** Not 500: a server that fails so at one request fails at the next. */
const BUSY = /requested url returned error: (429|50[234])/i;
/** Unless the host has said why it ends the connection. */
const LOST =
  /^(?!.*(?:remote: fatal|returned error: \d|HTTP \d{3}\b|permission denied|authentication failed)).*(?:empty reply|failed to connect|couldn't connect|connection (?:refused|reset|timed out|was reset|closed)|recv failure|operation timed out|RPC failed|early EOF|hung up unexpectedly|unexpected disconnect|SSL_ERROR_SYSCALL|unexpected eof)/is;
const UNKNOWN_HOST = /could not resolve host(?:name)?:? ([^\s:]+)/i;

/** The network may be gone, or the address wrong. */
class UnknownHost extends PassingFailure {
  constructor(host: string) {
    super(502, `${host} isn't known on the network. Check the repository's address.`);
  }
}

/** The repository's host doesn't want what the commits hold: a file that is too large, or something in one. */
export class RefusedPush extends Error {}

const LONGEST_REASON = 2000;

function inWords(error: unknown): unknown {
  const text = messageOf(error);
  const [, rejected] = /remote rejected\].*\((.+)\)/i.exec(text) ?? [];
  const remote = [...text.matchAll(/(?:^|: )remote: *(.*\S)/gm)].map(([, line]) => line).join("\n");
  const said = remote.slice(0, LONGEST_REASON);
  if (rejected) return new RefusedPush(`The repository didn't take the changes: ${said || rejected}`);
  const [, busy] = BUSY.exec(text) ?? [];
  if (busy) return new PassingFailure(502, `The repository's host is busy (${busy}). Try again in a while.`);
  const [, host] = UNKNOWN_HOST.exec(text) ?? [];
  if (host) return new UnknownHost(host);
  if (LOST.test(text))
    return new PassingFailure(502, "The connection to the repository's host was lost. Try again in a while.");
  for (const [pattern, words] of REASONS) {
    const [found] = pattern.exec(text) ?? [];
    if (found) return failure(502, [found.replace(pattern, words), said].filter(Boolean).join("\n"));
  }
  return error;
}

/** A transfer that time has cut off has brought nothing whole. */
export async function transfer(
  folder: string,
  args: readonly string[],
  options: Pick<GitOptions, "environment" | "signal" | "answers" | "timeoutMs">,
): Promise<GitOutput> {
  const output = await git(folder, args, { timeoutMs: CLONE_MS, ...options }).catch((error: unknown) => {
    options.signal?.throwIfAborted();
    throw inWords(error);
  });
  if (output.isCut) throw failure(504, `git ${args[0]} took too long.`);
  return output;
}

function reach(
  { environment, pauses = [] }: Source,
  folder: string,
  args: readonly string[],
  signal: AbortSignal,
): Promise<GitOutput> {
  return outlast(() => transfer(folder, args, { environment, signal }), signal, pauses);
}

export async function cloneSource(source: Source, copy: string, signal: AbortSignal): Promise<void> {
  await rm(copy, { recursive: true, force: true });
  // The copy is cleared away with the run's files, long before it needs tidying up.
  const args = ["clone", "--quiet", "--bare", "--config=maintenance.auto=false", "--", source.url, copy];
  const clone = () =>
    transfer(path.dirname(copy), args, { environment: source.environment, signal }).catch(
      (error: unknown) => {
        // Nothing was ever read from there.
        throw error instanceof UnknownHost ? failure(502, error.message) : error;
      },
    );
  await outlast(clone, signal, source.pauses ?? []);
}

/**
 * A pull request needs something to be merged into: a repository without a commit gets its default branch, with no
 * files in it. Answers its name.
 */
export async function beginRepository(
  source: Source,
  runFolder: string,
  author: Environment,
  signal: AbortSignal,
): Promise<string> {
  const copy = copyOf(runFolder);
  const branch = await gitLine(copy, ["symbolic-ref", "--short", "HEAD"]);
  const ref = `refs/heads/${branch}`;
  const commit = await gitLine(copy, ["commit-tree", EMPTY_TREE, "-m", "Begin"], { environment: author });
  const push = ["push", "--quiet", `--force-with-lease=${ref}:`, source.url, `${commit}:${ref}`];
  await transfer(copy, push, { environment: source.environment, signal });
  await git(copy, ["update-ref", ref, commit]);
  return branch;
}

/** The newest commit of a branch where it is kept, or of the default one; null when there is none. */
export async function newestCommit(
  source: Source,
  branch: string,
  signal: AbortSignal,
): Promise<string | null> {
  const ref = branch ? `refs/heads/${branch}` : "HEAD";
  if (source.hosted) return (await commitOf(source.hosted.folder, ref)) || null;
  const ask = ["ls-remote", "--", source.url, ref];
  const { text } = await reach(source, tmpdir(), ask, signal);
  return /^[0-9a-f]+/.exec(text)?.[0] ?? null;
}

/** The repository's present default branch, asked where it is kept; empty for one without a commit. */
export async function newestDefaultBranch(source: Source, signal: AbortSignal): Promise<string> {
  if (source.hosted) return (await branchesOf(source.hosted.folder)).standard ?? "";
  const ask = ["ls-remote", "--symref", "--", source.url, "HEAD"];
  const { text } = await reach(source, tmpdir(), ask, signal);
  return /^ref: refs\/heads\/(\S+)/.exec(text)?.[1] ?? "";
}

/** Names of a copy's branches. `standard`: null in a repository without a commit. */
export async function branchesOf(copy: string): Promise<{ names: Set<string>; standard: string | null }> {
  const text = await gitLine(copy, ["for-each-ref", "--format=%(refname:lstrip=2) %(HEAD)", "refs/heads"]);
  const branches = [...text.matchAll(/^(\S+) ?(\*?)/gm)];
  const [, standard = null] = branches.find(([, , mark]) => mark) ?? [];
  return { names: new Set(branches.map(([, name = ""]) => name)), standard };
}

/** Takes over what others have pushed to the branch. Answers its newest commit; null when it isn't there any more. */
export async function fetchBranch(
  source: Source,
  runFolder: string,
  branch: string,
  signal: AbortSignal,
): Promise<string | null> {
  const copy = copyOf(runFolder);
  const ref = `refs/heads/${branch}`;
  const commit = await newestCommit(source, branch, signal);
  const known = await commitAt(runFolder, branch);
  if ((commit ?? "") === known) return commit;
  if (commit) {
    const fetch = ["fetch", "--quiet", source.url, `+${ref}:${ref}`];
    try {
      await reach(source, copy, fetch, signal);
    } catch (error) {
      // A merge may have removed it just now.
      if ((await newestCommit(source, branch, signal)) === commit) throw error;
      return fetchBranch(source, runFolder, branch, signal);
    }
  } else await git(copy, ["update-ref", "-d", ref]);
  return commit && commitAt(runFolder, branch);
}

const commitOf = (repository: string, ref: string): Promise<string> =>
  gitLine(repository, ["rev-parse", "--verify", "--quiet", ref], { answers: [0, 1] });

/** The branch as it was known last; empty: not at all. */
export const commitAt = (runFolder: string, branch: string): Promise<string> =>
  commitOf(copyOf(runFolder), `refs/heads/${branch}`);

/** A file that the sandbox has put into its folder. A link in its place would lead to a file of this computer. */
export async function readHandedOut(place: string, mostBytes: number): Promise<Readable> {
  const file = await open(place, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
  const found = await file.stat();
  if (found.isFile() && found.size <= mostBytes) return file.createReadStream({ end: mostBytes });
  await file.close();
  throw failure(413, `${path.basename(place)} is too large, or no file.`);
}

const MOST_COMMITS = 4 * 1024 ** 3;

/** Takes over the commits that the sandbox has packed into a file. */
export async function receiveCommits(
  runFolder: string,
  packed: string,
  signal: AbortSignal,
  index = 0,
): Promise<void> {
  const received = path.join(runFolder, "received.bundle");
  const refs = [`+${RESULT}:${RESULT}`, "+refs/run/heads/*:refs/run/heads/*"];
  try {
    await pipeline(await readHandedOut(packed, MOST_COMMITS), createWriteStream(received, { mode: 0o600 }));
    await transfer(copyOf(runFolder, index), ["fetch", "--quiet", received, ...refs], { signal });
  } finally {
    await rm(received, { force: true });
  }
}

/** Fails when the branch holds anything that the commit doesn't go on from. */
export async function pushCommits(
  source: Source,
  runFolder: string,
  branch: string,
  commit: string,
  signal: AbortSignal,
): Promise<void> {
  const copy = copyOf(runFolder);
  const ref = `refs/heads/${branch}`;
  await reach(source, copy, ["push", "--quiet", source.url, `${commit}:${ref}`], signal);
  await git(copy, ["update-ref", ref, commit]);
}
