/** Users stage some of a file's changes. That choice stays theirs when an agent's work in the file comes or goes. */
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { quotePath } from "./paths.ts";
import { readGit, runAction, runScript } from "./run.ts";

/**
 * Shell text that needs a place for files in "$parts". `holds_staged <file>`: whether the file has all that
 * "$parts.staged" adds to the last commit. What it has lost since was an agent's, or is given up.
 */
const HOLDS_STAGED = `text_of() { git cat-file blob "$1" 2>/dev/null >"$parts.$2"; }
holds_staged() {
  text_of "HEAD:./$1" head && text_of "$(git hash-object -w -- "$1")" now && cp "$parts.now" "$parts.both" &&
    git merge-file -q "$parts.both" "$parts.head" "$parts.staged" 2>/dev/null && cmp -s "$parts.now" "$parts.both"
}`;

/** The files that still hold what is staged of them. */
export async function listHoldingStaged(paths: readonly string[], root?: string): Promise<string[]> {
  const names = paths.map(quotePath).join(" ");
  const filter = "--name-only --no-renames --relative --diff-filter=M -z";
  const staged = await readGit(`--literal-pathspecs diff --cached ${filter} -- ${names}`, root);
  const holding: string[] = [];
  for (const path of (staged ?? "").split("\0").filter(Boolean)) {
    const name = quotePath(path);
    const { code } = await runScript(
      `parts=$(git rev-parse --absolute-git-dir)/tarnwick-staged-$$
trap 'rm -f "$parts".*' EXIT
${HOLDS_STAGED}
text_of :./${name} staged && holds_staged ${name}`,
      root,
    );
    if (code === 0) holding.push(path);
  }
  return holding;
}

/**
 * The last commit has no text of a new file to fall back to. What is staged of it stays, without what the file has lost
 * since the checkpoint `before`. Answers which files these are.
 */
export async function keepNewStaged(
  paths: readonly string[],
  before: string,
  root?: string,
): Promise<string[]> {
  const { ok, output } = await runAction(
    `export parts="$(git rev-parse --absolute-git-dir)/tarnwick-staged-$$" before=${quoteShellArg(before)}
trap 'rm -f "$parts".*' EXIT
git --literal-pathspecs diff --cached --name-only --no-renames --relative --diff-filter=A -z -- ${paths.map(quotePath).join(" ")} |
  xargs -0 sh -c 'text_of() { git cat-file blob "$1" 2>/dev/null >"$parts.$2"; }
for file; do
  if [ ! -e "$file" ] && [ ! -L "$file" ]; then continue; fi
  if [ ! -L "$file" ] && text_of "$before:./$file" from && text_of ":./$file" staged &&
    text_of "$(git hash-object -w -- "$file")" now &&
    git merge-file -q "$parts.staged" "$parts.from" "$parts.now" 2>/dev/null
  then
    blob=$(git hash-object -w --stdin <"$parts.staged") &&
      git --literal-pathspecs ls-files --stage --full-name -- "$file" |
      LC_ALL=C sed "s/ [0-9a-f]* / $blob /" | git update-index --index-info
  else git --literal-pathspecs add -- "$file"
  fi && printf "%s\\0" "$file"
done' sh`,
    root,
    { changesFiles: false, runsHooks: false },
  );
  return ok ? output.split("\0").filter(Boolean) : [];
}
