import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { createTurns } from "../../lib/turns.ts";
import { quotePath } from "./paths.ts";
import { HOOKS_FROM_OWN_FOLDER } from "./remoteAccess.ts";
import { runRemoteGit } from "./remotes.ts";
import {
  type GitActionResult,
  readGit,
  runAction,
  runGit,
  runGitOnRef,
  runQuery,
  runStoppable,
  toActionResult,
} from "./run.ts";
import { commitUnlessFalse, REFUSE_WHILE_WAITING, unlessWaiting } from "./waiting.ts";

const REFUSED = 3;

const commits = createTurns();
/**
 * Agents commit by themselves while the user does. Hooks that format what is committed put all other lines aside
 * meanwhile: two at once would lose them, and what is brought back in between wouldn't last. Whatever a commit is made
 * from belongs into its turn.
 */
export async function inCommitTurn<T>(root: string | undefined, commit: () => Promise<T>): Promise<T> {
  // Not every folder is on a disk.
  const dir = await readGit("rev-parse --absolute-git-dir", root).catch(() => null);
  return commits(dir ?? root ?? "", commit);
}

/**
 * Commits everything but `leftOut`. A repository in the home folder or in "/" is refused, however it came about, and so
 * is one that holds others: `refused` then tells callers not to commit by other means.
 */
export async function commitAll(
  message: string,
  root?: string,
  leftOut: readonly string[] = [],
): Promise<GitActionResult & { refused?: boolean }> {
  const places = [":/", ...leftOut.map((path) => `':(exclude,literal)'${quotePath(path)}`)];
  const result = await runStoppable(
    "commit",
    `top=$(git rev-parse --show-toplevel 2>/dev/null)
if [ "$top" = "$HOME" ] || [ "$top" = "/" ]; then
  echo "Refusing to 'git add -A': this repo's root is $top, which would stage unrelated files. Re-initialise git inside the project folder first." >&2
  exit ${REFUSED}
fi
${REFUSE_WHILE_WAITING}
# A hook that refuses wants the files changed. What it has refused must not be staged then: it would be committed instead.
staged=$(git write-tree) || exit 1
tip() { git rev-parse --verify --quiet HEAD; }
base=$(tip)
# What was staged before a commit that somebody has made meanwhile would take that back.
trap '[ "$done" ] || { [ "$(tip)" = "$base" ] || staged=HEAD; git reset -q "$staged" -- :/ 2>/dev/null; }' EXIT
trap 'exit 1' TERM
git add -A${leftOut.length > 0 ? ` -- ${places.join(" ")}` : ""} || exit 1
inner=$(git diff --cached --raw --no-renames --diff-filter=A "$staged" | sed -n 's/^:000000 160000 [^\t]*\t//p')
if [ "$inner" ]; then
  echo "These folders are git repositories of their own, so the commit would not hold their files:"
  echo "$inner"
  echo "Delete the .git folder in them, or add them to .gitignore. To commit only a reference, stage them first."
  exit ${REFUSED}
fi
git commit -m ${quoteShellArg(message)} 2>&1 && done=1`,
    root,
  );
  return { ...toActionResult(result), ...(result.code === REFUSED && { refused: true }) };
}

export const commitStaged = (message: string, root?: string): Promise<GitActionResult> =>
  commitUnlessFalse(root, () => runGit(`commit -m ${quoteShellArg(message)}`, root));

/** A file as it is on disk, which `hash` tells if that matters. */
export type FileToCommit = string | { path: string; hash: string };

/** Why `commitFiles` has done nothing, where somebody has written a file since its hash was taken. */
export const CHANGED_MEANWHILE = "The files were changed in this moment. Try again.";

/**
 * Commits these files and nothing else, whatever is staged beside them. Works on a copy of the index: a commit that
 * fails leaves all as it was.
 */
