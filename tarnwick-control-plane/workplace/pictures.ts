/**
 * Pictures of the files in a sandbox: all that belongs to the project, whatever its git there says. They are taken with a
 * repository of their own, and handed to the copy outside.
 */
import { rm } from "node:fs/promises";
import path from "node:path";
import { HTTPException } from "hono/http-exception";
import { git, splitRecords } from "../hosted-git/git.ts";
import type { Sandbox } from "../sandbox/sandbox.ts";
import { failure } from "../shared/errors.ts";
import { gitAt, SETTINGS, WITHOUT_LFS } from "./gitInside.ts";
import { copyOf, RESULT, receiveCommits } from "./source.ts";
import { commitTree, NOBODY, treeOf } from "./trees.ts";

/** A repository in an open sandbox, of which there is a copy outside. */
export interface Scene {
  sandbox: Pick<Sandbox, "run" | "home" | "tmp">;
  /** Of the repository, inside. */
  place: string;
  /** Of the sandbox, outside. */
  folder: string;
  signal: AbortSignal;
  /** Which of the copies. Default: the first. */
  index?: number;
}

export interface Picture {
  /** The files, as the copy names them. */
  tree: string;
  /** Where the agent stands in its history, and what it is merging there. */
  heads: string[];
  /** The branch that it stands on; empty: none. */
  branch: string;
  /** Files in which it hasn't settled a merge. */
  unmerged: string[];
}

/** Git may not read one of them, or misses the program that it has to go through. */
export class UntakenFiles extends HTTPException {}

/** What programs make in every project, also where nobody has told git to ignore it. */
const MADE =
  "node_modules __pycache__ .pytest_cache .mypy_cache .venv venv dist build target .gradle coverage".split(
    " ",
  );

const UNTAKEN = 3;

/** `theirs` is the agent's git, `ours` that of the pictures, which has nothing of its settings but the filters. */
const BEGIN = `set -o pipefail
copy=$1 own=$2 place=$PWD; shift 2
theirs() { git ${SETTINGS.join(" ")} "$@"; }
ours() { GIT_DIR="$own" GIT_WORK_TREE="$place" GIT_CONFIG_GLOBAL=/dev/null GIT_CONFIG_NOSYSTEM=1 git "$@"; }
if [ "$(cat "$own/objects/info/alternates" 2> /dev/null)" != "$copy/objects" ]; then
  rm -rf "$own"
  mkdir -p "$own"
  ours init -q
  ours config include.path filters
  ours config gc.auto 0
  echo "$copy/objects" > "$own/objects/info/alternates"
fi
rm -f "$own"/*.lock "$own/filters"
while IFS= read -r -d '' entry; do
  key="\${entry%%$'\\n'*}"
  value="\${entry#"$key"}"
  value="\${value#$'\\n'}"
  case "$key" in
    filter.lfs.*) continue ;;
    *.required) value="\${value:-true}" ;;
    *) value="unset GIT_DIR GIT_WORK_TREE; $value" ;;
  esac
  git config --file "$own/filters" "$key" "$value"
done < <(theirs config --null --get-regexp '^filter\\.')
`;

/**
 * A folder with a repository of its own, as many tools begin one, is a folder like any other: git goes into it once it
 * knows a file there, and forgets that again since there is none. Submodules and worktrees have a file in place of ".git".
 */
