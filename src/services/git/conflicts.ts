/** Merges, rebases and the like that stopped at a conflict. */
import { getWorkspaceRoot } from "../workspace/root.ts";
import { createCheckpoint } from "./checkpoints.ts";
import { keepOwnChanges } from "./keepOwnChanges.ts";
import { changedPath, quotePath } from "./paths.ts";
import {
  ENGLISH_GIT,
  type GitActionResult,
  readGit,
  runAction,
  runGitOnPaths,
  runGitOnTopPaths,
  runQuery,
} from "./run.ts";
import { keepNewStaged, listHoldingStaged } from "./stagedParts.ts";
import type { GitOperation } from "./statusParser.ts";
import {
  appliesPatches,
  getWaitingOperation,
  hasMorePicks,
  KEEP_REFUSED,
  listDeleted,
  listStagedAgainst,
  listUnmerged,
  listUnstaged,
  listUntracked,
  listWithoutOwnText,
  PICK_HEAD,
  type PickOperation,
  sortWaitingFiles,
} from "./waiting.ts";

export interface ConflictVersions {
  base: string;
  ours: string;
  theirs: string;
  /** How many signs a mark has in the file. */
  markSize: number;
}

export async function listConflictedFiles(root?: string): Promise<string[]> {
  const output = await readGit("diff --name-only --relative -z --diff-filter=U", root);
  return (output ?? "").split("\0").filter(Boolean);
}

export const isInConflict = async (path: string, root?: string): Promise<boolean> =>
  Boolean(await readGit(`--literal-pathspecs ls-files --unmerged -- ${quotePath(path)}`, root));

export async function getConflictVersions(path: string, root?: string): Promise<ConflictVersions> {
  const [base = "", ours = "", theirs = ""] = await Promise.all(
    [1, 2, 3].map(async (stage) => {
      const name = changedPath(path);
      return (await readGit(`show :${stage}:./${quotePath(name)}`, root, name)) ?? "";
    }),
  );
  const [markSize = DEFAULT_MARK_SIZE] = await getMarkSizes([path], root);
  return { base, ours, theirs, markSize };
}

const DEFAULT_MARK_SIZE = 7;

/** Files that show such marks themselves, as texts about git do, have longer ones by .gitattributes. */
export async function getMarkSizes(paths: readonly string[], root?: string): Promise<number[]> {
  const names = paths.map((path) => quotePath(changedPath(path))).join(" ");
  const output = await readGit(`check-attr -z conflict-marker-size -- ${names}`, root);
  const values = (output ?? "").split("\0").filter((_, index) => index % 3 === 2);
  return paths.map((_, index) => {
    const size = Number(values[index]);
    return size > 0 ? size : DEFAULT_MARK_SIZE;
  });
}

/** Whether a file in conflict is as git left it; null where git hasn't noted that. */
export async function isAsMerged(path: string, root?: string): Promise<boolean | null> {
  const file = quotePath(changedPath(path));
  const output = await runQuery(
    `git rev-parse -q --verify AUTO_MERGE:./${file} && git hash-object -- ${file}`,
    root,
  );
  const [noted, present] = (output ?? "").split("\n");
  return noted && present ? noted === present : null;
}

export const markResolved = (path: string, root?: string): Promise<GitActionResult> =>
  runGitOnPaths("add", [changedPath(path)], root);

/**
 * For files that were just brought back to an earlier text: what they lack and is staged would go into the next commit. A
 * conflict that was resolved there, and isn't committed, is one again. What a merge has joined itself stays. The
 * checkpoint `before` has the files as they were until then.
 */
export async function unstageBroughtBack(
  paths: readonly string[],
  before: string,
  root?: string,
): Promise<GitActionResult> {
  const operation = await getWaitingOperation(root);
  const reopened = await reopenConflicts(paths, operation !== null, root);
  if (!reopened.ok) return reopened;
  const inside = (await readGit("rev-parse --show-prefix", root))?.trim() ?? "";
  const names = paths.map((path) => inside + path);
  const [unmerged, foreign, holding] = await Promise.all([
    listUnmerged(root),
    operation && sortWaitingFiles(operation, root).then((files) => files.foreign),
    operation ? [] : listHoldingStaged(paths, root),
  ]);
  const news = operation ? [] : await keepNewStaged(paths, before, root);
  const kept = [...unmerged, ...[...holding, ...news].map((path) => inside + path)];
  const isOthers = (name: string) => kept.includes(name) || (foreign && !foreign.includes(name));
  return runGitOnTopPaths(
    "reset -q",
    names.filter((name) => !isOthers(name)),
    root,
  );
}

