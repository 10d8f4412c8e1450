/** The sandbox of a run with everything in it that its agent needs: repositories, prepared by the setup commands. */
import { execFile } from "node:child_process";
import { mkdir, readdir } from "node:fs/promises";
import path from "node:path";
import { promisify } from "node:util";
import type { EnvironmentSpec } from "../../src/lib/cloudRuns/records.ts";
import { messageOf } from "../../src/lib/messageOf.ts";
import { secretHider } from "../../tarnwick-orchestrator/secretForms.ts";
import type { Account } from "../accounts/accounts.ts";
import { githubRepository } from "../github/access.ts";
import { whySuspended } from "../github/installations.ts";
import { identityOf } from "../hosted-git/review.ts";
import { removeFolder } from "../sandbox/removeFolder.ts";
import { openSandbox, type Sandbox, type SandboxOptions } from "../sandbox/sandbox.ts";
import { servesOneUser } from "../settings.ts";
import { failure } from "../shared/errors.ts";
import { isOwnAddress, isPublicAddress } from "../shared/publicAddress.ts";
import { beginAt, type Git, moveTo } from "./ground.ts";
import { PACKAGE_HOSTS } from "./hosts.ts";
import type { RunSecret } from "./secrets.ts";
import { branchesOf, cloneSource, copiesIn, copyOf, openSource, type SourceServices } from "./source.ts";

/** Where a step of the run is shown. */
export type Tell = (step: string, payload?: object, content?: string) => void;

/** What an environment gives to the work in it. */
export interface RunEnvironment {
  id: string;
  name: string;
  spec: EnvironmentSpec;
  secrets: RunSecret[];
  /**
   * The folder of a sandbox in which the repositories are cloned and the setup commands have run: copy it and bring
   * the clones up to date, in place of cloning and setting up. Null: not prepared.
   */
  snapshot: string | null;
  /** It has credentials that this run doesn't get. */
  withheld?: boolean;
}

export interface Workplace {
  /** Outside: holds the sandbox's own folders and the copies of the repositories. */
  folder: string;
  /** The first is the one that is worked on. */
  repos: readonly { url: string; branch: string; path: string }[];
  environment: RunEnvironment | null;
}

/** An open sandbox with the repository that is worked on. */
export interface Site {
  sandbox: Sandbox;
  /** Of the repository, inside. */
  place: string;
  /** Of the sandbox, outside. */
  folder: string;
  /** Of the run's environment. */
  secrets: readonly RunSecret[];
  signal: AbortSignal;
}

export const folderName = (url: string): string =>
  /([^/:]+?)(?:\.git)?\/*$/.exec(url)?.[1]?.replace(/[^\w.-]/g, "-") || "project";

/** Inside of the sandbox. */
export const placeOf = ({ work }: Pick<Sandbox, "work">, { url, path: place }: Workplace["repos"][number]) =>
  path.posix.join(work, place || folderName(url));

/** Where the environment's own commands run: in the first repository that it names, whichever is worked on. */
export const homeOf = (sandbox: Pick<Sandbox, "work">, { spec }: Pick<RunEnvironment, "spec">): string =>
  placeOf(sandbox, spec.repos[0] as Workplace["repos"][number]);

/** Brings the repositories to this computer, as far as they aren't here. */
export async function fetchRepositories(
  services: SourceServices,
  account: Account,
  { folder, repos, environment }: Workplace,
  tell: Tell,
  signal: AbortSignal,
): Promise<void> {
  await mkdir(copiesIn(folder), { recursive: true, mode: 0o700 });
  for (const [index, { url }] of repos.entries()) {
    const copy = copyOf(folder, index);
    const repo = folderName(url);
    try {
      const source = await openSource(services, account, url, { secrets: environment?.secrets, signal });
      if (!source.hasCredential) tell("no_git_credential");
      await cloneSource(source, copy, signal);
      tell("cloned", { repo });
    } catch (error) {
      signal.throwIfAborted();
      const github = githubRepository(services, url);
      const reason = github && (await whySuspended(services, account, github).catch(() => null));
      tell("clone_failed", { repo, error: reason ?? messageOf(error) });
      throw reason ? failure(409, reason) : error;
    }
  }
}

