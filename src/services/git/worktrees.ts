import { AGENT_WORKTREES, agentWorktreeOf, projectOf } from "../../lib/agentWorktrees.ts";
import { addressBeside, pathOnHost } from "../../lib/folderAddress.ts";
import { createListeners } from "../../lib/listeners.ts";
import { lastSegment } from "../../lib/paths.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { createTurns } from "../../lib/turns.ts";
import { getWorkspaceRoot } from "../workspace/root.ts";
import { appendLineScript } from "./gitignore.ts";
import { type GitActionResult, readGit, runAction, runQuery } from "./run.ts";
import { REFUSE_WHILE_WAITING } from "./waiting.ts";

export interface WorktreeEntry {
  path: string;
  /** "(detached)" when none is checked out. */
  branch: string;
  /** First 8 characters of the commit id. */
  head: string;
  isMain: boolean;
}

/** Shell text. Behind "add" only a hook can fail: the checkout in "place" is there, and is all that is asked for. */
const ADD_WORKTREE = `add() {
  fresh=$([ -e "$place/.git" ] || echo yes)
  git worktree add "$@" 2>&1 || { [ "$fresh" ] && [ -e "$place/.git" ]; }
}`;

/**
 * A second checkout on a branch of its own, in which an agent works without touching the user's files. Its path begins
 * at the project, also where another agent's checkout is open: inside that one it would go with it. Where a folder
 * inside of the repository is open, the agent begins in that one's copy.
 */
export async function createAgentWorktree(
  name: string,
  base = "HEAD",
  root?: string,
): Promise<GitActionResult & { path?: string }> {
  const safeName = name.replace(/[^A-Za-z0-9._-]/g, "-");
  const path = `${AGENT_WORKTREES}/${safeName}`;
  const project = quoteShellArg(pathOnHost(projectOf(root || getWorkspaceRoot())) || ".");
  // Without the exclude rule, "add all" would commit the worktree as a broken submodule.
  const result = await runAction(
    `${ADD_WORKTREE}
place=${project}/${quoteShellArg(path)}
mkdir -p ${project}/${AGENT_WORKTREES} && common=$(git rev-parse --git-common-dir) && mkdir -p "$common/info" &&
# For other programs than git. It must name the folder: one within, for all files, would hide them from those who work there.
ignored=${project}/.tarnwick/.gitignore && { [ -e "$ignored" ] || printf '%s\\n' worktrees/ .gitignore >"$ignored"; } &&
{ grep -qxF '**/${AGENT_WORKTREES}/' "$common/info/exclude" 2>/dev/null || ${appendLineScript(`**/${AGENT_WORKTREES}/`, '"$common/info/exclude"')}; } &&
add -b ${quoteShellArg(`agent/${safeName}`)} "$place" ${quoteShellArg(base)} || exit 1
inside=$(git rev-parse --show-prefix)
# What was never committed isn't in the copy.
[ ! -d "$place/$inside" ] || echo "inside:$inside"`,
    root,
  );
  const inside = /^inside:(.*)\/$/m.exec(result.output)?.[1];
  return result.ok ? { ...result, path: inside ? `${path}/${inside}` : path } : result;
}

/** The user may have git pass over new files, which is much of what an agent makes. */
export const ALL_SEEING_GIT = "git -c status.showUntrackedFiles=normal";

/** What an agent's worktree was on last. The first branch is named after it, but user and agent may choose others. */
const nameOf = (worktree: string) => lastSegment(agentWorktreeOf(worktree) ?? worktree);
const noteOf = (worktree: string) => quoteShellArg(`refs/tarnwick/worktrees/${nameOf(worktree)}`);

/** Shell text. A checkout that is on no branch keeps the one that it was on before. */
export const noteBranch = (worktree: string): string =>
  `if branch=$(git -C ${quoteShellArg(pathOnHost(worktree))} symbolic-ref -q HEAD); then
  git symbolic-ref ${noteOf(worktree)} "$branch"
fi`;

