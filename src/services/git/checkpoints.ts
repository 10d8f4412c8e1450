/**
 * Snapshots of a work tree, kept as private refs.
 *
 * A checkpoint is a commit that holds every file as it is on disk, untracked ones included. Like a stash it
 * has the index as its second parent where something is staged, so that what was staged, unstaged or untracked is so
 * again afterwards.
 */
import { pathOnHost } from "../../lib/folderAddress.ts";
import { formatByteSize } from "../../lib/format/size.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { type GitActionResult, readGit, runAction, runScript } from "./run.ts";
import { REFUSE_WHILE_WAITING } from "./waiting.ts";

export interface Checkpoint {
  sha: string;
  ref: string;
  /** New files that can't be read, or are too large or too many to be copied; 0 bytes when they weren't looked at. */
  leftOut?: { files: number; bytes: number };
}

export interface TitledCheckpoint extends Checkpoint {
  id: string;
  title: string;
  /** In milliseconds. */
  createdAt: number;
}

/** Worktrees of one repository share their refs: this tells whose files they are. */
const FOLDER_LINE = "Folder: ";
const LEFT_OUT_LINE = "Left out: ";
const REF_PREFIX = "refs/tarnwick/checkpoints/";
const MAX_NEW_FILES = 5000;
const MAX_NEW_FILE_BYTES = 10 * 1024 * 1024;
const MAX_NEW_BYTES = 100 * 1024 * 1024;

export const checkpointRef = (id: string): string => REF_PREFIX + id.replace(/[^A-Za-z0-9._-]/g, "_");

/** Files are kept as they are: whatever git would refuse to commit for the ends of its lines. */
const UPDATE_INDEX = "git -c core.safecrlf=false update-index --add --replace";

/** To read so much anew is quicker than to find out what has changed. */
const LITTLE = 2 * 1024 * 1024;

/**
 * Adds the untracked files, $new, to the checkpoint's index, and makes $files, its tree. The largest are left out until
 * the rest fits; where there are thousands, all are: those are build output or dependencies that nobody has ignored yet.
 * What holds much is read into an index of its own, which stays: the next checkpoint reads only what has changed.
 */
const ADD_NEW_FILES = `
kept="$dir/index.checkpoint-new"
own="$GIT_INDEX_FILE.new"
list_new_files() { git ls-files --others --exclude-standard -z; }
# Programs that run as another user may have made files that only they can read.
keep_readable() {
  xargs -0 sh -c 'for file; do
    if [ -r "$file" ] || [ -L "$file" ]; then printf "%s\\0" "$file"; else echo >"$0"; fi
  done' "$names.closed"
}
pick() { xargs -0 printf './%s\\0' <"$names" | xargs -0 sh -c 'find "$@" -prune '"$1" find; }
# Prints the size up to which files are kept, how many are left out, their bytes, and those of all.
measure() {
  set -f; IFS=$newline; set -- $new
  if [ $# -gt ${MAX_NEW_FILES} ]; then echo "-1 $# 0 0"; return; fi
  # Names that git has quoted are asked for as they are.
  case $newline$new in *"$newline"'"'*) list_new_files ;; *) printf '%s\\0' "$@" ;; esac |
    xargs -0 ls -lnd -- 2>/dev/null | awk '
      /^-/ { size[++n] = $5; all += $5 }
      END {
        low = 0; most = ${MAX_NEW_FILE_BYTES}
        while (low < most) {
          middle = int((low + most + 1) / 2); sum = 0
          for (i in size) if (size[i] <= middle) sum += size[i]
          if (sum > ${MAX_NEW_BYTES}) most = middle - 1; else low = middle
        }
        for (i in size) if (size[i] > most) { count++; bytes += size[i] }
        printf "%.0f %d %.0f %.0f", most, count, bytes, all
      }'
}
# By the checkpoint's index.
count_left() {
  list_new_files >"$names" || return 1
  case $left in
    [1-9]*" 0") left="$(($(LC_ALL=C tr -cd '\\000' <"$names" | wc -c))) 0" ;;
    *) left=$(pick '-type f -exec ls -ln {} +' |
      awk '/^-/ { count++; bytes += $5 } END { printf "%d %.0f", count, bytes }') ;;
  esac
}
add_new_files() {
  [ "$new" ] || return 0
  set -- $(measure)
  [ $# = 4 ] || return 1
  left="$2 $3"
  [ "$1" -ge 0 ] || return 0
  if [ "$4" -le ${LITTLE} ]; then
    ${UPDATE_INDEX} --remove --stdin 2>/dev/null <<END && return
$new
END
  fi
  list_new_files | keep_readable >"$names" || return 1
  if [ -f "$kept" ]; then cp -p "$kept" "$own"; fi
  pick "\\( -type l -o -type f -size -$(($1 + 1))c \\) -print0" |
    GIT_INDEX_FILE="$own" ${UPDATE_INDEX} --remove -z --stdin || return 1
  pick "-type f -size +$1c -print0" |
    GIT_INDEX_FILE="$own" git update-index --force-remove -z --stdin || return 1
  GIT_INDEX_FILE="$own" xargs -0 -r git --literal-pathspecs ls-files --stage --full-name -z -- <"$names" |
    git update-index -z --index-info || return 1
  if [ -f "$own" ]; then mv -f "$own" "$kept"; fi
  [ ! -f "$names.closed" ] || count_left
}
add_new_files || exit 1
# What git has cleaned away meanwhile is read again.
files=$(git write-tree 2>/dev/null) || {
  rm -f "$kept" "$own"
  add_new_files && files=$(git write-tree)
} || exit 1`;

