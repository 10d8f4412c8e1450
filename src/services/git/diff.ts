import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { changedPath, changedPaths, quotePath } from "./paths.ts";
import { readGit, runLook, runQuery } from "./run.ts";

export interface BranchDiff {
  branch: string;
  /** The remote's default branch, or what stands in for it; "" when there is none. */
  base: string;
  stat: string;
  diff: string;
}

const read = async (args: string, root?: string, file?: string) => (await readGit(args, root, file)) ?? "";
/** What `git apply` reads again, whatever the user's own settings make of diffs. */
const PATCH =
  "--literal-pathspecs -c diff.suppressBlankEmpty=false -c core.quotePath=true diff --no-color --no-ext-diff --no-textconv --no-relative --src-prefix=a/ --dst-prefix=b/";

export const getHeadDiff = (root?: string): Promise<string> => read("diff --no-ext-diff HEAD", root);

/**
 * The index is a copy: new files are noted in it, so that they show up with their text. Its time stays that of the
 * original, from which git knows what may have changed in the same second.
 */
const NEXT_COMMIT_SCRIPT = `git diff --cached --quiet 2>/dev/null || exec git -c core.quotePath=false diff --no-ext-diff --cached --patch-with-stat
index=$(git rev-parse --absolute-git-dir)/index || exit 1
export GIT_INDEX_FILE="$index.next.$$"
trap 'rm -f "$GIT_INDEX_FILE" "$GIT_INDEX_FILE.lock"' EXIT
if [ -f "$index" ]; then cp -p "$index" "$GIT_INDEX_FILE"; fi
git add --intent-to-add :/ 2>/dev/null
git -c core.quotePath=false diff --no-ext-diff --patch-with-stat`;

/** What the next commit would hold: all that is staged, else every change. The files' names come first. */
export const getNextCommitDiff = async (root?: string): Promise<string> =>
  (await runQuery(NEXT_COMMIT_SCRIPT, root)) ?? "";

/** With both names of a rename, so that it shows what has changed in the file. */
export const getStagedFileDiff = (path: string, root?: string): Promise<string> =>
  read(`${PATCH} --cached -M -- ${changedPaths(path).map(quotePath).join(" ")}`, root, changedPath(path));

export const getFileDiff = (path: string, root?: string): Promise<string> =>
  read(`${PATCH} -- ${quotePath(changedPath(path))}`, root, changedPath(path));

/** Shell text that names a file in a commit; "./" makes git count from the opened folder. */
const versionOf = (ref: string, path: string) =>
  `${quoteShellArg(`${ref}:./`)}${quotePath(changedPath(path))}`;

/** The file in the last commit, or another; null for one that it lacks. */
export const readHeadVersion = (path: string, root?: string, ref = "HEAD"): Promise<string | null> =>
  readGit(`show ${versionOf(ref, path)}`, root, changedPath(path));

export const showFileAtRef = (ref: string, path: string, root?: string): Promise<string> =>
  read(`show ${versionOf(ref, path)}`, root, changedPath(path));

/** Where git can't show all of it, what git says about that: a partial clone may lack the files. */
export async function showCommit(sha: string, root?: string): Promise<string> {
  const { code, stdout, stderr } = await runLook(`git show --no-ext-diff ${quoteShellArg(sha)}`, root);
  return code === 0 ? (stdout ?? "") : `${stderr}\n${stdout}`;
}

const DIFF_MARK = "@@TW@@\n";
const BRANCH_DIFF_SCRIPT = `branch=$(git branch --show-current)
base=$(git symbolic-ref refs/remotes/origin/HEAD 2>/dev/null)
[ -z "$base" ] && for candidate in remotes/origin/main remotes/origin/master heads/main heads/master; do
  git show-ref -q --verify "refs/$candidate" && base=refs/$candidate && break
done
start=$([ -n "$base" ] && git merge-base HEAD "$base" 2>/dev/null)
printf '%s\\n%s\\n' "\${branch:-HEAD}" "\${base#refs/*/}"
if [ -n "$start" ]; then git diff --stat "$start" 2>/dev/null; echo "@@TW@@"; git diff --no-ext-diff "$start" 2>/dev/null; fi`;

/** All changes since the branch left its base, uncommitted work included. */
export async function getBranchDiff(root?: string): Promise<BranchDiff> {
  const output = (await runQuery(BRANCH_DIFF_SCRIPT, root)) ?? "";
  const [branch = "", base = "", ...lines] = output.split("\n");
  const rest = lines.join("\n");
  const mark = rest.indexOf(DIFF_MARK);
  return {
    branch: branch.trim(),
    base: base.trim(),
    stat: mark === -1 ? "" : rest.slice(0, mark).trim(),
    diff: mark === -1 ? "" : rest.slice(mark + DIFF_MARK.length),
  };
}
