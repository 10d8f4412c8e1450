/** For what wants all files as they were committed: the user's own changes wait in a stash meanwhile, and come back if they can. */
import { abortStash, canAbortStash } from "./applyStash.ts";
import { topPath } from "./paths.ts";
import { type GitActionResult, runAction } from "./run.ts";
import { dropStash, popStash } from "./stashes.ts";
import type { GitOperation } from "./statusParser.ts";
import { getWaitingOperation } from "./waiting.ts";

const TRIES = 5;
/** How much of git's own words stands below the news. */
const MAX_SAID = 1500;

/** Answers the stash's id. Where another program has written into a file meanwhile, all is stored anew. */
async function store(script: string, root?: string): Promise<GitActionResult> {
  for (let left = TRIES; ; left--) {
    const { ok, output } = await runAction(script, root);
    const id = /^[0-9a-f]{40,}$/m.exec(output)?.[0];
    if (ok && id) return { ok, output: id };
    if (id) await dropStash(id, root);
    if (!id || left === 1) return { ok: false, output: output.replace(`${id}\n`, "") };
  }
}

/** `names`: changed files that git knows, from the repository's top. */
export async function keepOwnChanges(
  names: readonly string[],
  operation: GitOperation,
  root: string | undefined,
  act: () => Promise<GitActionResult>,
): Promise<GitActionResult> {
  if (names.length === 0) return act();
  const files = names.map((name) => topPath(name)).join(" ");
  const message = `Your changes beside a ${operation}`;
  // What is staged of a file isn't beside the operation: the changes begin there.
  const stored = await store(
    `cd "$(git rev-parse --show-toplevel)" || exit 1
index=$(git rev-parse --git-path tarnwick-own.index)
trap 'rm -f "$index"' EXIT
commit() { git -c user.name=Tarnwick -c user.email=checkpoint@localhost commit-tree "$@" -m '${message}'; }
cp "$(git rev-parse --git-path index)" "$index" &&
trees=$(export GIT_INDEX_FILE="$index"
  # Files in conflict have no text in the index that a tree could hold.
  git diff --name-only --diff-filter=U -z | xargs -0 -r git --literal-pathspecs reset -q -- &&
  git write-tree && git add -A -- ${files} && git write-tree) &&
tree=\${trees%%[!0-9a-f]*} &&
base=$(commit "$tree" -p HEAD) && staged=$(commit "$tree" -p "$base") &&
stash=$(commit "\${trees##*[!0-9a-f]}" -p "$base" -p "$staged") &&
git stash store -m 'On (no branch): ${message}' "$stash" && echo "$stash" || exit 1
# Unlike "restore" this refuses where a file was written since it was stored.
GIT_INDEX_FILE="$index" git read-tree -m -u "\${trees##*[!0-9a-f]}" "$tree" || exit 1
git update-index -q --refresh >/dev/null || :`,
    root,
  );
  if (!stored.ok) return stored;
  const id = stored.output;
  const result = await act();
  const isOver = (await getWaitingOperation(root)) === null;
  const back = await (isOver ? popStash(id, root) : putBack(id, files, root));
  if (back.ok) return result;
  if (isOver && (await canAbortStash(root))) await abortStash(root);
  // Below git's hints for the next conflict nobody would see it, and a long text is shown without its beginning.
  return {
    ok: false,
    output: `What you have changed beside the ${operation} doesn’t fit any more. It is kept under Stashes.\n${result.output.slice(-MAX_SAID)}`,
  };
}

/** Beside the next conflict, where git takes no stash back: all of it, or nothing. */
async function putBack(id: string, files: string, root?: string): Promise<GitActionResult> {
  const applied = await runAction(
    `cd "$(git rev-parse --show-toplevel)" && [ -z "$(git ls-files --unmerged -- ${files})" ] &&
git diff-tree -p --binary ${id}^ ${id} | git apply --whitespace=nowarn - 2>&1`,
    root,
  );
  return applied.ok ? dropStash(id, root) : applied;
}
