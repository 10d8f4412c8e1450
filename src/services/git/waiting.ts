/** A merge, rebase or the like that waits for the user. Many of git's commands would forget it without a word. */

import { unquotePath } from "../../lib/gitNames.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { type GitActionResult, readGit, runAction, runQuery } from "./run.ts";
import { type GitOperation, parseOperation } from "./statusParser.ts";
import { OPERATION_SCRIPT } from "./statusScript.ts";

export const getWaitingOperation = async (root?: string): Promise<GitOperation | null> =>
  parseOperation((await runQuery(OPERATION_SCRIPT, root)) ?? "");

/** Where only the user can end it. */
export const underWayText = (operation: string): string =>
  `A ${operation} is under way. Finish or abort it first.`;

export const waitingText = (operation: GitOperation): string =>
  `A ${operation} is in progress. Continue or abort it first.`;

/** For what would end the operation by the way, or put its changes where they don't belong. */
export async function unlessWaiting(
  root: string | undefined,
  action: () => Promise<GitActionResult>,
): Promise<GitActionResult> {
  const operation = await getWaitingOperation(root);
  if (!operation) return action();
  return { ok: false, output: waitingText(operation) };
}

export const IN_CONFLICT = "Some files are in conflict. Resolve and stage them first.";

/** Shell text that ends the script where files in conflict would pass for resolved. */
export const REFUSE_IN_CONFLICT = `if [ "$(git ls-files --unmerged :/)" ]; then
  echo ${quoteShellArg(IN_CONFLICT)}
  exit 1
fi`;
/** Shell text that ends the script while an operation waits, which would go on with other changes than its own. */
export const REFUSE_WHILE_WAITING = `waiting=$(
${OPERATION_SCRIPT}
)
if [ "$waiting" ]; then echo "${underWayText("$waiting")}"; exit 1; fi
${REFUSE_IN_CONFLICT}`;

/** What the operation brings: the difference between two commits. */
const BROUGHT: Record<GitOperation, { from: string; to: string }> = {
  merge: { from: "$(git merge-base HEAD MERGE_HEAD)", to: "MERGE_HEAD" },
  rebase: { from: "REBASE_HEAD^", to: "REBASE_HEAD" },
  "cherry-pick": { from: "CHERRY_PICK_HEAD^", to: "CHERRY_PICK_HEAD" },
  revert: { from: "REVERT_HEAD", to: "REVERT_HEAD^" },
};

/** All files as the operation has written them. Newer versions of git note that. */
const NOTED = "AUTO_MERGE";

/**
 * Shell text that merges $from..$to into the commit or tree $ours, in a folder apart, and ends with git's verdict. The
 * index there has the result.
 */
export const MERGE_APART = `GIT_DIR=$(git rev-parse --absolute-git-dir) && GIT_WORK_TREE=$(mktemp -d) || exit 1
export GIT_DIR GIT_WORK_TREE GIT_INDEX_FILE="$GIT_WORK_TREE.index"
trap 'rm -rf "$GIT_WORK_TREE" "$GIT_INDEX_FILE"' EXIT
cd "$GIT_WORK_TREE" && git read-tree "$ours" || exit 1
git merge-recursive "$from" -- "$ours" "$to" >/dev/null 2>&1`;

/** Makes the operation's merge once more: the index may hold the user's own lines by now. Null when nothing is being applied. */
async function mergeAgain(operation: GitOperation, root?: string): Promise<string | null> {
  const { from, to } = BROUGHT[operation];
  const output = await runQuery(
    `from=$(git rev-parse -q --verify "${from}") && to=$(git rev-parse -q --verify "${to}") || exit 1
ours=HEAD
${MERGE_APART}
# With the marks of conflicts. What git can't join stays as it was.
find . -type f -print0 | git update-index -z --stdin &&
  git diff --name-only --diff-filter=U -z | xargs -0 -r git --literal-pathspecs reset -q -- &&
  git write-tree`,
    root,
  );
  return output?.trim() || null;
}

/** Names from the repository's top. */
async function readNames(args: string, root?: string): Promise<string[] | null> {
  const output = await readGit(`-c core.quotePath=true ${args}`, root);
  return output === null ? null : output.split("\n").filter(Boolean).map(unquotePath);
}
const readDiff = (args: string, root?: string) =>
  readNames(`diff --name-only --no-relative --no-renames ${args}`, root);

export const listUnmerged = async (root?: string): Promise<string[]> =>
  (await readDiff("--diff-filter=U", root)) ?? [];

/** Files that are staged as something else than `commit`, given as shell text, has. */
export const listStagedAgainst = async (commit: string, root?: string): Promise<string[]> =>
  (await readDiff(`--cached ${commit} --`, root)) ?? [];

