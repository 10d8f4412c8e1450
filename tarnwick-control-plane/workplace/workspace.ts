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
import { gitLine } from "../hosted-git/git.ts";
import { identityOf } from "../hosted-git/review.ts";
import { removeFolder } from "../sandbox/removeFolder.ts";
import { openSandbox, type Sandbox, type SandboxOptions } from "../sandbox/sandbox.ts";
import { servesOneUser } from "../settings.ts";
import { failure } from "../shared/errors.ts";
import { isOwnAddress, isPublicAddress } from "../shared/publicAddress.ts";
import { gitAt, gitInside } from "./gitInside.ts";
import { PACKAGE_HOSTS } from "./hosts.ts";
import { beginPictures, layOut, type Scene, takePicture } from "./pictures.ts";
import type { RunSecret } from "./secrets.ts";
import { branchesOf, cloneSource, copiesIn, copyOf, openSource, type SourceServices } from "./source.ts";
import { contains, join } from "./trees.ts";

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
  /** The environment has credentials that this run doesn't get. */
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

/** Brings a clone up to date that was prepared earlier; what its setup has changed and installed stays. */
async function refreshClone(scene: Scene, branch: string): Promise<void> {
  const { sandbox, place, folder, index, signal } = scene;
  const inside = gitAt(sandbox, place, signal);
  const copy = copyOf(folder, index);
  const newest = await gitLine(copy, ["rev-parse", "--verify", `refs/heads/${branch}`]);
  // Beyond that, commits are the setup's own.
  const cloned = await inside(["rev-parse", "--verify", "--quiet", "@{upstream}"], { answers: [0, 1, 128] });
  if (!(await contains(copy, newest, cloned))) {
    // Others have written its history anew. What is installed needn't be in git.
    await inside(["fetch", "--quiet", copy, `+refs/heads/*:refs/remotes/origin/*`]);
    await inside(["checkout", "--quiet", "--force", "-B", branch, newest]);
    return;
  }
  await beginPictures(scene, cloned);
  const { tree: own } = await takePicture(scene, { known: cloned, found: cloned });
  const files = await join(copy, { base: cloned, ours: newest, theirs: own }, "ours");
  await layOut(scene, { files: files.tree, found: newest, branch, own });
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
    const copy = copyOf(folder, index);
    const current = repo.branch || (await branchesOf(copy)).standard;
    const inside = gitAt(sandbox, place, signal);
    if (isPrepared && current) {
      await refreshClone({ sandbox, place, folder, index, signal }, current);
      // It was cloned from another folder's copy.
      await inside(["remote", "set-url", "origin", copy]);
    } else {
      await sandbox.run("rm", ["-rf", place], { signal });
      const branch = repo.branch ? ["--branch", repo.branch] : [];
      await gitInside(sandbox, sandbox.work, ["clone", "--quiet", ...branch, "--", copy, place], signal);
    }
    // The agent can fetch what the control plane has fetched. The copy shows what others have: nothing is pushed to it.
    await inside(["remote", "set-url", "--push", "origin", repo.url]);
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
