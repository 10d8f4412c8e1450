/** For what wants all files as they were committed: the user's own changes wait in a stash meanwhile, and come back if they can. */
import { shortList } from "../../lib/shortList.ts";
import { topPath } from "./paths.ts";
import { type GitActionResult, runAction } from "./run.ts";
import { dropStash } from "./stashes.ts";
import type { GitOperation } from "./statusParser.ts";
import { MERGE_APART } from "./waiting.ts";

const TRIES = 5;
/** How much of git's own words stands below the news. */
const MAX_SAID = 1500;

/** Answers the stash's id. Where another program has written into a file meanwhile, all is stored anew. */
async function store(script: string, root?: string): Promise<GitActionResult> {
  for (let left = TRIES; ; left--) {
    const { ok, output } = await runAction(script, root, { keepsFiles: true });
    const id = /^[0-9a-f]{40,}$/m.exec(output)?.[0];
    if (ok && id) return { ok, output: id };
    if (id) await dropStash(id, root);
    if (!id || left === 1) return { ok: false, output: output.replace(`${id}\n`, "") };
  }
}

const pathsOf = (names: readonly string[]) => names.map((name) => topPath(name)).join(" ");

/** Shell text: an index of its own, $index, to begin with as git's, but without what is in conflict. A tree can't hold that. */
const INDEX_APART = `cd "$(git rev-parse --show-toplevel)" || exit 1
index=$(git rev-parse --git-path tarnwick-own.index)
trap 'rm -f "$index"' EXIT
cp "$(git rev-parse --git-path index)" "$index" && (
  export GIT_INDEX_FILE="$index"
  git diff --name-only --diff-filter=U -z | xargs -0 -r git --literal-pathspecs reset -q --
) || exit 1`;

/** Shell text: `commit <tree> -p <parent>…` and `keep <commit>`, which puts it among the stashes and prints its id. */
const storeAs = (message: string) => `commit() {
  git -c user.name=Tarnwick -c user.email=checkpoint@localhost commit-tree "$@" -m '${message}'
}
keep() { git stash store -m 'On (no branch): ${message}' "$1" && echo "$1"; }`;

/** Shell text: the tree $own, in which the stash has changed these files only. */
const takeFrom = (id: string, names: readonly string[]) => `own=$(export GIT_INDEX_FILE="$index.own"
  trap 'rm -f "$GIT_INDEX_FILE"' EXIT
  git read-tree ${id}^ && git reset -q ${id} -- ${pathsOf(names)} && git write-tree) || exit 1`;

/** Joins the stash's changes in these files with the present texts, and answers which of the files don't fit. */
async function bringBack(id: string, names: readonly string[], root?: string): Promise<readonly string[]> {
  const { ok } = await runAction(
    `${INDEX_APART}
# Own lines in a file in conflict would pass for a part of the solution.
[ -z "$(git ls-files --unmerged -- ${pathsOf(names)})" ] || exit 1
${takeFrom(id, names)}
now=$(GIT_INDEX_FILE="$index" git write-tree) &&
merged=$(from=${id}^ ours=$now to=$own
  ${MERGE_APART} && git write-tree) || exit 1
GIT_INDEX_FILE="$index" git update-index -q --refresh >/dev/null
# This refuses where a file was written meanwhile.
GIT_INDEX_FILE="$index" git read-tree -m -u "$now" "$merged"`,
    root,
  );
  if (ok) return [];
  if (names.length === 1) return names;
  const half = Math.ceil(names.length / 2);
  const first = await bringBack(id, names.slice(0, half), root);
  return [...first, ...(await bringBack(id, names.slice(half), root))];
}

/** `names`: changed files that git knows, from the repository's top. */
export async function keepOwnChanges(
  names: readonly string[],
  operation: GitOperation,
  root: string | undefined,
  act: () => Promise<GitActionResult>,
): Promise<GitActionResult> {
  if (names.length === 0) return act();
  const storing = storeAs(`Your changes beside a ${operation}`);
  // What is staged of a file isn't beside the operation: the changes begin there.
  const stored = await store(
    `${INDEX_APART}
${storing}
trees=$(export GIT_INDEX_FILE="$index"
  git write-tree && git add -A -- ${pathsOf(names)} && git write-tree) &&
tree=\${trees%%[!0-9a-f]*} &&
base=$(commit "$tree" -p HEAD) && staged=$(commit "$tree" -p "$base") &&
stash=$(commit "\${trees##*[!0-9a-f]}" -p "$base" -p "$staged") && keep "$stash" || exit 1
# Unlike "restore" this refuses where a file was written since it was stored.
GIT_INDEX_FILE="$index" git read-tree -m -u "\${trees##*[!0-9a-f]}" "$tree" || exit 1
git update-index -q --refresh >/dev/null || :`,
    root,
  );
  if (!stored.ok) return stored;
  const id = stored.output;
  const result = await act();
  const left = await bringBack(id, names, root);
  if (left.length < names.length) {
    const kept = left.length > 0 ? await keepOnly(id, left, storing, root) : { ok: true };
    if (kept.ok) await dropStash(id, root);
  }
  if (left.length === 0) return result;
  // Below git's hints for the next conflict nobody would see it, and a long text is shown without its beginning.
  return {
    ok: false,
    output: `What you have changed in ${shortList(left)} beside the ${operation} doesn’t fit any more. It is kept under Stashes.\n${result.output.slice(-MAX_SAID)}`,
  };
}

/** A stash of these files alone. */
const keepOnly = (id: string, names: readonly string[], storing: string, root?: string) =>
  runAction(
    `${INDEX_APART}
${storing}
${takeFrom(id, names)}
stash=$(commit "$own" -p ${id}^ -p ${id}^2) && keep "$stash"`,
    root,
  );
