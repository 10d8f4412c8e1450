import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { splitAtBar } from "./lines.ts";
import { type GitActionResult, readGit, runGit, runGitOnRef } from "./run.ts";
import { unlessWaiting } from "./waiting.ts";

export interface StashEntry {
  index: number;
  /** "stash@{0}" */
  ref: string;
  branch: string;
  message: string;
}

const NEWEST = "stash@{0}";

export async function listStashes(root?: string): Promise<StashEntry[]> {
  return parseStashes((await readGit("stash list --format='%gd|%gs'", root)) ?? "");
}

export function parseStashes(output: string): StashEntry[] {
  return output
    .split("\n")
    .filter(Boolean)
    .map((line, position) => {
      const [ref, rest] = splitAtBar(line);
      const [, branch = "", message = rest.trim()] = /^(?:WIP on|On) ([^:]*):\s*(.*)$/.exec(rest) ?? [];
      const index = Number(/^stash@\{(\d+)\}$/.exec(ref)?.[1] ?? position);
      return { index, ref, branch, message };
    });
}

export function stashPush(message = "", includeUntracked = false, root?: string): Promise<GitActionResult> {
  const untracked = includeUntracked ? " --include-untracked" : "";
  return unlessWaiting(root, () =>
    runGit(`stash push${untracked}${message && ` -m ${quoteShellArg(message)}`}`, root),
  );
}

export const popStash = (ref = NEWEST, root?: string): Promise<GitActionResult> =>
  unlessWaiting(root, () => runGitOnRef("stash pop", ref, root));
export const applyStash = (ref = NEWEST, root?: string): Promise<GitActionResult> =>
  unlessWaiting(root, () => runGitOnRef("stash apply", ref, root));
export const dropStash = (ref = NEWEST, root?: string): Promise<GitActionResult> =>
  runGitOnRef("stash drop", ref, root);