const branchOf = (worktree: string) => quoteShellArg(`agent/${nameOf(worktree)}`);
/** Shell text that sets "branch". */
const findBranch = (worktree: string) =>
  `branch=$(git symbolic-ref -q ${noteOf(worktree)}) && git show-ref -q --verify "$branch" || branch=refs/heads/${branchOf(worktree)}
branch=\${branch#refs/heads/}`;

/** Where the work of an agent belongs, also while its worktree is on no branch. */
export const agentBranch = async (worktree: string): Promise<string> =>
  ((await runQuery(`${findBranch(worktree)}; echo "$branch"`, worktree)) ?? "").trim();

/** By repository. Worktrees go and come back one after the other: two steps at once would leave a broken one. */
const inTurn = createTurns();

/** Shell text. Git doesn't see what others have inside, and would delete it. */
const REFUSE_OTHERS_INSIDE = `top=$(git -C "$worktree" rev-parse --show-toplevel) || exit 1
inside=$(git worktree list --porcelain | sed -n 's/^worktree //p' | while IFS= read -r other; do
  case "$other" in "$top"/*) [ ! -e "$other" ] || echo "$other" ;; esac
done)
[ -z "$inside" ] || { echo "There are other worktrees in it: $inside"; exit 1; }`;

/** Shell text. No commit holds a merge that isn't finished, and none brings it back. */
const REFUSE_UNFINISHED = `(
cd "$worktree" || exit 1
${REFUSE_WHILE_WAITING}
) || exit 1`;

/**
 * Shell text. Files that git ignores by themselves, such as keys and local databases, are nowhere else: they wait beside
 * the folder. Ignored folders hold what an installation or a build makes again.
 */
const IGNORED_FILES = `move() {
  (cd "$1" && xargs -0 sh -c 'for file; do
    case $file in */) continue ;; esac
    target=$0/$file
    mkdir -p "\${target%/*}" && mv -f "./$file" "$target" || exit 255
  done' "$2")
}
set_ignored_aside() {
  git -C "$worktree" ls-files -oiz --exclude-standard --directory | move "$worktree" "$worktree.ignored"
}
put_ignored_back() {
  [ ! -d "$worktree.ignored" ] || {
    (cd "$worktree.ignored" && find . ! -type d -print0) | move "$worktree.ignored" "$worktree" &&
    rm -r "$worktree.ignored"
  }
}`;

/** Shell text. Who ends in the middle of it, or may not delete a file, leaves a part of the checkout. */
const REMOVE_WORKTREE = `${IGNORED_FILES}
remove() {
  leaving=$(git -C "$worktree" rev-parse --git-path tarnwick-leaving)
  touch "$leaving"
  set_ignored_aside 2>&1 && ${ALL_SEEING_GIT} worktree remove "$worktree" 2>&1 || {
    put_ignored_back
    rm -f "$leaving"
    return 1
  }
}`;
/** Shell text: whether the checkout is whole. */
const IS_WHOLE = `{ [ -d "$worktree/.git" ] || (
  cd "$worktree" && [ -f .git ] && cd "$(sed 's/^gitdir: //' .git)" && [ ! -e tarnwick-leaving ]
) 2>/dev/null; }`;

const removals = createListeners<string>();
/** Hears the path of each agent's worktree that was taken away. It may come back, as a new folder. */
export const onWorktreeRemoved = removals.add;

/** The script finds the path in "worktree". `isInUse` is asked when nothing else can bring it back any more. */
export const takeAway = (
  path: string,
  root: string,
  script: string,
  isInUse: () => boolean | Promise<boolean>,
): Promise<GitActionResult> =>
  inTurn(root, async () => {
    if (agentWorktreeOf(getWorkspaceRoot()) === path)
      return { ok: false, output: "It is the folder that is open." };
    if (await isInUse()) return { ok: false, output: "Something is at work in it." };
    const start = `worktree=${quoteShellArg(pathOnHost(path))}\n[ -e "$worktree/.git" ] || exit 0`;
    const refusals = `${REFUSE_OTHERS_INSIDE}\n${REFUSE_UNFINISHED}`;
    const result = await runAction(`${start}\n${refusals}\n${REMOVE_WORKTREE}\n${script}`, root);
    if (result.ok) removals.notify(path);
    return result;
  });