/**
 * Adds what stands where the restored state has something else, whatever its size and whether or not git ignores it.
 * That may be a file where a folder comes.
 */
const addOverwritten = (ref: string) => `
git diff --cached --relative --no-renames --diff-filter=D --name-only -z ${quoteShellArg(ref)} -- . >"$names.back" || exit 1
xargs -0 sh -c 'for file; do
  # What lies behind a linked folder is another file: the link itself goes.
  link= folder=$file
  while [ "$folder" != "\${folder%/*}" ]; do
    folder=\${folder%/*}
    if [ -L "$folder" ]; then link=$folder; fi
  done
  file=\${link:-$file}
  while [ ! -e "$file" ] && [ ! -L "$file" ]; do
    case $file in */*) file=\${file%/*} ;; *) continue 2 ;; esac
    if [ -d "$file" ] && [ ! -L "$file" ]; then continue 2; fi
  done
  printf "%s\\0" "$file"
done' find <"$names.back" >"$names.over" || exit 1
if [ -s "$names.over" ]; then
  # The commits of such a repository are in no checkpoint.
  inner=$(xargs -0 printf './%s\\0' <"$names.over" | xargs -0 sh -c 'find "$@" -name .git -prune -print' find | head -n 1)
  if [ "$inner" ]; then
    inner=\${inner%/.git}
    echo "\${inner#./} has become a git repository of its own, which would be lost. Move it away first." >&2
    exit 1
  fi
  # "git add" passes over what lies in a repository of its own.
  xargs -0 printf './%s\\0' <"$names.over" |
    xargs -0 sh -c 'find "$@" -name .git -prune -o \\( -type f -o -type l \\) -print0' find |
    ${UPDATE_INDEX} -z --stdin && files=$(git write-tree) || exit 1
  # These aren't left out any more.
  if [ "$left" != "0 0" ]; then count_left || exit 1; fi
fi`;

/**
 * Works on a copy of the index: agents in one folder would otherwise wait for each other's lock, and fail. Prints the
 * commit, or nothing for a clean tree, then the number of files that were left out and their bytes.
 */
