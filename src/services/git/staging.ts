/** What stands between the work tree and the next commit. Paths are those of a status's changes. */

import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { changedPath, changedPaths, quotePath, topPath } from "./paths.ts";
import { ENGLISH_GIT, type GitActionResult, readGit, runAction, runGit, runGitOnPaths } from "./run.ts";
import { listUnmerged, unlessWaiting } from "./waiting.ts";

/** A commit of another repository, in git's list of files. */
const SUBMODULE = "160000 ";

export const stageFile = (path: string, root?: string): Promise<GitActionResult> =>
  runGitOnPaths("add", [changedPath(path)], root);

/** Both names of a rename, so that the old file doesn't stay deleted in the index. */
export const unstageFile = (path: string, root?: string): Promise<GitActionResult> =>
  // Unlike "restore" it also works before the first commit.
  runGitOnPaths("reset -q", changedPaths(path), root);

/** The whole repository but the files in conflict: those are resolved one by one. */
async function allSettled(root?: string): Promise<string> {
  const names = await listUnmerged(root);
  return [":/", ...names.map((name) => topPath(name, ",exclude"))].join(" ");
}

export const stageAll = async (root?: string): Promise<GitActionResult> =>
  runGit(`add -A -- ${await allSettled(root)}`, root);
/** With names, as a plain "reset" would also forget the merge that is under way. */
export const unstageAll = async (root?: string): Promise<GitActionResult> =>
  runGit(`reset -q -- ${await allSettled(root)}`, root);

/** New files that git would delete without a word: a folder where the file was, or a file where its folder was. */
async function newFilesInPlaceOf(name: string, root?: string): Promise<string[]> {
  const output = (await readGit("ls-files --killed -z", root)) ?? "";
  return output
    .split("\0")
    .filter((file) => file && (file.startsWith(`${name}/`) || name.startsWith(`${file}/`)));
}

/** Back to what is staged: only the rest of the file's changes goes. */
export async function discardFileChanges(path: string, root?: string): Promise<GitActionResult> {
  const name = changedPath(path);
  const [inTheWay] = await newFilesInPlaceOf(name, root);
  if (inTheWay)
    return { ok: false, output: `${inTheWay} is new and in the way. Rename or delete it, then try again.` };
  const entry = await readGit(`--literal-pathspecs ls-files --stage -- ${quotePath(name)}`, root);
  if (!entry?.startsWith(SUBMODULE)) return runGitOnPaths("restore --worktree", [name], root);
  const result = await runGitOnPaths("submodule update --init --checkout --force", [name], root);
  const left = await readGit(
    `--literal-pathspecs diff --name-only --ignore-submodules=none -- ${quotePath(name)}`,
    root,
  );
  if (!result.ok || !left) return result;
  return { ok: false, output: `${name} holds new files of its own. Open it as a folder to delete them.` };
}

/** Deletes a file, or folder, that git doesn't know. */
export const deleteUntracked = (path: string, root?: string): Promise<GitActionResult> =>
  runGitOnPaths("clean -fdq", [changedPath(path)], root);

/** The whole repository, of which only a part may be open. */
const CLEAN_ALL = "clean -fd -- :/";

export const discardAll = (root?: string): Promise<GitActionResult> =>
  unlessWaiting(root, () => runAction(`git reset --hard HEAD 2>&1 && git ${CLEAN_ALL} 2>&1`, root));

export const cleanUntracked = (root?: string): Promise<GitActionResult> => runGit(CLEAN_ALL, root);

/** Applies a unified diff of one file, for instance one hunk of it. */
export function applyPatch(
  path: string,
  patch: string,
  { cached = false, reverse = false }: { cached?: boolean; reverse?: boolean } = {},
  root?: string,
): Promise<GitActionResult> {
  const flags = [cached && "--cached", reverse && "--reverse", "--unidiff-zero --whitespace=nowarn"]
    .filter(Boolean)
    .join(" ");
  const text = patch.endsWith("\n") ? patch : `${patch}\n`;
  const script = `printf %s ${quoteShellArg(text)} | ${ENGLISH_GIT} apply ${flags} - 2>&1`;
  return runAction(script, root, { runsHooks: false, textOf: changedPath(path) });
}