/**
 * git remembers what it had in conflict, also for a while after a commit. Where nothing waits, as after a stash, it
 * still counts while HEAD has the same side and the file another text.
 */
function reopenConflicts(
  paths: readonly string[],
  isWaiting: boolean,
  root?: string,
): Promise<GitActionResult> {
  const git = "git --literal-pathspecs";
  // The first line goes in twice: without a mode it takes away what the conflict was resolved with.
  return runAction(
    `# To ask about each file takes minutes in a large repository.
[ "$(${git} ls-files --resolve-undo | head -n 1)" ] || exit 0
${git} diff --name-only --relative -z -- ${paths.map(quotePath).join(" ")} | xargs -0 sh -c 'for file; do
  sides=$(${git} ls-files --resolve-undo --full-name -- "$file")
  [ "$sides" ] || continue
  ${
    isWaiting
      ? ""
      : `own=$(git rev-parse -q --verify "HEAD:./$file")
  case $sides in *" $own 2"*) ;; *) continue ;; esac
  if ${git} diff --quiet HEAD -- "$file"; then continue; fi`
  }
  printf "%s\\n" "$sides" | sed "1{h;s/^[0-9]* \\([^ ]*\\) [0-9]/0 \\1/;p;g;}" | git update-index --index-info
done' sh 2>&1`,
    root,
    { changesFiles: false },
  );
}

const SUBMODULE_MODE = "160000";

/**
 * `checkout --theirs` leaves a submodule as it is, and adding it then would take whatever is checked out there. The
 * index changes only when the submodule has followed: else the next "add" would bring its old commit back.
 */
function takeSubmodule(path: string, stage: number, root?: string): Promise<GitActionResult> {
  const name = quotePath(changedPath(path));
  return runAction(
    `entry=$(git --literal-pathspecs ls-files --unmerged --full-name -- ${name} | sed -n 's/ ${stage}\t/ 0\t/p')
index=$(git rev-parse --absolute-git-dir)/index || exit 1
trap 'rm -f "$index.side"' EXIT
cp "$index" "$index.side" && (
  export GIT_INDEX_FILE="$index.side"
  echo "$entry" | git update-index --index-info && git --literal-pathspecs submodule update --checkout -- ${name} 2>&1
) && echo "$entry" | git update-index --index-info 2>&1`,
    root,
    { reachesRemotes: true },
  );
}

export type ConflictSide = "ours" | "theirs";
const STAGES = { ours: 2, theirs: 3 };

/** What kind of file each side has, as git's mode. Both lack one that they have given other names. */
async function readModes(path: string, root?: string): Promise<Record<ConflictSide, string> | null> {
  const file = quotePath(changedPath(path));
  const versions = await readGit(`--literal-pathspecs ls-files --unmerged -- ${file}`, root);
  const modeAt = (stage: number) =>
    new RegExp(`^(\\d+) \\w+ ${stage}\t`, "m").exec(versions ?? "")?.[1] ?? "";
  return versions ? { ours: modeAt(STAGES.ours), theirs: modeAt(STAGES.theirs) } : null;
}

/** Whether to take the side deletes what the other has: it may have been added in a folder that this side has renamed. */
export async function isOnlyOnOtherSide(path: string, side: ConflictSide, root?: string): Promise<boolean> {
  const modes = await readModes(path, root);
  return modes !== null && !modes[side] && Boolean(modes.ours || modes.theirs);
}

/** A side that lacks the file is taken by deleting it. */
export async function resolveConflictWithSide(
  path: string,
  side: ConflictSide,
  root?: string,
): Promise<GitActionResult> {
  const modes = await readModes(path, root);
  if (modes && !modes[side]) return runGitOnPaths("rm -qf", [changedPath(path)], root);
  if (modes?.[side] === SUBMODULE_MODE) return takeSubmodule(path, STAGES[side], root);
  const taken = await runGitOnPaths(`checkout --${side}`, [changedPath(path)], root);
  if (!taken.ok) return taken;
  const { ok, output } = await markResolved(path, root);
  return { ok, output: taken.output + output };
}

/**
 * The messages are ready: no editor may ask for them. git would take every line that begins with "#" for a comment and
 * drop it, though here it is the author's own. Only its list of the files in conflict goes. Where a rebase squashes
 * commits, git's own words stand between their messages as such comments.
 */