const KEPT = "Uncommitted work of an agent, kept by Tarnwick";

/**
 * Takes a worktree away whose session is put away, and its branch when nothing came of it. What wasn't committed
 * waits in a commit on the branch.
 */
export const shelveWorktree = (
  path: string,
  root: string,
  isInUse: () => boolean,
): Promise<GitActionResult> =>
  takeAway(
    path,
    root,
    `kept=
if [ -n "$(${ALL_SEEING_GIT} -C "$worktree" status --porcelain)" ]; then
  [ "$(git -C "$worktree" branch --show-current)" = ${branchOf(path)} ] || exit 1
  git -C "$worktree" add -A && git -C "$worktree" -c user.name=Tarnwick -c user.email=checkpoint@localhost \
    -c commit.gpgSign=false commit --no-verify -qm ${quoteShellArg(KEPT)} || exit 1
  kept=1
fi
# After its branch went to the user's checkout, further commits may be on none.
[ -n "$(git for-each-ref --count=1 --contains "$(git -C "$worktree" rev-parse HEAD)" refs/heads)" ] || exit 1
${noteBranch(path)}
if ! remove; then
  # Git refuses where there are repositories inside.
  [ -z "$kept" ] || git -C "$worktree" reset -q HEAD~1
  exit 1
fi
git branch -d ${branchOf(path)} 2>&1 || :`,
    isInUse,
  );

/**
 * The session is wanted again: the folder is as it was, but for ignored folders. A program that went on there, such as
 * a development server, may have made the folder anew: what it wrote stays. Without a checkout of its own, all that
 * git does there would happen to the user's.
 */
export const unshelveWorktree = (path: string, root: string): Promise<GitActionResult> =>
  inTurn(root, () =>
    runAction(
      `worktree=${quoteShellArg(pathOnHost(path))}
${IS_WHOLE} && exit 0
rm -f "$worktree/.git"
${ADD_WORKTREE}
${IGNORED_FILES}
${findBranch(path)}
git worktree prune
place=$worktree; files=--checkout
[ ! -d "$worktree" ] || { place=$worktree.new; files=--no-checkout; }
if git show-ref -q --verify "refs/heads/$branch"; then
  # The user may have it checked out.
  add $files "$place" "$branch" || add $files --detach "$place" "refs/heads/$branch"
else add $files -b "$branch" "$place"; fi || exit 1
if [ "$place" != "$worktree" ]; then
  mv "$place/.git" "$worktree/.git" && rmdir "$place" && git worktree repair "$worktree" 2>&1 &&
  git -C "$worktree" reset -q &&
  git -C "$worktree" ls-files -dz | git -C "$worktree" checkout-index -qz --stdin || exit 1
fi
[ "$(git -C "$worktree" log -1 --format=%s)" != ${quoteShellArg(KEPT)} ] || git -C "$worktree" reset -q HEAD~1 2>&1 || exit 1
put_ignored_back 2>&1`,
      root,
    ),
  );

export async function listWorktrees(root?: string): Promise<WorktreeEntry[]> {
  const listed = parseWorktrees((await readGit("worktree list --porcelain", root)) ?? "");
  const at = root || getWorkspaceRoot();
  return listed.map((worktree) => ({ ...worktree, path: addressBeside(at, worktree.path) }));
}

/** Blocks of "<key> <value>" lines, one for each worktree. */
function parseWorktrees(output: string): WorktreeEntry[] {
  return output
    .split("\n\n")
    .map(
      (block) =>
        new Map(block.split("\n").map((line) => [line.split(" ", 1)[0], line.slice(line.indexOf(" ") + 1)])),
    )
    .filter((fields) => fields.get("worktree"))
    .map((fields, index) => ({
      path: fields.get("worktree")?.trim() ?? "",
      branch: fields.get("branch")?.trim().replace("refs/heads/", "") || "(detached)",
      head: fields.get("HEAD")?.slice(0, 8) ?? "",
      isMain: index === 0,
    }));
}
