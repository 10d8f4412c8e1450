/** A merge, rebase or the like that waits for the user. Many of git's commands would forget it without a word. */
import { changedPath } from "./paths.ts";
import { type GitActionResult, readGit, runQuery } from "./run.ts";
import { type GitOperation, parseOperation } from "./statusParser.ts";
import { OPERATION_SCRIPT } from "./statusScript.ts";

export const getWaitingOperation = async (root?: string): Promise<GitOperation | null> =>
  parseOperation((await runQuery(OPERATION_SCRIPT, root)) ?? "");

/** For what would end the operation by the way, or put its changes where they don't belong. */
export async function unlessWaiting(
  root: string | undefined,
  action: () => Promise<GitActionResult>,
): Promise<GitActionResult> {
  const operation = await getWaitingOperation(root);
  if (!operation) return action();
  return { ok: false, output: `A ${operation} is in progress. Continue or abort it first.` };
}

/** What the operation brings, as commits to compare. */
const BROUGHT: Record<GitOperation, string> = {
  merge: "HEAD...MERGE_HEAD",
  rebase: "REBASE_HEAD^!",
  "cherry-pick": "CHERRY_PICK_HEAD^!",
  revert: "REVERT_HEAD^!",
};

const readPaths = async (args: string, root?: string) =>
  ((await readGit(`diff --name-only --relative -z ${args}`, root)) ?? "").split("\0").filter(Boolean);

/** Files that the operation is about and whose changes aren't staged: it would go on without them. */
export async function listLeftOut(operation: GitOperation, root?: string): Promise<string[]> {
  const [brought, unstaged] = await Promise.all([
    readPaths(`--no-renames ${BROUGHT[operation]}`, root),
    readPaths("", root),
  ]);
  return unstaged.filter((path) => brought.includes(path)).map(changedPath);
}

/** The subject of the commit that is being applied, when nothing of it is left. */
export async function readEmptyPick(operation: GitOperation, root?: string): Promise<string | null> {
  if (operation === "merge") return null;
  const state = { rebase: "REBASE_HEAD", "cherry-pick": "CHERRY_PICK_HEAD", revert: "REVERT_HEAD" }[
    operation
  ];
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

/** A rebase turns the sides around: "ours" is the branch that the user's commits are put on. */
export async function getRebaseSides(root?: string): Promise<SideNames> {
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