const snapshotScript = (message: string, ref: string, ofCleanTree: boolean, restoring?: string) => `
newline='
'
dir=$(git rev-parse --revs-only --absolute-git-dir HEAD 'HEAD^{tree}' 2>/dev/null)
[ "$dir" ] || exit 0
case $dir in
  *"$newline"*"$newline"*)
    clean=\${dir##*"$newline"}; dir=\${dir%"$newline"*}
    head=\${dir##*"$newline"}; dir=\${dir%"$newline"*} ;;
  *) head=; clean=$(git hash-object -w -t tree /dev/null) ;;
esac
export GIT_AUTHOR_NAME=Tarnwick GIT_AUTHOR_EMAIL=checkpoint@localhost
export GIT_COMMITTER_NAME=Tarnwick GIT_COMMITTER_EMAIL=checkpoint@localhost
export GIT_INDEX_FILE="$dir/index.checkpoint.$$"
names="$GIT_INDEX_FILE.names"
trap 'rm -f "$GIT_INDEX_FILE" "$GIT_INDEX_FILE".*' EXIT
if [ -f "$dir/index" ]; then
  cp -p "$dir/index" "$GIT_INDEX_FILE" && cp -p "$GIT_INDEX_FILE" "$GIT_INDEX_FILE.staged" || exit 1
fi
add_changed() { git -c core.safecrlf=false -c index.threads=true add --update --ignore-errors; }
# The longest work of all. What is staged, new or passed over is found meanwhile.
add_changed &
# While files are in conflict, nothing counts as staged.
staged=$(GIT_INDEX_FILE="$GIT_INDEX_FILE.staged" git write-tree 2>/dev/null) || staged=$clean
# New files by their names, then with a "/" those that git is told to take for unchanged, or to leave alone.
listed=$({ git -c core.quotePath=false ls-files -v --cached --others --exclude-standard || echo '! '; } |
  LC_ALL=C sed -n -e 's/^? //p' -e t -e 's|^[a-zS!] |/&|p')
case $listed in
  "/! "* | *"$newline/! "*) exit 1 ;;
  /*) new=; unwatched=$listed ;;
  *"$newline/"*) new=\${listed%%"$newline/"*}; unwatched=\${listed#"$new"} ;;
  *) new=$listed; unwatched= ;;
esac
wait $! || exit 1
left="0 0"
watch_again() {
  printf '%s\\n' "$unwatched" | LC_ALL=C sed -n "s|^/$1 ||p" | git update-index "$2" --stdin
}
# A restore overwrites these as well.
if [ "$unwatched" ]; then
  watch_again '[a-z]' --no-assume-unchanged || exit 1
  # In a sparse checkout these aren't there.
  [ "$(git config --bool core.sparseCheckout)" = true ] || watch_again '[Ss]' --no-skip-worktree || exit 1
  add_changed || exit 1
fi
${ADD_NEW_FILES}
${restoring ? addOverwritten(restoring) : ""}
${ofCleanTree ? "" : 'if [ "$files" = "$clean" ] && [ "$staged" = "$clean" ] && [ "$left" = "0 0" ]; then exit 0; fi'}
[ "$head" ] || head=$(git commit-tree -m "no commit yet" "$clean") || exit 1
set -- -p "$head"
if [ "$staged" != "$clean" ]; then
  index=$(git commit-tree -p "$head" -m "index" "$staged") || exit 1
  set -- "$@" -p "$index"
fi
commit=$(git commit-tree "$@" -m ${quoteShellArg(message)} -m "${LEFT_OUT_LINE}$left" "$files") || exit 1
git update-ref ${quoteShellArg(ref)} "$commit" || exit 1
echo "$commit $left"`;

/** "2 new files, 20 MB"; "" when nothing is missing. */
export function leftOutText({ files, bytes } = { files: 0, bytes: 0 }): string {
  if (files === 0) return "";
  const size = bytes > 0 ? `, ${formatByteSize(bytes)}` : "";
  return `${files === 1 ? "1 new file" : `${files.toLocaleString("en")} new files`}${size}`;
}

const readLeftOut = (text = ""): Pick<Checkpoint, "leftOut"> => {
  const [files = 0, bytes = 0] = text.split(" ").map(Number);
  return files > 0 ? { leftOut: { files, bytes } } : {};
};

/**
 * Null outside a repository, and for a clean tree unless the checkpoint has a title, by which the user finds it again.
 * Throws when there is something to keep and it can't be. `restoring`: the checkpoint that is about to come back; all
 * that this will overwrite is kept.
 */
export async function createCheckpoint(
  id: string,
  root?: string,
  title?: string,
  restoring?: string,
): Promise<Checkpoint | null> {
  const ref = checkpointRef(id);
  const message = title ? `${title}\n\n${FOLDER_LINE}${pathOnHost(root ?? "")}` : `tarnwick-checkpoint ${id}`;
  const { code, stdout, stderr } = await runScript(
    snapshotScript(message, ref, title !== undefined, restoring),
    root,
    { keepsFiles: true, isAction: true, runsHooks: false },
  );
  if (code !== 0) {
    const [said = stderr.trim()] = /^(?:fatal|error): .*$/m.exec(stderr) ?? [];
    // Git has read a copy of the index: the message names the file that the user knows.
    const reason = said.replaceAll(/\.checkpoint\.\d+/g, "");
    throw new Error(`The files could not be recorded: ${reason || `exit code ${code}`}`);
  }
  const [sha = "", ...left] = stdout.trim().split(" ");
  return /^[0-9a-f]{7,64}$/.test(sha) ? { sha, ref, ...readLeftOut(left.join(" ")) } : null;
}

/**
 * Shell text that brings paths back from a checkpoint, or from any commit. Only what was staged then is staged
 * afterwards: anything else would silently go into the next commit.
 */
