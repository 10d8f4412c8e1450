import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { bringStashBack } from "./applyStash.ts";
import { splitAtBar } from "./lines.ts";
import { type GitActionResult, readGit, runGit, runGitOnRef } from "./run.ts";
import { unlessWaiting } from "./waiting.ts";

export interface StashEntry {
  index: number;
  /** "stash@{0}" */
  ref: string;
  branch: string;
  message: string;
  /** The stash's commit: its place in the list changes with each stash that somebody else makes or takes. */
  id: string;
}

const NEWEST = "stash@{0}";

/** "git stash list" would start another git for it: a look in a stranger's folder starts none. */
export async function listStashes(root?: string): Promise<StashEntry[]> {
  return parseStashes((await readGit("log -g --format='%H %gd|%gs' refs/stash --", root)) ?? "");
}

export function parseStashes(output: string): StashEntry[] {
  return output
    .split("\n")
    .filter(Boolean)
    .map((line, position) => {
      const [names, rest] = splitAtBar(line);
      const [id = "", ref = ""] = names.split(" ");
      const [, branch = "", message = rest.trim()] = /^(?:WIP on|On) ([^:]*):\s*(.*)$/.exec(rest) ?? [];
      const index = Number(/^stash@\{(\d+)\}$/.exec(ref)?.[1] ?? position);
      return { index, ref, branch, message, id };
    });
}

export function stashPush(message = "", includeUntracked = false, root?: string): Promise<GitActionResult> {
  const untracked = includeUntracked ? " --include-untracked" : "";
  return unlessWaiting(root, () =>
    runGit(`stash push${untracked}${message && ` -m ${quoteShellArg(message)}`}`, root),
  );
}

/** `stash` is a place in the list, or a commit, which is looked for there: all worktrees share one list. */
async function withStash(
  stash: string,
  root: string | undefined,
  act: (ref: string) => Promise<GitActionResult>,
): Promise<GitActionResult> {
  if (stash.startsWith("stash@")) return act(stash);
  const found = (await listStashes(root)).find(({ id }) => id === stash);
  return found ? act(found.ref) : { ok: false, output: "This stash isn't there any more." };
}

export const popStash = (stash = NEWEST, root?: string): Promise<GitActionResult> =>
  unlessWaiting(root, () => withStash(stash, root, (ref) => bringStashBack("pop", ref, root)));
export const applyStash = (stash = NEWEST, root?: string): Promise<GitActionResult> =>
  unlessWaiting(root, () => withStash(stash, root, (ref) => bringStashBack("apply", ref, root)));
export const dropStash = (stash = NEWEST, root?: string): Promise<GitActionResult> =>
  withStash(stash, root, (ref) => runGitOnRef("stash drop", ref, root));
