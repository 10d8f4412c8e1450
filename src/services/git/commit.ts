import { quotePath } from "./paths.ts";
import {
  type GitActionResult,
  quoteShellArg,
  readGit,
  runAction,
  runGit,
  runGitOnRef,
  runScript,
  toActionResult,
} from "./run.ts";

const REFUSED = 3;

/**
 * Commits everything. A repository in the home folder or in "/" is refused, however it came about: `refused`
 * then tells callers not to commit by other means.
 */
export async function commitAll(
  message: string,
  root?: string,
): Promise<GitActionResult & { refused?: boolean }> {
  const result = await runScript(
    `top=$(git rev-parse --show-toplevel 2>/dev/null)
if [ "$top" = "$HOME" ] || [ "$top" = "/" ]; then
  echo "Refusing to 'git add -A': this repo's root is $top, which would stage unrelated files. Re-initialise git inside the project folder first." >&2
  exit ${REFUSED}
fi
git add -A && git commit -m ${quoteShellArg(message)} 2>&1`,
    root,
  );
  return { ...toActionResult(result), ...(result.code === REFUSED && { refused: true }) };
}

export const commitStaged = (message: string, root?: string): Promise<GitActionResult> =>
  runGit(`commit -m ${quoteShellArg(message)}`, root);

/** As much of a list as one command line surely takes. */
const PATHS_AT_ONCE = 500;

/** Commits these files as they are on disk, and nothing else, whatever is staged beside them. */
export async function commitFiles(
  message: string,
  paths: readonly string[],
  root?: string,
): Promise<GitActionResult> {
  const dir = (await readGit("rev-parse --absolute-git-dir", root))?.trim();
  if (!dir) return { ok: false, output: "This folder has no git repository." };
  const list = quoteShellArg(`${dir}/tarnwick-commit-${Date.now()}-${Math.random().toString(36).slice(2)}`);
  for (let index = 0; index < paths.length; index += PATHS_AT_ONCE) {
    const names = paths.slice(index, index + PATHS_AT_ONCE).map(quotePath);
    const noted = await runAction(`printf '%s\\0' ${names.join(" ")} >>${list}`, root);
    if (!noted.ok) return noted;
  }
  const from = '--pathspec-from-file="$list" --pathspec-file-nul';
  // `git add` refuses files whose deletion is staged already.
  return runAction(
    `list=${list}
trap 'rm -f "$list"' EXIT
git update-index --add --remove --replace -z --stdin <"$list" 2>&1 &&
  git --literal-pathspecs commit ${from} -m ${quoteShellArg(message)} 2>&1 && exit
git --literal-pathspecs reset -q ${from}
exit 1`,
    root,
  );
}

export interface CommitOptions {
  amend?: boolean;
  signoff?: boolean;
  /** Skips the repository's own commit hooks. */
  noVerify?: boolean;
}

/** Without a message an amended commit keeps its own. */
export function commitWithOptions(
  message: string,
  { amend, signoff, noVerify }: CommitOptions,
  root?: string,
): Promise<GitActionResult> {
  const flags = [amend && "--amend", signoff && "--signoff", noVerify && "--no-verify"].filter(Boolean);
  const words = amend && !message.trim() ? "--no-edit" : `-m ${quoteShellArg(message)}`;
  return runGit(["commit", ...flags, words].join(" "), root);
}

export const undoLastCommit = (root?: string): Promise<GitActionResult> =>
  runGit("reset --soft HEAD~1", root);
export const cherryPick = (sha: string, root?: string): Promise<GitActionResult> =>
  runGitOnRef("cherry-pick", sha, root);
export const revertCommit = (sha: string, root?: string): Promise<GitActionResult> =>
  runGitOnRef("revert --no-edit", sha, root);
export const resetTo = (
  mode: "soft" | "mixed" | "hard",
  ref = "HEAD",
  root?: string,
): Promise<GitActionResult> => runGitOnRef(`reset --${mode}`, ref, root);