export function restoreScript(ref: string, pathspec: string): string {
  // Work in a submodule is in no checkpoint: git would throw it away where the user's settings include submodules.
  const git = "git -c submodule.recurse=false --literal-pathspecs";
  const files = `${REFUSE_WHILE_WAITING}
(
  index=$(git rev-parse --absolute-git-dir)/index
  # Git leaves alone what it knows to be right. Whatever it writes gets a new date, perhaps other rights and line ends.
  if [ ! -e "$index.lock" ]; then
    export GIT_INDEX_FILE="$index.restore.$$"
    trap 'rm -f "$GIT_INDEX_FILE"' EXIT
    cp -p "$index" "$GIT_INDEX_FILE" 2>/dev/null
    ${git} diff --cached --relative --no-renames --name-only -z ${quoteShellArg(ref)} -- ${pathspec} |
      ${UPDATE_INDEX} --remove --ignore-skip-worktree-entries -z --stdin 2>/dev/null
  fi
  ${git} restore --source=${quoteShellArg(ref)} --worktree -- ${pathspec} 2>&1
) &&
${git} reset -q -- ${pathspec} 2>&1`;
  if (!ref.startsWith(REF_PREFIX)) return files;
  const [head, index] = [quoteShellArg(`${ref}^1`), quoteShellArg(`${ref}^2`)];
  return `${files} &&
${git} diff --name-only --no-renames --relative -z ${head} ${index} -- ${pathspec} 2>/dev/null |
  xargs -0 -r ${git} reset -q ${index} -- 2>&1`;
}

/**
 * Brings back the files of the folder. Files that git doesn't know now stay. What the folder held before is
 * kept in a checkpoint of its own, unless the caller has made one: a file that was added to git since would otherwise
 * be lost.
 */
export async function restoreCheckpoint(
  ref: string,
  root?: string,
  { keepPresent = true } = {},
): Promise<GitActionResult & { previous?: Checkpoint }> {
  let previous: Checkpoint | null = null;
  try {
    if (keepPresent) previous = await createCheckpoint(`before-restore-${Date.now()}`, root, undefined, ref);
  } catch (error) {
    return { ok: false, output: messageOf(error) };
  }
  const result = await runAction(
    `git cat-file -e ${quoteShellArg(`${ref}^{tree}`)} 2>&1 || exit 1
# git refuses to restore "everything" where neither side has a file.
[ -n "$(git ls-tree --name-only ${quoteShellArg(ref)}; git ls-files | head -n 1)" ] || exit 0
${restoreScript(ref, ".")}`,
    root,
  );
  return previous ? { ...result, previous } : result;
}

/** The folder's checkpoints that have a title, newest first. */
export async function listCheckpoints(root: string): Promise<TitledCheckpoint[]> {
  const fields =
    "%(refname)%00%(objectname)%00%(committerdate:unix)%00%(contents:subject)%00%(contents:body)%1e";
  const printed = await readGit(
    `for-each-ref --sort=-committerdate --format='${fields}' ${REF_PREFIX}`,
    root,
  );
  return (printed ?? "").split("\x1e").flatMap((entry) => {
    const [ref = "", sha = "", seconds, title = "", body = ""] = entry.trimStart().split("\0");
    const [folder, left = ""] = body.trimEnd().split(`\n\n${LEFT_OUT_LINE}`);
    if (folder !== FOLDER_LINE + pathOnHost(root)) return [];
    const id = ref.slice(REF_PREFIX.length);
    return [{ id, ref, sha, title, createdAt: Number(seconds) * 1000, ...readLeftOut(left) }];
  });
}

/** Answers what brings it back: git keeps the commit for some weeks. */
export async function deleteCheckpoint(id: string, root?: string): Promise<() => Promise<void>> {
  const ref = quoteShellArg(checkpointRef(id));
  const commit = (await readGit(`rev-parse --verify ${ref}`, root))?.trim();
  await runScript(`git update-ref -d ${ref} 2>/dev/null`, root);
  return async () => {
    if (commit) await runScript(`git update-ref ${ref} ${commit}`, root);
  };
}

/** Deletes checkpoints whose ids begin with `idStart` and that are older than so many days; 0: all. */
export async function deleteCheckpoints(idStart: string, days: number, root?: string): Promise<void> {
  const refs = quoteShellArg(`${checkpointRef(idStart)}*`);
  await runScript(
    `limit=$(($(date +%s) - ${days * 86_400}))
git for-each-ref --format='%(committerdate:unix) %(refname)' ${refs} | while read -r at ref; do
  if [ "$at" -le "$limit" ]; then git update-ref -d "$ref"; fi
done`,
    root,
  );
}