const TAKE = `known=$1 found=$2 file=$3 empty=e69de29bb2d1d6434b8b29ae775ad8c2e48c5391; shift 3
export GIT_LITERAL_PATHSPECS=1
ours read-tree -m "$known" 2> /dev/null || { rm -f "$own/index"; ours read-tree "$known" || exit 1; }
more=yes
while [ "$more" ]; do
  more=
  while IFS= read -r -d '' name; do
    [ -d "$name.git" ] || continue
    ours update-index --add --replace --cacheinfo "100644,$empty,$name.run" && more=yes
  done < <(GIT_LITERAL_PATHSPECS=0 ours ls-files -z --others --exclude-standard -- '*/')
done
ours add --all -- . || exit ${UNTAKEN}
{
  theirs diff --cached --name-only --no-renames --diff-filter=A -z "$found" --
  [ $# = 0 ] || theirs ls-files -z --others --exclude-standard -- "$@"
} 2> /dev/null | while IFS= read -r -d '' name; do
  if [ -e "$name" ] || [ -L "$name" ]; then printf '%s\\0' "$name"; fi
done > "$own/wanted"
[ ! -s "$own/wanted" ] || ours add --force --pathspec-from-file="$own/wanted" --pathspec-file-nul || exit ${UNTAKEN}
tree="$(ours write-tree)" || exit 1
last="$(git --git-dir="$copy" rev-parse -q --verify refs/run/result || echo "$known")"
ours update-ref refs/run/result "$(ours commit-tree -p "$last" -m Files "$tree")" || exit 1
export GIT_ALTERNATE_OBJECT_DIRECTORIES="$(theirs rev-parse --path-format=absolute --git-path objects 2> /dev/null)"
refs=(refs/run/result)
heads=()
for name in HEAD MERGE_HEAD; do
  id="$(theirs rev-parse -q --verify "$name^{commit}" 2> /dev/null)" && ours update-ref "refs/run/heads/$name" "$id" || continue
  refs+=("refs/run/heads/$name")
  heads+=("$id")
done
rm -f "$file"
git --git-dir="$copy" for-each-ref --format='^%(objectname)' |
  ours bundle create -q "$file" "\${refs[@]}" --stdin || exit 1
printf '%s\\0' "\${heads[*]}" "$(theirs symbolic-ref -q --short HEAD 2> /dev/null)"
theirs diff --name-only --diff-filter=U -z 2> /dev/null
true`;

const PACKED = "picture.bundle";
const ownOf = ({ sandbox, index = 0 }: Scene) => path.posix.join(sandbox.home, `.tarnwick/pictures/${index}`);

async function runScript(scene: Scene, script: string, args: readonly string[]): Promise<string> {
  const { sandbox, place: cwd, folder, index, signal } = scene;
  const given = [copyOf(folder, index), ownOf(scene), ...args];
  const options = { cwd, signal, environment: { ...WITHOUT_LFS, ...NOBODY } };
  const { code, output, stdout } = await sandbox.run(
    "bash",
    ["-c", BEGIN + script, "bash", ...given],
    options,
  );
  if (code === UNTAKEN)
    throw new UntakenFiles(409, { message: `Git can't take the files as they are. ${output.trim()}` });
  if (code !== 0)
    throw failure(500, `The run's files can't be read: ${output.trim() || `git ended with ${code}`}`);
  return stdout;
}

/**
 * `known`: its files are the project's, ignored or not. `found`: what was added to git since belongs to it, too, and so do
 * files that were `written` where programs leave theirs.
 */
export async function takePicture(
  scene: Scene,
  { known, found }: { known: string; found: string },
  written: readonly string[] = [],
): Promise<Picture> {
  const { sandbox, folder, index, signal } = scene;
  const isWanted = (name: string) =>
    !name.startsWith("../") && name.split("/").some((part) => MADE.includes(part));
  const name = `${index ?? 0}-${PACKED}`;
  const packed = path.posix.join(sandbox.tmp, name);
  const [heads = "", branch = "", ...unmerged] = splitRecords(
    await runScript(scene, TAKE, [known, found, packed, ...written.filter(isWanted)]),
  );
  const outside = path.join(folder, "tmp", name);
  await receiveCommits(folder, outside, signal, index);
  await rm(outside, { force: true });
  const tree = await treeOf(copyOf(folder, index), RESULT);
  return { tree, heads: heads.match(/\b[0-9a-f]{40,}\b/g) ?? [], branch, unmerged: [...new Set(unmerged)] };
}