export async function commitFiles(
  message: string,
  files: readonly FileToCommit[],
  root?: string,
): Promise<GitActionResult> {
  const seen = files.filter((file) => typeof file !== "string");
  const namesOf = (some: readonly FileToCommit[]) =>
    some.map((file) => quotePath(typeof file === "string" ? file : file.path)).join(" ");
  return runAction(
    `records=$(git rev-parse --absolute-git-dir 2>/dev/null) || { echo "This folder has no git repository."; exit 1; }
${HOOKS_FROM_OWN_FOLDER}(
# Git would run this one while the old index is still in place, and whoever commits from that takes the files back.
rm -f "$own_hooks/post-commit"
list=$records/tarnwick-commit-$$
trap 'rm -f "$list" "$list".*' EXIT
trap 'exit 1' TERM
printf '%s\\0' ${namesOf(files)} >"$list" || exit 1
${
  seen.length > 0
    ? `printf '%s\\0' ${namesOf(seen)} >"$list.seen" &&
  printf '%s\\n' ${seen.map(({ hash }) => quoteShellArg(hash)).join(" ")} >"$list.hashes" || exit 1`
    : ""
}
${REFUSE_WHILE_WAITING}
is_as_seen() {
  [ -s "$list.seen" ] || return 0
  if command -v sha256sum >/dev/null; then sum="sha256sum"
  elif command -v shasum >/dev/null; then sum="shasum -a 256"
  else return 0; fi
  xargs -0 $sum -- <"$list.seen" | sed 's/^\\\\//; s/ .*//' | cmp -s - "$list.hashes"
}
tip() { git rev-parse --verify --quiet HEAD; }
fill() {
  base=$(tip)
  if [ "$base" ]; then git read-tree --reset "$base"; else git read-tree --empty; fi &&
    git update-index --add --remove --replace -z --stdin <"$list" 2>&1
}
export GIT_INDEX_FILE="$list.index"
cp -p "$records/index" "$GIT_INDEX_FILE" 2>/dev/null
# Large files take a while. What others commit meanwhile would be taken back.
while fill || exit 1; [ "$(tip)" != "$base" ]; do :; done
is_as_seen || { echo ${quoteShellArg(CHANGED_MEANWHILE)}; exit 1; }
git commit -m ${quoteShellArg(message)} 2>&1 || exit 1
unset GIT_INDEX_FILE
# Other agents lock the index for moments. An old one would take the files back with the next commit.
for pause in 1 1 3 0; do
  if git --literal-pathspecs reset -q --pathspec-from-file="$list" --pathspec-file-nul 2>&1; then
    ln -s .hook "$own_hooks/post-commit" && cd "$(git rev-parse --show-toplevel)" && "$own_hooks/post-commit" 2>&1
    exit 0
  fi
  sleep $pause
done
exit 1
)`,
    root,
    { changesFiles: false, commits: true },
  );
}

export interface CommitOptions {
  amend?: boolean;
  signoff?: boolean;
  /** Skips the repository's own commit hooks. */
  noVerify?: boolean;
}

const NOTHING_TO_AMEND =
  "Nothing is staged. Stage what belongs into the last commit, or write a new message for it.";

/** Without a message an amended commit keeps its own. */
export function commitWithOptions(
  message: string,
  { amend, signoff, noVerify }: CommitOptions,
  root?: string,
): Promise<GitActionResult> {
  const flags = [amend && "--amend", signoff && "--signoff", noVerify && "--no-verify"].filter(Boolean);
  const words = amend && !message.trim() ? "--no-edit" : `-m ${quoteShellArg(message)}`;
  const commit = async () => {
    const changesNothing = amend && !signoff && !message.trim();
    // The commit would only get another name, and part from the one that is pushed.
    if (changesNothing && (await runQuery("git diff --cached --quiet", root)) !== null)
      return { ok: false, output: NOTHING_TO_AMEND };
    return runGit(["commit", ...flags, words].join(" "), root);
  };
  // In a rebase it would change the commit before the one that is being applied.
  return amend ? unlessWaiting(root, commit) : commitUnlessFalse(root, commit);
}

const NO_LONGER_LAST =
  "Somebody has committed in this moment, so nothing was undone. Look at the last commit again.";

/**
 * A merge is under way again: else all that it brought would go into the next commit as the user's own work. `sha`: the
 * commit that the user was asked about.
 */
export const undoLastCommit = (root?: string, sha = ""): Promise<GitActionResult> =>
  unlessWaiting(root, () =>
    runAction(
      `case $(git rev-parse HEAD) in ${sha || "*"}) ;; *) echo ${quoteShellArg(NO_LONGER_LAST)}; exit 1 ;; esac
git rev-parse -q --verify HEAD~1 >/dev/null || { echo "There is no commit before this one to go back to."; exit 1; }
undone=$(git rev-parse HEAD) && merged=$(git rev-parse HEAD^@ | tail -n +2)
git reset --soft HEAD~1 2>&1 || exit 1
[ "$merged" ] || exit 0
git log -1 --format=%B "$undone" >"$(git rev-parse --git-path MERGE_MSG)" &&
printf no-ff >"$(git rev-parse --git-path MERGE_MODE)" &&
echo "$merged" >"$(git rev-parse --git-path MERGE_HEAD)"`,
      root,
      { changesFiles: false },
    ),
  );

/**
 * Where only the newest commits were cloned, the oldest of them seems to have added every file: to revert it would
 * delete them all. The one before it tells what it has changed.
 */
async function runOnChange(command: string, sha: string, root?: string): Promise<GitActionResult> {
  const isOldest = `grep -qxF "$(git rev-parse ${quoteShellArg(`${sha}^{commit}`)})" "$(git rev-parse --git-path shallow)"`;
  if ((await runQuery(isOldest, root)) !== null) {
    const fetched = await runRemoteGit("fetch --deepen=1", root);
    if (!fetched.ok) return fetched;
  }
  return runGitOnRef(command, sha, root);
}
export const cherryPick = (sha: string, root?: string): Promise<GitActionResult> =>
  unlessWaiting(root, () => runOnChange("cherry-pick", sha, root));
export const revertCommit = (sha: string, root?: string): Promise<GitActionResult> =>
  unlessWaiting(root, () => runOnChange("revert --no-edit", sha, root));
export const resetTo = (
  mode: "soft" | "mixed" | "hard",
  ref = "HEAD",
  root?: string,
): Promise<GitActionResult> => unlessWaiting(root, () => runGitOnRef(`reset --${mode}`, ref, root));
