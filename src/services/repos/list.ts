/** The repositories that the window lists: the open checkout, its worktrees and what the user added. */

import { addressBeside } from "../../lib/folderAddress.ts";
import { chooseFolder } from "../desktopDialogs.ts";
import { readGit } from "../git/run.ts";
import { listWorktrees } from "../git/worktrees.ts";
import { isVirtualRoot } from "../orchestrator/virtualFiles.ts";
import { registerRoot } from "../orchestrator/workspace.ts";
import { getWorkspaceRoot } from "../workspace/root.ts";
import { openRepository } from "./clone.ts";
import { labelRepos, repoName } from "./names.ts";
import { getDismissedRepos, getManualRepos } from "./registry.ts";
import { refreshRepoStatus } from "./status.ts";

export interface RepoEntry {
  path: string;
  name: string;
  /** The name, with more of the path where several have the same. */
  label: string;
  /** The checkout of the active root. */
  isMain: boolean;
  /** Added by the user. */
  manual: boolean;
}

export async function listRepos(): Promise<RepoEntry[]> {
  const active = getWorkspaceRoot();
  const [main, ...worktrees] = active && !isVirtualRoot(active) ? await checkoutsOf(active) : [];
  const manual = getManualRepos();
  const dismissed = new Set(getDismissedRepos());
  const paths = [...new Set([main, ...worktrees, ...manual])].filter((path) => path && !dismissed.has(path));
  const entries = (paths as string[]).map((path) => ({
    path,
    name: repoName(path),
    isMain: path === main,
    manual: path !== main && !worktrees.includes(path),
  }));
  const toRegister = entries.filter(({ isMain, path }) => !isMain && !isVirtualRoot(path));
  await Promise.all(toRegister.map(({ path }) => registerRoot(path)));
  for (const { path } of entries) void refreshRepoStatus(path);
  return labelRepos(entries);
}

/** The folder that the user picks, opened; null when none was. */
export async function openFolder(): Promise<string | null> {
  const path = await chooseFolder();
  if (path) openRepository(path);
  return path;
}

/** The active checkout first; empty outside a repository. */
async function checkoutsOf(root: string): Promise<(string | undefined)[]> {
  const [main, worktrees] = await Promise.all([
    readGit("rev-parse --show-toplevel", root).catch(() => null),
    listWorktrees(root).catch(() => []),
  ]);
  return [(main && addressBeside(root, main.trim())) || undefined, ...worktrees.map(({ path }) => path)];
}
