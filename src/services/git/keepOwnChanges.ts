/** For what wants all files as they were committed: the user's own changes wait in a stash meanwhile, and come back if they can. */
import { abortStash, canAbortStash } from "./applyStash.ts";
import { topPath } from "./paths.ts";
import { type GitActionResult, runAction } from "./run.ts";
import { dropStash, popStash } from "./stashes.ts";
import { getWaitingOperation } from "./waiting.ts";

const MESSAGE = "Your changes beside a rebase";
const KEPT = "What you have changed beside the rebase doesn’t fit any more. It is kept under Stashes.";

/** `names`: changed files that git knows, from the repository's top. */
export async function keepOwnChanges(
  names: readonly string[],
  root: string | undefined,
  act: () => Promise<GitActionResult>,
): Promise<GitActionResult> {
  if (names.length === 0) return act();
  const files = names.map((name) => topPath(name)).join(" ");
  // What is staged of a file isn't beside the rebase: the changes begin there.
  const stored = await runAction(
    `index=$(git rev-parse --git-path tarnwick-own.index)
trap 'rm -f "$index"' EXIT
commit() { git -c user.name=Tarnwick -c user.email=checkpoint@localhost commit-tree "$@" -m '${MESSAGE}'; }
staged=$(git ls-files --stage --full-name -- ${files}) &&
trees=$(export GIT_INDEX_FILE="$index"
  git read-tree HEAD && echo "$staged" | git update-index --index-info && git write-tree &&
  git add -A -- ${files} && git write-tree) &&
tree=\${trees%%[!0-9a-f]*} &&
base=$(commit "$tree" -p HEAD) && staged=$(commit "$tree" -p "$base") &&
stash=$(commit "\${trees##*[!0-9a-f]}" -p "$base" -p "$staged") &&
git stash store -m 'On (no branch): ${MESSAGE}' "$stash" && echo "$stash" && git restore --worktree -- ${files}`,
    root,
  );
  if (!stored.ok) return stored;
  const id = stored.output.trim().split("\n").at(-1) ?? "";
  const result = await act();
  const isOver = (await getWaitingOperation(root)) === null;
  const back = await (isOver ? popStash(id, root) : putBack(id, files, root));
  if (back.ok) return result;
  if (isOver && (await canAbortStash(root))) await abortStash(root);
  return {
    ok: false,
    output: `${result.output}\n${KEPT}`,
  };
}

/** Beside the next conflict, where git takes no stash back: files that no commit has changed since. */
async function putBack(id: string, files: string, root?: string): Promise<GitActionResult> {
  const restored = await runAction(
    `git diff --cached --quiet ${id}^ -- ${files} && git restore --source=${id} --worktree -- ${files} 2>&1`,
    root,
  );
  return restored.ok ? dropStash(id, root) : restored;
}
