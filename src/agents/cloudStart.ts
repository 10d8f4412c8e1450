import { chooseAction } from "../app/notices/notices.ts";
import { quoteShellArg } from "../lib/quoteShellArg.ts";
import { fetchPrune, getPushedName, pushCurrentBranch } from "../services/git/remotes.ts";
import { readGit } from "../services/git/run.ts";
import { mayUseSignIns } from "../services/workspace/folderTrust.ts";
import { getWorkspaceRoot } from "../services/workspace/root.ts";

const REMOTE = "origin";

/** Another one there that has all of the open branch, as after a merge. Null: nothing is known of the remote. */
async function findHolder(folder?: string): Promise<string | undefined | null> {
  if (!(await readGit(`for-each-ref --count=1 refs/remotes/${REMOTE}`, folder))) return null;
  const list = `for-each-ref --contains HEAD --sort=committerdate --format='%(refname:lstrip=3)' refs/remotes/${REMOTE}`;
  const names = (await readGit(list, folder).catch(() => null))?.trim().split("\n") ?? [];
  return names.find((name) => name && name !== "HEAD");
}

/**
 * The branch that a cloud agent starts from: the open one, which the user may push first. Undefined: the default one. Null:
 * the user has thought better of it.
 */
export async function chooseStartBranch(folder?: string): Promise<string | undefined | null> {
  const branch = await getPushedName(folder);
  if (!branch) return undefined;
  // A merge may have removed it there. The question whether the folder is trusted would be one too many: nothing runs here.
  if (mayUseSignIns(folder || getWorkspaceRoot())) await fetchPrune(folder);
  const there = quoteShellArg(`refs/remotes/${REMOTE}/${branch}`);
  const count = (await readGit(`rev-list --count HEAD --not ${there}`, folder).catch(() => null))?.trim();
  if (count === "0") return branch;
  const holder = count ? undefined : await findHolder(folder);
  if (holder !== undefined) return holder ?? undefined;
  const choice = await chooseAction<"push" | "start">({
    title: count
      ? `${count} ${count === "1" ? "commit" : "commits"} of “${branch}” ${count === "1" ? "isn't" : "aren't"} pushed`
      : `“${branch}” isn't pushed`,
    message: "A cloud agent sees only what is pushed.",
    choices: [
      { value: "start", label: count ? "Start Without" : "Start from the Default Branch" },
      { value: "push", label: "Push First" },
    ],
  });
  if (choice === null) return null;
  if (choice === "start") return count ? branch : undefined;
  const { ok, output } = await pushCurrentBranch(folder, REMOTE);
  if (!ok) throw new Error(output.trim() || "The branch couldn't be pushed.");
  return branch;
}
