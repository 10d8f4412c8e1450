/**
 * The shell side of `getGitStatus`.
 *
 * The views ask every second or two, and in a small repository most of the time goes into starting
 * processes. So all is done in one shell, which finds the repository's folder and reads the status lines by
 * itself, and starts git a second time only for files that have changed. No optional locks, so that this
 * never stands in the way of a commit.
 */
const MAX_COUNTED_FILES = 300;
const MAX_COUNTED_BYTES = 256 * 1024;
/** With more changed files, git is faster when it looks at all of them. */
const MAX_NAMED_FILES = 100;

export const NUMSTAT = "diff --numstat -z HEAD";

/** Separates the four parts of the output. */
export const SECTION = "\x1e";

/** $top: the repository's top folder, "" for "/". $dir: where git keeps the state of this work tree. */
const FIND_REPOSITORY = `top=$PWD
until [ -e "$top/.git" ] || [ -z "$top" ]; do top=\${top%/*}; done
dir=$top/.git
if [ -f "$dir" ]; then
  read -r dir <"$dir"
  dir=\${dir#gitdir: }
  case $dir in /*) ;; *) dir=$top/$dir ;; esac
fi`;

const PRINT_OPERATION = `if [ -d "$dir/rebase-merge" ] || [ -d "$dir/rebase-apply" ]; then echo rebase
elif [ -f "$dir/MERGE_HEAD" ]; then echo merge
elif [ -f "$dir/CHERRY_PICK_HEAD" ]; then echo cherry-pick
elif [ -f "$dir/REVERT_HEAD" ]; then echo revert
elif [ -f "$dir/sequencer/todo" ]; then
  # One of several commits was done by hand: the others still wait.
  read -r next rest <"$dir/sequencer/todo" || true
  case $next in p | pick) echo cherry-pick ;; revert) echo revert ;; *) echo ;; esac
else echo; fi`;

/** How many commits wait for a push, where that goes elsewhere than the branch follows. */
const PRINT_UNPUSHED = `pushed=
# Nothing was ever pushed or fetched where a repository has only branches of its own.
for place in refs/remotes packed-refs reftable commondir; do
  if [ -e "$dir/$place" ]; then
    pushed=$(git -c push.default=current rev-parse --abbrev-ref '@{push}' 2>/dev/null)
    break
  fi
done
case \${status%%'
'*} in
  *"...$pushed" | *"...$pushed "*) ;;
  *) [ -z "$pushed" ] || case $(git config push.default) in
    upstream | tracking) ;;
    *) git rev-list --count "$pushed..HEAD" -- ;;
  esac ;;
esac`;

export const OPERATION_SCRIPT = `${FIND_REPOSITORY}
${PRINT_OPERATION}`;

/** Undoes git's quoting in $name: \\" becomes an octal escape first, as printf knows no other for it. */
const UNQUOTE_NAME = `case $name in '"'*)
    name=\${name#?}; name=\${name%?}
    case $name in *\\\\*)
      while :; do
        case $name in *'\\"'*) name=\${name%%'\\"'*}'\\0042'\${name#*'\\"'} ;; *) break ;; esac
      done
      name=$(printf %b "$name") ;;
    esac ;;
  esac`;

/** Sorts the names in $status into $new (untracked files) and $changed; after a rename, or with too many, that
 * is the whole repository. */
const SORT_NAMES = `new=; changed=; new_count=0; changed_count=0
for line in $status; do
  name=\${line#???}
  case $line in
    '## '* | '?? '*/ | '?? '*'/"') continue ;;
    R* | ?R*) changed_count=${MAX_NAMED_FILES}; changed=\${top:-/}; continue ;;
  esac
  ${UNQUOTE_NAME}
  case $line in
    '?? '*)
      new="$new
./$name"
      new_count=$((new_count + 1))
      [ $new_count -lt ${MAX_COUNTED_FILES} ] || break ;;
    *)
      changed_count=$((changed_count + 1))
      if [ $changed_count -gt ${MAX_NAMED_FILES} ]; then changed=\${top:-/}; else changed="$changed
$name"; fi ;;
  esac
done`;

/**
 * Prints "<lines>\\t./<name>" for the untracked files: first 0 for each, then the true number for those
 * that are small and hold only ASCII text.
 */
const COUNT_NEW_LINES = `[ $# = 0 ] || printf '0\\t%s\\n' "$@"
[ $# = 0 ] || LC_ALL=C find -L "$@" -prune -type f -size -${MAX_COUNTED_BYTES + 1}c -exec awk '
  FNR == 1 { text = 1 }
  /[^[:print:][:space:]]/ { text = 0; lines[FILENAME] = 0 }
  text { lines[FILENAME] = FNR }
  END { for (name in lines) print lines[name] "\\t" name }' {} +`;

/**
 * Prints the root's place in its repository, the waiting operation, commits to push and the status lines. New files are
 * among these whatever the user's settings say, as commits take them. An empty repository in the home folder or in "/"
 * is a stray one: exit code 77.
 */
export const QUICK_STATUS_SCRIPT = `export GIT_OPTIONAL_LOCKS=0
status=$(LC_ALL=C git -c core.quotePath=false -c color.status=false -c status.relativePaths=true \\
  -c status.showUntrackedFiles=normal -c index.threads=true \\
  status --short --branch --ahead-behind --renames 2>/dev/null) || exit 1
${FIND_REPOSITORY}
case $status in '## No commits yet on '*)
  if [ "$top" = "$HOME" ] || [ -z "$top" ]; then exit 77; fi ;;
esac
echo "\${PWD#"$top"}"
${PRINT_OPERATION}
${PRINT_UNPUSHED}
printf '\\036%s\\036' "$status"`;

/** The quick status, then the untracked files' lines and the changed files' numbers. */
export const STATUS_SCRIPT = `${QUICK_STATUS_SCRIPT}
set -f
IFS='
'
${SORT_NAMES}
set -- $new
${COUNT_NEW_LINES}
printf '\\036'
set -- $changed
[ $# = 0 ] || git --literal-pathspecs ${NUMSTAT} -- "$@" 2>/dev/null
exit 0`;

/** Slower to read, and right in any encoding. */
export const withQuotedNames = (script: string): string =>
  script.replace("core.quotePath=false", "core.quotePath=true");
