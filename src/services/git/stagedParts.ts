/** Users stage some of a file's changes. That choice stays theirs when an agent's work in the file comes or goes. */
import { quotePath } from "./paths.ts";
import { readGit, runScript } from "./run.ts";

/**
 * Shell text that needs a place for files in "$parts". `holds_staged <file>`: whether the file has all that
 * "$parts.staged" adds to the last commit. What it has lost since was an agent's, or is given up.
 */
export const HOLDS_STAGED = `text_of() { git cat-file blob "$1" 2>/dev/null >"$parts.$2"; }
holds_staged() {
  text_of "HEAD:./$1" head && text_of "$(git hash-object -w -- "$1")" now && cp "$parts.now" "$parts.both" &&
    git merge-file -q "$parts.both" "$parts.head" "$parts.staged" 2>/dev/null && cmp -s "$parts.now" "$parts.both"
}`;

/** Those of which something is staged that they hold. */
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
