/** For what resets all files: the user's own changes wait in a stash meanwhile, and come back if they can. */
import { abortStash, canAbortStash } from "./applyStash.ts";
import { topPath } from "./paths.ts";
import { type GitActionResult, runAction } from "./run.ts";
import { popStash } from "./stashes.ts";

const MESSAGE = "Your changes beside a rebase";

/** `names`: changed files that git knows, from the repository's top. */
export async function keepOwnChanges(
  names: readonly string[],
  root: string | undefined,
  act: () => Promise<GitActionResult>,
): Promise<GitActionResult> {
  if (names.length === 0) return act();
  const stored = await runAction(
    `index=$(git rev-parse --git-path tarnwick-own.index)
trap 'rm -f "$index"' EXIT
tree=$(export GIT_INDEX_FILE="$index"
  git read-tree HEAD && git add -A -- ${names.map((name) => topPath(name)).join(" ")} && git write-tree) &&
staged=$(git -c user.name=Tarnwick -c user.email=checkpoint@localhost commit-tree 'HEAD^{tree}' -p HEAD -m '${MESSAGE}') &&
stash=$(git -c user.name=Tarnwick -c user.email=checkpoint@localhost commit-tree "$tree" -p HEAD -p "$staged" -m '${MESSAGE}') &&
git stash store -m 'On (no branch): ${MESSAGE}' "$stash" && echo "$stash"`,
    root,
    { changesFiles: false },
  );
  if (!stored.ok) return stored;
  const id = stored.output.trim().split("\n").at(-1) ?? "";
  const result = await act();
  const back = await popStash(id, root);
  if (back.ok) return result;
  if (await canAbortStash(root)) await abortStash(root);
  return {
    ok: false,
    output: `${result.output}\nWhat you have changed beside the rebase doesn’t fit any more. It is kept under Stashes.`,
  };
}
