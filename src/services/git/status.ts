import { baseName } from "../../lib/paths.ts";
import { readGit, runQuery } from "./run.ts";
import {
  type GitStatus,
  type LineCounts,
  NOT_A_REPOSITORY,
  parseNumstat,
  parseOperation,
  parseStatus,
} from "./statusParser.ts";

export {
  type FileChange,
  type GitOperation,
  type GitStatus,
  type LineCounts,
  parseStatusCode,
} from "./statusParser.ts";

const SECTION = "\x1e";
const MAX_COUNTED_FILES = 300;
const MAX_COUNTED_BYTES = 256 * 1024;

/** Prints the prefix of the root in its repository, and the operation that waits to be continued. */
const FOLDER_SCRIPT = `git rev-parse --git-dir --show-prefix 2>/dev/null | {
  read -r dir; read -r prefix
  echo "$prefix"
  if [ -d "$dir/rebase-merge" ] || [ -d "$dir/rebase-apply" ]; then echo rebase
  elif [ -f "$dir/MERGE_HEAD" ]; then echo merge
  elif [ -f "$dir/CHERRY_PICK_HEAD" ]; then echo cherry-pick
  elif [ -f "$dir/REVERT_HEAD" ]; then echo revert
  else echo; fi
}`;

const NUMSTAT = "diff --numstat -z HEAD";

/**
 * Lines of the untracked files in $status, one "<count>\\t./<name>" each; names come as git quotes them.
 * Large files, and those with bytes beyond ASCII text, count 0.
 */
const COUNT_UNTRACKED_SCRIPT = `
names=; count=0; set -f; IFS='
'
for line in $status; do
  case $line in
    '?? '*/ | '?? '*'/"') continue ;;
    '?? "'*) name=\${line#????}; name=\${name%?} ;;
    '?? '*) name=\${line#???} ;;
    *) continue ;;
  esac
  case $name in *\\\\*)
    while :; do case $name in *'\\"'*) name=\${name%%'\\"'*}'\\0042'\${name#*'\\"'} ;; *) break ;; esac; done
    name=$(printf %b "$name") ;;
  esac
  names="$names
./$name"
  count=$((count + 1)); [ $count -lt ${MAX_COUNTED_FILES} ] || break
done
set -- $names
[ $# = 0 ] || { printf '0\\t%s\\n' "$@"; LC_ALL=C find -L "$@" -prune -type f -size -${MAX_COUNTED_BYTES + 1}c -exec awk '
  FNR == 1 { text = 1 }
  /[^[:print:][:space:]]/ { text = 0; lines[FILENAME] = 0 }
  text { lines[FILENAME] = FNR }
  END { for (name in lines) print lines[name] "\\t" name }' {} +; }`;

/**
 * All in one shell, with as few processes as possible: the views ask every second or two. No optional locks,
 * so that this never stands in the way of a commit. An empty repository in the home folder or in "/" is a
 * stray one, and not what the user works in.
 */
const STATUS_SCRIPT = `export GIT_OPTIONAL_LOCKS=0
{ ${FOLDER_SCRIPT}; } &
status=$(LC_ALL=C git -c core.quotePath=false -c color.status=false -c status.relativePaths=true \\
  status --short --branch --ahead-behind 2>/dev/null) || exit 1
wait
case $status in '## No commits yet on '*)
  top=$(git rev-parse --show-toplevel)
  if [ "$top" = "$HOME" ] || [ "$top" = / ]; then exit 77; fi ;;
esac
printf '%s\\n\\036' "$status"
(${COUNT_UNTRACKED_SCRIPT})
printf '\\036'
case $status in *'
'[!?]*) git ${NUMSTAT} 2>/dev/null ;; esac
exit 0`;

/** A later line for a file replaces its 0. */
function parseUntrackedCounts(output: string): LineCounts {
  const counts: LineCounts = {};
  for (const line of output.split("\n")) {
    const [, lines, path] = /^(\d+)\t\.\/(.+)$/.exec(line) ?? [];
    if (path) counts[path] = { additions: Number(lines), deletions: 0 };
  }
  return counts;
}

export async function getGitStatus(root?: string): Promise<GitStatus> {
  const output = await runQuery(STATUS_SCRIPT, root);
  if (output === null) return { ...NOT_A_REPOSITORY, changes: [] };
  const [head = "", untracked = "", numstat = ""] = output.split(SECTION);
  const [prefix = "", operation = "", ...lines] = head.split("\n");
  const counts = { ...parseUntrackedCounts(untracked), ...parseNumstat(numstat, prefix) };
  return parseStatus(lines.join("\n"), counts, parseOperation(operation));
}

/** Changed lines against the last commit, by path relative to the root. */
export async function getNumstat(root?: string): Promise<LineCounts> {
  const output = await runQuery(
    `git rev-parse --show-prefix 2>/dev/null && git ${NUMSTAT} 2>/dev/null`,
    root,
  );
  if (output === null) return {};
  const end = output.indexOf("\n");
  return parseNumstat(output.slice(end + 1), output.slice(0, end));
}

export async function isInsideWorkTree(root?: string): Promise<boolean> {
  return (await readGit("rev-parse --is-inside-work-tree", root))?.trim() === "true";
}

export async function hasCommits(root?: string): Promise<boolean> {
  return Boolean((await readGit("rev-parse --verify HEAD", root))?.trim());
}

export async function getRepoName(root?: string): Promise<string> {
  return baseName((await readGit("rev-parse --show-toplevel", root))?.trim() ?? "") || "repo";
}
