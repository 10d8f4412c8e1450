import { appendLineScript } from "./gitignore.ts";
import { type GitActionResult, quoteShellArg, readGit, runAction } from "./run.ts";

export interface WorktreeEntry {
  path: string;
  /** "(detached)" when none is checked out. */
  branch: string;
  /** First 8 characters of the commit id. */
  head: string;
  isMain: boolean;
}

const WORKTREES = ".tarnwick/worktrees";

/** A second checkout on a branch of its own, in which an agent works without touching the user's files. */
export async function createAgentWorktree(
  name: string,
  base = "HEAD",
  root?: string,
): Promise<GitActionResult & { path?: string }> {
  const safeName = name.replace(/[^A-Za-z0-9._-]/g, "-");
  const path = `${WORKTREES}/${safeName}`;
  // Without the exclude rule, "add all" would commit the worktree as a broken submodule.
  const result = await runAction(
    `mkdir -p ${WORKTREES} && common=$(git rev-parse --git-common-dir) && mkdir -p "$common/info" &&
{ grep -qxF '**/${WORKTREES}/' "$common/info/exclude" 2>/dev/null || ${appendLineScript(`**/${WORKTREES}/`, '"$common/info/exclude"')}; } &&
git worktree add -b ${quoteShellArg(`agent/${safeName}`)} ${quoteShellArg(path)} ${quoteShellArg(base)} 2>&1`,
    root,
  );
  return result.ok ? { ...result, path } : result;
}

export async function listWorktrees(root?: string): Promise<WorktreeEntry[]> {
  return parseWorktrees((await readGit("worktree list --porcelain", root)) ?? "");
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