/**
 * Before the first one: which of the folders that programs make the project has in git, and which clones of others' work
 * lie in it. Answers these.
 */
export async function beginPictures(scene: Scene, known: string): Promise<string[]> {
  const script = `known=$1; shift
folders="$(git --git-dir="$copy" ls-tree -r -d --name-only "$known" | sed 's:.*/::' | sort -u)"
for name in "$@"; do grep -qFxe "$name" <<< "$folders" || echo "$name/"; done > "$own/info/exclude"
while IFS= read -r -d '' name; do
  [ -d "$name.git" ] && git -C "$name" rev-parse -q --verify HEAD > /dev/null || continue
  printf '/%s\\n' "$(sed 's/[][*?\\\\ ]/\\\\&/g' <<< "$name")" >> "$own/info/exclude"
  printf '%s\\0' "$name"
done < <(ours ls-files -z --others --exclude-standard -- '*/')
true`;
  const clones = splitRecords(await runScript(scene, script, [known, ...MADE]));
  return clones.map((name) => path.posix.join(scene.place, name.slice(0, -1)));
}

/** Folders that programs have made and that stay out, though the project doesn't have git ignore them. */
export const listMade = async (scene: Scene): Promise<string[]> => {
  const script = "ours ls-files -z --others --exclude-per-directory=.gitignore --directory";
  return splitRecords(await runScript(scene, script, []));
};

const FOUND = "refs/run/found";
/** The files as the agent had left them before others' work came in. */
export const OWN_FILES = "refs/run/own";

/** Makes `files` what lies there, and has the agent's git stand at the commit `found` of the branch. */
export async function layOut(
  scene: Scene,
  { files, found, branch, own }: { files: string; found: string; branch: string; own: string },
): Promise<void> {
  const copy = copyOf(scene.folder, scene.index);
  await git(copy, ["update-ref", FOUND, found]);
  await git(copy, ["update-ref", OWN_FILES, await commitTree(copy, own, [], "Files")]);
  const script = `tree=$1 branch=$2
[ -z "$tree" ] || ours read-tree --reset -u "$tree" || exit 1
theirs fetch -q --prune --no-tags "$copy" '+refs/heads/*:refs/remotes/origin/*' \\
  +${FOUND}:${FOUND} +${OWN_FILES}:${OWN_FILES} || exit 1
# An agent that was stopped elsewhere may have left commits there.
if [ "$(theirs rev-list -n1 "refs/heads/$branch" --not HEAD --remotes --glob=refs/run 2> /dev/null)" ]; then
  theirs branch -f "$branch-before" "$branch"
fi
theirs symbolic-ref HEAD "refs/heads/$branch" && theirs update-ref HEAD ${FOUND} && theirs reset -q`;
  // Something may still write into them.
  await runScript(scene, script, [files === own ? "" : files, branch]);
}

/**
 * Back to the branch for an agent that only looks at an earlier commit, with what it has changed there. Where git refuses
 * that, nobody can tell its work from others'.
 */
export async function comeBack(
  { sandbox, place, signal }: Scene,
  found: string,
  branch: string,
): Promise<void> {
  const inside = gitAt(sandbox, place, signal);
  const maybe = { answers: [0, 1, 128] };
  const stands = await inside(["symbolic-ref", "--quiet", "HEAD"], maybe);
  const ref = `refs/heads/${branch}`;
  if (stands === ref || !(await inside(["rev-parse", "--verify", "--quiet", ref], maybe))) return;
  // In a repository that the agent has begun anew, there is no way back.
  const isThere = await inside(["rev-parse", "--verify", "--quiet", `${found}^{commit}`], maybe);
  if (!isThere || (await inside(["merge-base", found, "HEAD"], maybe)) === found) return;
  try {
    await inside(["checkout", "--quiet", branch]);
  } catch (error) {
    if (!(error instanceof HTTPException)) throw error;
    throw new UntakenFiles(409, { message: `The files are those of another commit. ${error.message}` });
  }
}
