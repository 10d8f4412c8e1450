/** What stands in a run's files becomes a commit, with submodules only as others can get them. */
import { addAll, type Git } from "../workplace/ground.ts";
import { gitAt, type Site, takeInNested } from "../workplace/workspace.ts";

const SUBMODULE = "160000";

/**
 * Changed submodules that mustn't be pushed, and whether nothing else has changed. `what`: the two sides, as `git diff`
 * takes them.
 */
async function wrongSubmodules(
  git: Git,
  what: readonly string[],
  isWrong: (inner: Git, before: string, after: string) => Promise<boolean>,
): Promise<{ wrong: string[]; isAll: boolean }> {
  const raw = ["diff", "--raw", "--no-abbrev", "-z", "--no-renames", ...what];
  const records = (await git(raw)).split("\0").filter(Boolean);
  const wrong: string[] = [];
  for (const [index, name] of records.entries()) {
    const [, mode, before = "", after = ""] = records[index - 1]?.split(" ") ?? [];
    const inner: Git = (args, options) => git(["-C", name, ...args], { answers: [0, 1, 128], ...options });
    if (mode === SUBMODULE && (await isWrong(inner, before, after))) wrong.push(name);
  }
  return { wrong, isAll: wrong.length === records.length / 2 };
}

/** Its commit is the agent's: nobody else could get it. */
const isUnknown = async (inner: Git, _before: string, after: string) =>
  (await inner(["rev-list", "-n1", after, "--not", "--remotes"])) !== "";

/** Others have moved it on, and its files here are still the former ones. */
const isBehind = async (inner: Git, before: string, after: string) =>
  !/^0+$/.test(before) && (await inner(["merge-base", before, after])) !== before;

/** Among the agent's own commits since `start`. */
export const hasUnknownSubmodules = async (git: Git, start: string): Promise<boolean> =>
  (await wrongSubmodules(git, [start, "HEAD"], isUnknown)).wrong.length > 0;

/** Whatever the agent left in the files, but for such submodules. */
export async function commitWork({ sandbox, place, signal }: Site, message: string): Promise<void> {
  const git = gitAt(sandbox, place, signal);
  await takeInNested(sandbox, place, "all", signal);
  await addAll(git);
  const { wrong, isAll } = await wrongSubmodules(
    git,
    ["--cached"],
    async (...change) => (await isUnknown(...change)) || (await isBehind(...change)),
  );
  if (wrong.length > 0) await git(["reset", "--quiet", "--", ...wrong]);
  if (!isAll) await git(["commit", "--quiet", "-m", message]);
}
