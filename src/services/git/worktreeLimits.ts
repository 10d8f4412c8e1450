/** Worktrees of agents take room: the oldest make way for new ones, as far as nothing is lost with them. */
import { AGENT_WORKTREES } from "../../lib/agentWorktrees.ts";
import { joinPath } from "../../lib/paths.ts";
import { loadSettings } from "../settings/appSettings.ts";
import { type GitActionResult, runQuery } from "./run.ts";
import { ALL_SEEING_GIT, noteBranch, takeAway } from "./worktrees.ts";

export interface AgentWorktree {
  path: string;
  bytes: number;
  /** The worktree is so new that its agent may not have started yet. */
  isFresh: boolean;
}

const FRESH_MINUTES = 10;
const GB = 1024 ** 3;

/** Their names hold no signs that mean something to the shell. */
const LIST_SCRIPT = `for file in $(ls -tr -d ${AGENT_WORKTREES}/*/.git 2>/dev/null); do
  folder=\${file%/.git}
  fresh=$(find "$file" -mmin -${FRESH_MINUTES})
  printf '%s\\t%s\\t%s\\n' "$(du -sk "$folder" | cut -f 1)" "\${fresh:+fresh}" "$folder"
done`;

/** Oldest first. */
export async function listAgentWorktrees(root: string): Promise<AgentWorktree[]> {
  const lines = ((await runQuery(LIST_SCRIPT, root)) ?? "").split("\n").filter(Boolean);
  return lines.map((line) => {
    const [size, fresh, folder = ""] = line.split("\t");
    return { path: joinPath(root, folder), bytes: Number(size) * 1024, isFresh: fresh !== "" };
  });
}

/** Only when all that was done there is committed, on a branch. */
export const removeAgentWorktree = (
  path: string,
  root: string,
  isInUse: () => boolean | Promise<boolean> = () => false,
): Promise<GitActionResult> =>
  takeAway(
    path,
    root,
    `changes=$(${ALL_SEEING_GIT} -C "$worktree" status --porcelain 2>&1) || { echo "$changes"; exit 1; }
[ -z "$changes" ] || { echo "There are changes in it that aren't committed."; exit 1; }
head=$(git -C "$worktree" rev-parse HEAD) || exit 1
[ -n "$(git for-each-ref --count=1 --contains "$head" refs/heads)" ] || { echo "Its commits are on no branch."; exit 1; }
${noteBranch(path)}
remove`,
    isInUse,
  );

/** Keeps to the limits of the settings, but for worktrees that are in use or hold what is nowhere else. */
export async function pruneAgentWorktrees(
  root: string,
  isInUse: (path: string) => Promise<boolean>,
): Promise<void> {
  const { maxWorktrees, maxWorktreeSizeGb } = loadSettings();
  const worktrees = await listAgentWorktrees(root);
  let count = worktrees.length;
  let bytes = worktrees.reduce((sum, worktree) => sum + worktree.bytes, 0);
  for (const worktree of worktrees) {
    if (count <= maxWorktrees && bytes <= maxWorktreeSizeGb * GB) return;
    if (worktree.isFresh) continue;
    const { ok } = await removeAgentWorktree(worktree.path, root, () => isInUse(worktree.path));
    if (!ok) continue;
    count -= 1;
    bytes -= worktree.bytes;
  }
}