const KEEP_MESSAGES = `export LANGUAGE=en GIT_EDITOR='f() {
  sed "/^. Conflicts:$/,$ { /^. Conflicts:$/d; /^.\t/d; }" "$1" >"$1.kept" && cat "$1.kept" >"$1"; rm -f "$1.kept"
}; f'
cleanup=whitespace
steps=$(git rev-parse --git-path rebase-merge)
if [ -e "$steps/message-squash" ] || grep -qs '^s' "$steps/git-rebase-todo"; then cleanup=strip; fi
git() { command git -c commit.cleanup=$cleanup -c commit.status=false -c commit.verbose=false "$@"; }
`;
const COMMITS = { commits: true };

/** Shell text: where the branch stands when the operation is over, or goes on. */
const targetOf = (operation: GitOperation, way: "--abort" | "--skip"): string => {
  if (way === "--skip") return "HEAD";
  if (operation === "rebase")
    return '"$(cd "$(git rev-parse --git-dir)" && cat rebase-merge/orig-head rebase-apply/orig-head 2>/dev/null)"';
  // The first of several commits may have been applied already.
  return '"$(cat "$(git rev-parse --git-path sequencer/head)" 2>/dev/null || echo HEAD)"';
};

/** Shell text. The user's own changes are put aside by then. Git would take others' for conflicts that aren't resolved. */
const CONTINUE_REBASE = `written=$(git diff --name-only --ignore-submodules --diff-filter=u)
if [ "$written" ]; then
  printf 'Another program has just written into these files. Try again.\n%s\n' "$written"
  exit 1
fi
git rebase --continue 2>&1`;

/**
 * Shell text in place of `rebase --abort`, which resets every file, also one that somebody has written a moment ago. This
 * reset leaves such files alone, or refuses. `--quit` puts among the stashes what git had put aside for the rebase.
 * Needs the rebase's $steps.
 */
const ABORT_REBASE = `before=$(cat "$steps/orig-head" 2>&1) || { echo "$before"; exit 1; }
${ENGLISH_GIT} reset -q --merge "$before" 2>&1 || exit
branch=$(cat "$steps/head-name")
case $branch in refs/*) git symbolic-ref -m "rebase (abort): returning to $branch" HEAD "$branch" 2>&1 || exit ;; esac
ended=$(git rebase --quit 2>&1) || { echo "$ended"; exit 1; }
git update-ref -d REBASE_HEAD`;

/**
 * Shell text in place of `rebase --skip`, which resets every file as well. After the gentle reset nothing is left of the commit,
 * and git goes on without it. Where it applies patches it wouldn't, so there only `--skip` does.
 */
const SKIP_REBASED = `export LANGUAGE=en
if [ -d "$(git rev-parse --git-path rebase-merge)" ]
then
  git reset -q --merge 2>&1 || exit
  ${CONTINUE_REBASE}
else git rebase --skip 2>&1; fi`;

/**
 * The commits made so far go. git can apply most of them anew; the others hold solutions, or what was staged beside these.
 * They are told as git tells of commits that a checkout leaves behind.
 */
const abortWaiting = (operation: GitOperation) => `steps=$(git rev-parse --git-path rebase-merge)
[ -d "$steps" ] || steps=$(git rev-parse --git-path rebase-apply)
start=$(cat "$steps/onto" 2>/dev/null || echo ${targetOf(operation, "--abort")})
from=$(cat "$steps/orig-head" 2>/dev/null || git rev-parse -q --verify CHERRY_PICK_HEAD || echo "$start")
aside=$(cat "$steps/autostash" 2>/dev/null)
last=$(git rev-parse HEAD)
made=$(git log --no-color --no-show-signature --format='  %h %s' --no-merges --cherry-pick --right-only "$from...$last" "^$start" --)
${operation === "rebase" ? ABORT_REBASE : `${ENGLISH_GIT} ${operation} --abort 2>&1 || exit`}
[ -z "$made" ] || git merge-base --is-ancestor "$last" HEAD ||
  printf 'Warning: you are leaving commits behind, not connected to\nany of your branches:\n\n%s\n\n' "$made"
[ -z "$aside" ] || ${ENGLISH_GIT} stash pop -q 2>&1`;

/**
 * git resets what is staged, whoever it is by, and stumbles over what isn't. So exactly what the operation has written
 * is staged first. What the user has written beside it there is put aside meanwhile.
 */
