/** Getting a repository onto this computer, into a folder that the user picks. */
import { hostOfFolder } from "../../lib/folderAddress.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { joinPath } from "../../lib/paths.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { chooseFolder } from "../desktopDialogs.ts";
import { cloneAccess } from "../git/remoteAccess.ts";
import { updateSubmodules } from "../git/remotes.ts";
import { runAction, toActionResult } from "../git/run.ts";
import { getGitHubToken } from "../github/connection.ts";
import { forkGitHubRepo } from "../github/createRepository.ts";
import { ghAnywhere } from "../github/ghCli.ts";
import { githubWebBase } from "../github/host.ts";
import { exec, registerRoot } from "../orchestrator/workspace.ts";
import { leaveWorkspaceWithout } from "../workspace/folders.ts";
import { noteOwnRepository } from "../workspace/folderTrust.ts";
import { repoFolderName } from "./names.ts";
import { addRepo } from "./registry.ts";
import { asksToConnect, emitRepoOpened, selectRepo } from "./selection.ts";
import { refreshRepoStatus } from "./status.ts";

export type CloneResult = { ok: true; path: string } | { ok: false; error: string };
export interface CloneOptions {
  branch?: string;
  /** Number of commits to get; 0: all. */
  depth?: number;
  /** Stops the clone. */
  signal?: AbortSignal;
  /** Called once the user has chosen the folder. */
  onStart?: () => void;
}

/** Pages of repositories have the whole command copied. */
const addressIn = (text: string): string =>
  /^git clone\s(?:.*\s)?(\S*:\S+)/.exec(text.trim())?.[1] ?? text.trim();

export async function cloneFromUrl(url: string, options: CloneOptions = {}): Promise<CloneResult> {
  const address = addressIn(url);
  if (!address) return { ok: false, error: "Empty URL" };
  return cloneWith(address, options, async (folder, parent) => {
    const flags = cloneFlags(options);
    // After "--" no address is taken for an option: links from outside lead here.
    return `${await cloneAccess(address, parent)}git clone ${flags}-- ${quoteShellArg(address)} ${folder}`;
  });
}

export async function cloneGitHubRepo(
  nameWithOwner: string,
  options: CloneOptions = {},
): Promise<CloneResult> {
  const name = nameWithOwner.trim();
  if (!name) return { ok: false, error: "No repository selected." };
  if (name.startsWith("-")) return { ok: false, error: `Invalid repository "${name}".` };
  if (await getGitHubToken()) return cloneFromUrl(`${githubWebBase()}/${name}.git`, options);
  const flags = cloneFlags(options);
  return cloneWith(name, options, async (folder) =>
    ghAnywhere(`repo clone ${quoteShellArg(name)} ${folder}${flags && ` -- ${flags}`}`),
  );
}

/** Clones a fork of one's own, with the original as the remote "upstream". */
export async function forkAndClone(reference: string): Promise<CloneResult> {
  const name = reference
    .trim()
    .replace(/\.git$/i, "")
    .replace(/^(https?:\/\/[^/]+\/|git@[^:]+:)/, "");
  let fork: { httpsUrl: string };
  try {
    fork = await forkGitHubRepo(name);
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
  const clone = await cloneFromUrl(fork.httpsUrl);
  if (clone.ok) {
    const upstream = quoteShellArg(`${githubWebBase()}/${name}.git`);
    await runAction(`git remote add upstream ${upstream} 2>&1`, clone.path);
    void refreshRepoStatus(clone.path);
  }
  return clone;
}

/** Git's storage for large files puts them where it is told to look for hooks, which isn't their place in a clone. */
const PLACE_STORAGE_HOOKS = `update='[ ! -d "$(git rev-parse --git-dir)/lfs" ] || git lfs update'
eval "$update"; git submodule --quiet foreach --recursive "$update || :"`;

async function cloneWith(
  source: string,
  { signal, onStart }: CloneOptions,
  commandInto: (quotedFolder: string, parent: string) => Promise<string>,
): Promise<CloneResult> {
  const parent = await chooseFolder("clone");
  if (!parent) return { ok: false, error: "cancelled" };
  const folder = repoFolderName(source);
  await registerRoot(parent);
  onStart?.();
  const command = `${await commandInto(quoteShellArg(folder), parent)} 2>&1`;
  const result = await exec(command, "", parent, { signal }).catch((error: unknown) => {
    if (signal?.aborted) return null;
    throw error;
  });
  if (!result) return { ok: false, error: "cancelled" };
  const { ok, output } = toActionResult(result);
  if (!ok) return { ok: false, error: output.trim() };

  const path = joinPath(parent, folder);
  noteOwnRepository(path);
  // A clone without its submodules is still worth opening.
  await updateSubmodules(path);
  await runAction(PLACE_STORAGE_HOOKS, path, { changesFiles: false });
  openRepository(path);
  return { ok: true, path };
}

/**
 * Adds a folder to the list and shows it. At once: whoever waited for the local service would take the page away
 * from under what the user does meanwhile.
 */
export function openRepository(path: string): void {
  if (asksToConnect(path)) return;
  leaveWorkspaceWithout(path);
  if (!hostOfFolder(path)) addRepo(path);
  selectRepo(path);
  void refreshRepoStatus(path);
  emitRepoOpened(path);
}

function cloneFlags({ branch, depth = 0 }: CloneOptions): string {
  const flags = [
    ...(branch ? ["--branch", quoteShellArg(branch)] : []),
    ...(depth > 0 ? ["--depth", String(Math.floor(depth))] : []),
  ];
  return flags.map((flag) => `${flag} `).join("");
}