/** Files that git expects in the folder and that aren't there. */
export const listDeleted = async (root?: string): Promise<string[]> =>
  (await readNames("ls-files --deleted --full-name :/", root)) ?? [];

/** Files that git knows, those in conflict apart. */
async function readUnstaged(root?: string): Promise<{ unstaged: string[]; unmerged: Set<string> }> {
  const args = "-c core.quotePath=true diff --name-status --no-relative --no-renames";
  const lines = ((await readGit(args, root)) ?? "").split("\n").filter(Boolean);
  const nameIn = (line: string) => unquotePath(line.slice(line.indexOf("\t") + 1));
  const unmerged = new Set(lines.filter((line) => line.startsWith("U")).map(nameIn));
  return { unstaged: lines.map(nameIn).filter((name) => !unmerged.has(name)), unmerged };
}
export const listUnstaged = async (root?: string): Promise<string[]> => (await readUnstaged(root)).unstaged;

/** Changed files that hold nothing of the user's own: they were deleted, or are as the other side or `merged` has them. */
export async function listWithoutOwnText(
  operation: GitOperation,
  merged: string,
  root?: string,
): Promise<string[]> {
  const [unstaged, deleted, ...differing] = await Promise.all([
    listUnstaged(root),
    listDeleted(root),
    ...[BROUGHT[operation].to, merged].map((commit) => readDiff(`${commit} --`, root)),
  ]);
  return unstaged.filter(
    (name) => deleted.includes(name) || differing.some((names) => names && !names.includes(name)),
  );
}

/** New files, which git doesn't know. */
export const listUntracked = async (root?: string): Promise<string[]> =>
  (await readNames("ls-files --others --exclude-standard --full-name :/", root)) ?? [];

export interface WaitingFiles {
  /** Changed by the operation and not staged: it would go on without them. */
  leftOut: string[];
  /** Staged, though the operation has nothing to do with them. */
  foreign: string[];
  /** Joined by the operation itself, and since made what they were before it. */
  putBack: string[];
  /** In conflict, or resolved since, but never written by the operation, as where the other side has deleted the file. */
  spared: string[];
  /** Changed by the operation without a conflict. What differs from `merged` there is the user's own. */
  joined: Set<string>;
  /** In conflict until it was resolved. What differs from the index there was written later. */
  resolved: Set<string>;
  /** The tree of all files as the operation has written them. */
  merged: string;
}

/** Files in conflict are in none of the first three lists. */
export async function sortWaitingFiles(operation: GitOperation, root?: string): Promise<WaitingFiles> {
  const [noted, { unstaged, unmerged }, staged, untracked, undo] = await Promise.all([
    readDiff(`HEAD ${NOTED} --`, root),
    readUnstaged(root),
    listStagedAgainst("HEAD", root),
    listUntracked(root),
    readGit("ls-files --resolve-undo --full-name -z :/", root),
  ]);
  const merged = noted ? NOTED : ((await mergeAgain(operation, root)) ?? "HEAD");
  const brought = new Set(noted ?? (await readDiff(`HEAD ${merged} --`, root)));
  const rest = [...new Set([...unstaged, ...untracked])];
  // A conflict may well end with the user's own side.
  const entries = (undo ?? "").split("\0").filter(Boolean);
  const decided = new Set(entries.map((entry) => entry.slice(entry.indexOf("\t") + 1)));
  const known = new Set([...rest, ...staged, ...unmerged, ...decided]);
  return {
    leftOut: rest.filter((path) => brought.has(path) && !unmerged.has(path)),
    foreign: staged.filter((path) => !brought.has(path) && !unmerged.has(path)),
    putBack: [...brought].filter((path) => !known.has(path)),
    spared: [...unmerged, ...decided].filter((path) => !brought.has(path)),
    joined: new Set([...brought].filter((path) => !unmerged.has(path) && !decided.has(path))),
    resolved: new Set([...decided].filter((path) => !unmerged.has(path))),
    merged,
  };
}

/** What others have changed would be taken back by the commit, and no later merge would bring it again. */
export async function listLeftOut(operation: GitOperation, root?: string): Promise<string[]> {
  const { leftOut, putBack } = await sortWaitingFiles(operation, root);
  return [...leftOut, ...putBack];
}

/** Several commits are picked or reverted, or were until the last one stopped. */
export const hasMorePicks = async (root?: string): Promise<boolean> =>
  (await runQuery('[ -e "$(git rev-parse --git-path sequencer/todo)" ]', root)) !== null;

/**
 * Shell text. Of several picked commits git takes the first one on its list for done when it goes on, also where it had
 * refused to begin with it: then HEAD is where git has stopped, and no commit is being applied. Such a one is put on the
 * list twice.
 */