async function leave(
  operation: GitOperation,
  way: "--abort" | "--skip",
  root?: string,
): Promise<GitActionResult> {
  // A terminal may have ended it: what is staged now is for another commit.
  if ((await getWaitingOperation(root)) !== operation)
    return { ok: false, output: `No ${operation} is in progress any more.` };
  // For whoever misses something afterwards. Without it the user still has to get out of here.
  const title = `Before “${way === "--abort" ? "Abort" : "Skip"}” in a ${operation}`;
  await createCheckpoint(`before-restore-${Date.now()}`, root || getWorkspaceRoot(), title).catch(() => null);
  if (operation === "rebase" && (await appliesPatches(root)))
    return keepOwnChanges(await listUnstaged(root), operation, root, `${ENGLISH_GIT} am ${way} 2>&1`);
  const { foreign, spared, joined, resolved, merged } = await sortWaitingFiles(operation, root);
  const isJoined = (name: string) => joined.has(name);
  const isResolved = (name: string) => resolved.has(name);
  const restaged = (await listStagedAgainst(merged, root)).filter(isJoined);
  // The index has no solution of these: they were unstaged, or deleted and written anew.
  const unknown = (await listUntracked(root)).filter(isResolved);
  const asWritten = await runGitOnTopPaths(`reset -q ${merged}`, [...restaged, ...unknown], root);
  if (!asWritten.ok) return asWritten;
  // The operation has deleted these: what is there now is the user's.
  const anew = (await listUntracked(root)).filter((name) => isJoined(name) || isResolved(name));
  // A rebase begins with none that are changed.
  const older = operation === "rebase" ? [] : spared;
  const unstaged = await runGitOnTopPaths("reset -q", [...foreign, ...older, ...anew], root);
  if (!unstaged.ok) return unstaged;
  // To delete a file that git has left alone, or to take the other side's, resolves its conflict. Other lines may be older.
  const solutions = (await listWithoutOwnText(operation, merged, root)).filter(
    (name) => older.includes(name) || isResolved(name),
  );
  const deleted = (await listDeleted(root)).filter(isJoined);
  const restored = await runGitOnTopPaths("restore", [...solutions, ...deleted], root);
  if (!restored.ok) return restored;
  const own = await listUnstaged(root);
  // A rebase goes on with no changed file, and git begins with no further commit that would write into changed ones.
  const needsAll = way === "--skip" && (operation === "rebase" || (await hasMorePicks(root)));
  const written = needsAll ? own : await listStagedAgainst(targetOf(operation, way), root);
  const inTheWay = own.filter((name) => written.includes(name));
  const skip = operation === "rebase" ? SKIP_REBASED : `${ENGLISH_GIT} ${operation} --skip 2>&1`;
  return keepOwnChanges(inTheWay, operation, root, way === "--abort" ? abortWaiting(operation) : skip);
}

export const abortMerge = (root?: string): Promise<GitActionResult> => leave("merge", "--abort", root);
export const continueMerge = (root?: string): Promise<GitActionResult> =>
  runAction(`${KEEP_MESSAGES}git commit 2>&1`, root, COMMITS);
export const abortRebase = (root?: string): Promise<GitActionResult> => leave("rebase", "--abort", root);
export async function continueRebase(root?: string): Promise<GitActionResult> {
  if (await appliesPatches(root)) return runAction(`${KEEP_MESSAGES}git am --continue 2>&1`, root, COMMITS);
  // git takes every change that isn't staged for a conflict that isn't resolved.
  const own = await listUnstaged(root);
  return keepOwnChanges(own, "rebase", root, KEEP_MESSAGES + CONTINUE_REBASE, COMMITS);
}

export const abortOperation = (operation: PickOperation, root?: string): Promise<GitActionResult> =>
  leave(operation, "--abort", root);
/** Goes on without the commit that is being applied, or of which nothing is left. */
export const skipOperation = (operation: PickOperation | "rebase", root?: string): Promise<GitActionResult> =>
  leave(operation, "--skip", root);
/** Commits first: `--continue` cleans the message in its own way. It then goes on with further commits, if any. */
export async function continueOperation(operation: PickOperation, root?: string): Promise<GitActionResult> {
  const act = `${KEEP_MESSAGES}if git rev-parse -q --verify ${PICK_HEAD[operation]} >/dev/null; then git commit 2>&1 || exit 1; fi
${KEEP_REFUSED}
[ ! -e "$steps/todo" ] || git ${operation} --continue 2>&1`;
  const own = (await hasMorePicks(root)) ? await listUnstaged(root) : [];
  return keepOwnChanges(own, operation, root, act, COMMITS);
}