export function openWorkplace(
  { settings }: SourceServices,
  account: Account,
  { folder, repos, environment }: Workplace,
  options: Pick<SandboxOptions, "doors"> & { withBuildSecrets?: boolean },
): Promise<Sandbox> {
  const { spec, secrets = [] } = environment ?? {};
  const repositoryHosts = repos.flatMap(
    ({ url }) => URL.parse(/^\w+:\/\//.test(url) ? url : `https://${url}`)?.host ?? [],
  );
  const values = secrets
    .filter(({ buildOnly }) => options.withBuildSecrets || !buildOnly)
    .map(({ name, value }) => [name, value]);
  return openSandbox({
    folder,
    readable: [copiesIn(folder)],
    hidden: settings.dataFolder ? [settings.dataFolder] : [],
    machine: spec?.machine ?? "medium",
    ...settings.sandboxes,
    ...(options.doors && { doors: options.doors }),
    egress: {
      hosts: [...PACKAGE_HOSTS, ...repositoryHosts, ...(spec?.egress_allowlist ?? [])],
      mayReach: servesOneUser(settings) ? (address) => !isOwnAddress(address) : isPublicAddress,
    },
    environment: { ...identityOf(account), ...spec?.env, ...Object.fromEntries(values) },
  });
}

/**
 * What the project's setup has put there, such as a hook, could refuse what the user is to see. Nor can submodules be
 * fetched from in here: only the setup may have had access to them. Tidying up is left to the agent's own commands.
 */
const SETTINGS = [
  "core.hooksPath=/dev/null",
  "commit.gpgSign=false",
  "core.safecrlf=false",
  "submodule.recurse=false",
  "fetch.recurseSubmodules=false",
  "maintenance.auto=false",
].flatMap((setting) => ["-c", setting]);

/** For what prepares a project: with the credentials for the setup, and no program left when `work` has ended. */
export async function inWorkplace<T>(
  services: SourceServices,
  account: Account,
  workplace: Workplace,
  signal: AbortSignal,
  work: (sandbox: Sandbox) => Promise<T>,
): Promise<T> {
  const sandbox = await openWorkplace(services, account, workplace, { withBuildSecrets: true });
  const close = () => void sandbox.close();
  signal.addEventListener("abort", close, { once: true });
  try {
    await checkOutRepositories(sandbox, workplace, signal);
    return await work(sandbox);
  } finally {
    signal.removeEventListener("abort", close);
    await sandbox.close();
  }
}

/** Runs git inside, where the files' own settings and programs can do no harm. */
export async function gitInside(
  sandbox: Sandbox,
  cwd: string,
  args: readonly string[],
  signal?: AbortSignal,
  { environment = {}, answers = [0] }: Parameters<Git>[1] = {},
): Promise<string> {
  // Large files lie where their host has them, and the copies out here don't hold any.
  const variables = { GIT_LFS_SKIP_SMUDGE: "1", ...environment };
  const options = { cwd, environment: variables, ...(signal && { signal }) };
  const { code, output, stdout } = await sandbox.run("git", [...SETTINGS, ...args], options);
  if (!answers.includes(code))
    throw failure(500, `git ${args[0]} failed: ${output.trim() || `it ended with ${code}`}`);
  return stdout.trim();
}

export const gitAt =
  (sandbox: Sandbox, place: string, signal?: AbortSignal): Git =>
  (args, options) =>
    gitInside(sandbox, place, args, signal, options);

/**
 * Git can go on: without the locks of programs that were ended in the middle of their work, and with a repository where the
 * agent has removed its own.
 */
export async function mendRepositories(
  sandbox: Sandbox,
  { repos }: Pick<Workplace, "repos">,
  signal: AbortSignal,
): Promise<void> {
  const places = repos.map((repo) => placeOf(sandbox, repo));
  const folders = places.map((place) => path.posix.join(place, ".git"));
  const { code } = await sandbox.run("find", [...folders, "-name", "*.lock", "-type", "f", "-delete"], {
    signal,
  });
  const [own = ""] = places;
  if (code !== 0) await gitInside(sandbox, own, ["init", "--quiet"], signal);
}

/**
 * A repository that the agent has made inside the project is a folder like any other; where it has added one to git
 * itself, that has only the name. Submodules stay what they are, and so do clones that were there before the agent: they
 * are others' work, and git is told to leave them out, wherever the agent goes in its history.
 */
const TAKE_IN = `list="$(git rev-parse --git-path info/exclude)"
submodules="$(git config --file .gitmodules --get-regexp '^submodule\\..*\\.path$' | sed 's/^[^ ]* //')"
find . -mindepth 2 -name .git -prune -print0 | while IFS= read -r -d '' inner; do
  place="\${inner%/.git}"
  entry="$(sed 's/[][*?\\\\ ]/\\\\&/g' <<< "\${place#.}")/"
  if grep -qsFxe "$entry" "$list"; then printf '%s\\0' "$place"; continue; fi
  if git check-ignore -q "$place" || grep -qFxe "\${place#./}" <<< "$submodules"; then continue; fi
  if [ "$1" != new ]; then git --literal-pathspecs rm -qf --cached --ignore-unmatch -- "$place" 2> /dev/null
  elif git -C "$place" rev-parse -q --verify HEAD > /dev/null; then
    mkdir -p "\${list%/*}"
    printf '\\n%s\\n' "$entry" >> "$list"
    printf '%s\\0' "$place"
  fi
done`;

/** `which`: "new" for what is there before the agent. Answers the folders with clones that stay on their own. */
export async function takeInNested(
  sandbox: Sandbox,
  place: string,
  which: "all" | "new",
  signal?: AbortSignal,
): Promise<string[]> {
  const options = { cwd: place, ...(signal && { signal }) };
  const isThere = ["-mindepth", "2", "-name", ".git", "-prune", "-print", "-quit"];
  if (!(await sandbox.run("find", [".", ...isThere], options)).stdout) return [];
  const { stdout } = await sandbox.run("bash", ["-c", TAKE_IN, "bash", which], options);
  return stdout
    .split("\0")
    .filter(Boolean)
    .map((inner) => path.posix.join(place, inner));
}

/** Brings a clone up to date that was prepared earlier; what its setup has changed and installed stays. */
async function refreshClone(
  sandbox: Sandbox,
  place: string,
  copy: string,
  branch: string,
  signal: AbortSignal,
): Promise<void> {
  const git = gitAt(sandbox, place, signal);
  // Beyond that, commits are the setup's own.
  const cloned = await git(["rev-parse", "--verify", "--quiet", "@{upstream}"], { answers: [0, 1, 128] });
  const known = cloned || (await git(["rev-parse", "--verify", "HEAD"]));
  await takeInNested(sandbox, place, "new", signal);
  await git(["fetch", "--quiet", "--prune", "--tags", copy, "+refs/heads/*:refs/remotes/origin/*"]);
  const newest = await git(["rev-parse", "--verify", `refs/remotes/origin/${branch}`]);
  await moveTo(git, await beginAt(git, known), newest, branch);
}

/** Lays out the files of every repository. `isPrepared`: they are there, if not as they are now. */
export async function checkOutRepositories(
  sandbox: Sandbox,
  { folder, repos }: Workplace,
  signal: AbortSignal,
  { isPrepared = false } = {},
): Promise<void> {
  const places = repos.map((repo, index) => ({ repo, index, place: placeOf(sandbox, repo) }));
  // One that lies in another's folder comes after it.
  for (const { repo, index, place } of places.sort((one, other) => one.place.length - other.place.length)) {
    const current = repo.branch || (await branchesOf(copyOf(folder, index))).standard;
    if (isPrepared && current) {
      await refreshClone(sandbox, place, copyOf(folder, index), current, signal);
      continue;
    }
    await sandbox.run("rm", ["-rf", place], { signal });
    const branch = repo.branch ? ["--branch", repo.branch] : [];
    await gitInside(
      sandbox,
      sandbox.work,
      ["clone", "--quiet", ...branch, "--", copyOf(folder, index), place],
      signal,
    );
    if (repo.url.includes("/"))
      await gitInside(sandbox, place, ["remote", "set-url", "origin", repo.url], signal);
  }
}

/** One after the other; a failing one doesn't stop the rest. Answers what the agent should know of them. */
export async function runSetup(
  sandbox: Sandbox,
  { environment }: Pick<Workplace, "environment">,
  tell: Tell,
  signal: AbortSignal,
): Promise<string[]> {
  const commands = environment?.spec.setup_commands.filter((command) => command.trim()) ?? [];
  const failed: string[] = [];
  if (!environment || commands.length === 0) return failed;
  const cwd = homeOf(sandbox, environment);
  const hide = secretHider(environment.secrets);
  for (const command of commands) {
    tell("setup_start", { command });
    const { code, output } = await sandbox.run("bash", ["-c", command], { cwd, signal });
    const shown = hide(output).slice(-MOST_SHOWN);
    tell("setup_result", { command, output: shown, rc: code });
    if (code !== 0) failed.push(`\`${command}\` ended with ${code}:\n${shown.slice(-MOST_TOLD)}`);
  }
  tell("setup_completed");
  return failed;
}

const MOST_SHOWN = 20_000;
const MOST_TOLD = 1500;

const run = promisify(execFile);

/** Takes over what was prepared for the environment. The sandbox may be open, so its folders themselves stay. */
export async function restoreSnapshot(snapshot: string, folder: string, signal: AbortSignal): Promise<void> {
  for (const part of ["home", "work"]) {
    const target = path.join(folder, part);
    for (const name of await readdir(target)) await removeFolder(path.join(target, name));
    // Libraries are a hundred thousand small files, which file systems can share until one is changed.
    const copy = ["--archive", "--reflink=auto", `${path.join(snapshot, part)}/.`, target];
    await run("cp", copy, { signal });
  }
}