export const KEEP_REFUSED = `steps=$(git rev-parse --git-path sequencer)
if [ "$(cat "$steps/abort-safety" 2>/dev/null)" = "$(git rev-parse HEAD)" ] &&
  [ "$(sed -n 1p "$steps/todo")" != "$(sed -n 2p "$steps/todo")" ] &&
  ! { git rev-parse -q --verify CHERRY_PICK_HEAD || git rev-parse -q --verify REVERT_HEAD; } >/dev/null
then sed 1p "$steps/todo" >"$steps/todo.new" && mv "$steps/todo.new" "$steps/todo"; fi`;

/** Stopped at a conflict, and not because somebody wants to change the commit that was just applied. */
const AT_CONFLICT = `dir=$(git rev-parse --git-path rebase-merge)
if [ -d "$dir" ]; then [ -e "$dir/stopped-sha" ] && [ ! -e "$dir/amend" ]; else :; fi`;

/** For a plain commit. It must neither end a merge without some of its changes nor take another's commit as the user's. */
export async function commitUnlessFalse(
  root: string | undefined,
  commit: () => Promise<GitActionResult>,
): Promise<GitActionResult> {
  const operation = await getWaitingOperation(root);
  if (!operation) return commit();
  if (operation === "rebase") {
    if ((await runQuery(AT_CONFLICT, root)) === null) return commit();
    return { ok: false, output: REBASE_COMMITS };
  }
  const leftOut = await listLeftOut(operation, root);
  if (leftOut.length === 0) {
    // Behind another commit git would never come back to it.
    if (operation !== "merge") await runAction(KEEP_REFUSED, root, { changesFiles: false });
    return commit();
  }
  const output = `This commit would end the ${operation} without some of its changes: ${leftOut.join(", ")}. Stage them, or press “Continue” to go on without.`;
  return { ok: false, output };
}
const REBASE_COMMITS =
  "A rebase is in progress. Press “Continue” instead: then the commit keeps its author and its message.";

export type PickOperation = "cherry-pick" | "revert";
/** What names the commit that is being applied. */
export const PICK_HEAD = { "cherry-pick": "CHERRY_PICK_HEAD", revert: "REVERT_HEAD" };

/** Whether a commit is being applied, and could be left out. Its conflicts may be resolved by now. */
export async function canSkip(operation: GitOperation, root?: string): Promise<boolean> {
  if (operation === "merge") return false;
  const script = operation === "rebase" ? AT_CONFLICT : `git rev-parse -q --verify ${PICK_HEAD[operation]}`;
  return (await runQuery(script, root)) !== null;
}

/** The subject of the commit that is being applied, when nothing of it is left. */
export async function readEmptyPick(operation: GitOperation, root?: string): Promise<string | null> {
  if (operation === "merge") return null;
  const state = operation === "rebase" ? "REBASE_HEAD" : PICK_HEAD[operation];
  // A rebase that was told to stop after a commit has nothing staged either.
  const isStop =
    operation === "rebase" ? '[ ! -e "$(git rev-parse --git-path rebase-merge/amend)" ] && ' : "";
  const output = await runQuery(
    `${isStop}git diff --cached --quiet HEAD -- 2>/dev/null && git log -1 --format=%s ${state} -- 2>/dev/null`,
    root,
  );
  return output === null ? null : output.trim();
}

export interface SideNames {
  ours: string;
  theirs: string;
}

/** `git am` in a terminal waits in the same place as a rebase. */
export const appliesPatches = async (root?: string): Promise<boolean> =>
  (await runQuery('[ -e "$(git rev-parse --git-path rebase-apply/applying)" ]', root)) !== null;

/** A rebase turns the sides around: "ours" is the branch that the user's commits are put on. Null where it doesn't. */
export async function getRebaseSides(root?: string): Promise<SideNames | null> {
  if (await appliesPatches(root)) return null;
  const output = await runQuery(
    `for dir in rebase-merge rebase-apply; do
  dir=$(git rev-parse --git-path $dir)
  [ -d "$dir" ] || continue
  own=$(cat "$dir/head-name")
  echo "$own"
  git for-each-ref --points-at="$(cat "$dir/onto")" --format='%(refname)' refs/heads refs/remotes | grep -vxF -- "$own"
done; exit 0`,
    root,
  );
  const [theirs, ours] = (output ?? "")
    .split("\n")
    .map((name) => name.replace(/^refs\/(?:heads|remotes)\//, ""));
  return { ours: ours || "New base", theirs: theirs?.replace(/^detached HEAD$/, "") || "Your commit" };
}
