/**
 * Brings a stash back. git itself leaves things half done: new files stay where it has refused the others, and from a
 * conflict no way leads back. So what was there before is noted, in the folder where git keeps its own state.
 */

import { unquotePath } from "../../lib/gitNames.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { quotePath } from "./paths.ts";
import { ENGLISH_GIT, type GitActionResult, readGit, runAction, runGitOnTopPaths, runQuery } from "./run.ts";
import { SECTION } from "./statusScript.ts";

const FIND_NOTE = `cd "$(git rev-parse --show-toplevel)" || exit 1
note=$(git rev-parse --git-path tarnwick-stash)`;

/** Deletes the files that came with $new, but for those that were changed since. */
const TAKE_NEW_FILES_AWAY = `if [ "$new" ]; then (
  export GIT_INDEX_FILE="$note.index"
  git read-tree "$new" && git update-index -q --refresh >/dev/null
  git diff-files --name-only -z | git update-index -z --force-remove --stdin
  git rm -rqf --ignore-unmatch -- .
  rm -f "$GIT_INDEX_FILE"
) fi`;

/** `ref`: its place in the list. */
export function bringStashBack(
  command: "pop" | "apply",
  ref: string,
  root?: string,
): Promise<GitActionResult> {
  return runAction(
    `${FIND_NOTE}
ref=${quoteShellArg(ref)}
stash=$(git rev-parse --verify "$ref") || exit 1
new=$(git rev-parse -q --verify "$stash^3")
[ -z "$new" ] || there=$(git ls-tree -r -z --name-only "$new" | xargs -0 sh -c 'for name; do
  if [ -e "$name" ] || [ -L "$name" ]; then printf "\\n%s" "$name"; fi
done' sh)
if [ "$there" ]; then
  echo "The stash brings new files that exist here already, so nothing was changed:$there"
  exit 1
fi
before=$(git write-tree 2>/dev/null)
deleted=$(git -c core.quotePath=true ls-files --deleted)
own=$(git -c core.quotePath=true diff --name-only --no-renames --diff-filter=d)
${ENGLISH_GIT} stash ${command} "$ref" 2>&1 && exit
[ "$before" ] || exit 1
if [ "$(git ls-files --unmerged)" ]; then
  {
    printf '%s\\036' "$before $stash" "$(git ls-files --unmerged)" "$deleted"
    git -c core.quotePath=true diff --cached --name-only --no-renames "$before" --
    printf '\\036%s' "$own"
  } >"$note"
else
  ${TAKE_NEW_FILES_AWAY}
fi
exit 1`,
    root,
  );
}

interface StashConflict {
  /** The tree that was staged before. */
  before: string;
  stash: string;
  /** What the stash has changed, from the repository's top. */
  files: string[];
  /** What the user had deleted and not staged. */
  deleted: string[];
  /** What else wasn't staged. git brings no stash back where it would have to write into these. */
  own: string[];
}

const namesIn = (lines: string) => lines.split("\n").filter(Boolean).map(unquotePath);

/** The stash that brought the present conflicts; null when they came in another way. */
async function readStashConflict(root?: string): Promise<StashConflict | null> {
  const output = await runQuery(
    `${FIND_NOTE}
cat "$note" 2>/dev/null || exit 1
printf '\\036'
git ls-files --unmerged
printf '\\036'
git log -g --format=%H refs/stash -- 2>/dev/null; :`,
    root,
  );
  const parts = (output ?? "").split(SECTION);
  const [unmerged = "", stashes = ""] = parts.splice(-2);
  const [ids = "", noted = "", deleted = "", files = "", own = ""] = parts;
  const [before = "", stash = ""] = ids.split(" ");
  const known = new Set(noted.split("\n"));
  const left = unmerged.split("\n").filter(Boolean);
  const isStill = left.length > 0 && left.every((line) => known.has(line)) && stashes.includes(stash);
  if (!before || !stash || !isStill) return null;
  return { before, stash, files: namesIn(files), deleted: namesIn(deleted), own: namesIn(own) };
}

export const canAbortStash = async (root?: string): Promise<boolean> =>
  (await readStashConflict(root)) !== null;

/** All files that the stash has changed become what they were before it. It stays in the list. */
export async function abortStash(root?: string): Promise<GitActionResult> {
  const conflict = await readStashConflict(root);
  if (!conflict) return { ok: false, output: "These conflicts came from no stash that could be taken back." };
  const { before, stash, files, deleted, own } = conflict;
  const there = new Set(
    namesIn(
      (await readGit(`-c core.quotePath=true ls-tree -r --full-tree --name-only ${before}`, root)) ?? "",
    ),
  );
  const steps: [string, string[]][] = [
    ["rm -qf --ignore-unmatch", files.filter((name) => !there.has(name))],
    [`restore --source=${before} --staged`, files.filter((name) => there.has(name))],
    ["restore", files.filter((name) => there.has(name) && !own.includes(name))],
  ];
  for (const [command, names] of steps) {
    const result = await runGitOnTopPaths(command, names, root);
    if (!result.ok) return result;
  }
  const gone = deleted.filter((name) => files.includes(name)).map(quotePath);
  return runAction(
    `${FIND_NOTE}
${gone.length > 0 ? `rm -f -- ${gone.join(" ")}` : ""}
new=$(git rev-parse -q --verify ${stash}^3)
${TAKE_NEW_FILES_AWAY}
rm -f "$note"`,
    root,
  );
}
