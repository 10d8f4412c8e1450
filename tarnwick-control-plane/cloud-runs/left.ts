/** What an agent has made where nothing is pushed from. */
import path from "node:path";
import { splitRecords } from "../hosted-git/git.ts";
import { type Git, gitAt } from "../workplace/gitInside.ts";
import { listMade } from "../workplace/pictures.ts";
import { EMPTY_TREE } from "../workplace/trees.ts";
import type { Site } from "../workplace/workspace.ts";
import type { Sender } from "./delivery.ts";
import type { RunDesk } from "./desk.ts";

const MOST_NAMED = 20;
const MAYBE = { answers: [0, 1, 128, 129] };

export const nameSome = (names: readonly string[]): string =>
  names.slice(0, MOST_NAMED).join(", ") + (names.length > MOST_NAMED ? " …" : "");

/** Something by its name; `id` tells it from another one that is called the same. */
interface Left {
  id: string;
  name: string;
}

/** Commits in the newest stash, on other branches, or on none, which the files don't hold. */
async function findCommits(git: Git): Promise<Left[]> {
  const refs = ["for-each-ref", "--no-merged=HEAD", "--format=%(objectname) %(refname:short)"];
  const named = await git([...refs, "refs/heads", "refs/stash"], MAYBE);
  const moves = await git(["log", "--walk-reflogs", "--format=%gs", "HEAD", "--"], MAYBE);
  const detached = new Set([...moves.matchAll(/moving from ([0-9a-f]{40,}) to/g)].map(([, id = ""]) => id));
  const all = [...named.matchAll(/^(\w+) (.+)$/gm)].map(([, id = "", name = ""]) => ({ id, name, on: [""] }));
  // A branch that holds it is named by itself.
  const loose = [...detached].map((id) => ({ id, name: id.slice(0, 12), on: ["--branches"] }));
  const left: Left[] = [];
  for (const { id, name, on } of [...all, ...loose]) {
    const own = [
      "rev-list",
      "-n1",
      "--cherry-pick",
      "--right-only",
      `HEAD...${id}`,
      "--not",
      "--remotes",
      ...on,
    ];
    if (await git(own.filter(Boolean), MAYBE)) left.push({ id, name });
  }
  return left;
}

/** Files that the agent has `written` and that git ignores, or that lie in no repository. */
async function findFiles({ sandbox, place, signal }: Site, written: readonly string[]): Promise<Left[]> {
  const names = written.map((name) => path.posix.relative(place, path.posix.resolve(place, name)));
  const [beside, inside] = [true, false].map((isBeside) =>
    names.filter((name) => name.startsWith("../") === isBeside),
  );
  const ask = ["--literal-pathspecs", "ls-files", "-z", "--others", "--ignored", "--exclude-standard", "--"];
  const ignored = inside?.length ? await gitAt(sandbox, place, signal)([...ask, ...inside], MAYBE) : "";
  const look = `for name; do [ ! -e "$name" ] || git -C "$(dirname "$name")" rev-parse 2> /dev/null || printf '%s\\0' "$name"; done`;
  const lost = beside?.length
    ? (await sandbox.run("bash", ["-c", look, "bash", ...beside], { cwd: place, signal })).stdout
    : "";
  return [
    ...splitRecords(lost).map((name) => ({ id: name, name: `${name} (beside the repository)` })),
    ...splitRecords(ignored).map((name) => ({ id: name, name: `${name} (ignored)` })),
  ];
}

/** Repositories that the agent has begun in its own are folders like any other, but for what their git alone holds. */
async function findBegun({ sandbox, place, signal }: Site, others: readonly string[]): Promise<string[]> {
  const find = [
    "-mindepth",
    "2",
    "-name",
    "node_modules",
    "-prune",
    "-o",
    "-name",
    ".git",
    "-type",
    "d",
    "-print0",
  ];
  const { stdout } = await sandbox.run("find", [place, ...find], { signal });
  return splitRecords(stdout)
    .map(path.posix.dirname)
    .filter((one) => !others.some((other) => `${one}/`.startsWith(`${other}/`)));
}

async function findLeft(site: Site, written: readonly string[], others: readonly string[]): Promise<Left[]> {
  const { sandbox, place, signal } = site;
  const left = await findCommits(gitAt(sandbox, place, signal));
  for (const folder of await findBegun(site, others))
    for (const { id, name } of await findCommits(gitAt(sandbox, folder, signal)))
      left.push({ id, name: `${name} in ${path.posix.relative(place, folder)}` });
  return [...left, ...(await findFiles(site, written))];
}

/**
 * Files in repositories of which nothing is pushed that their own hosts don't have so, by folder: `others`, and what the
 * agent has made beside the one that it works on.
 */
async function findInOthers(
  { sandbox, place, signal }: Site,
  others: readonly string[],
): Promise<{ folder: string; files: string[] }[]> {
  const find = [sandbox.work, "-maxdepth", "2", "-name", ".git", "-print0"];
  const beside = splitRecords((await sandbox.run("find", find, { signal })).stdout).map(path.posix.dirname);
  const found: { folder: string; files: string[] }[] = [];
  for (const folder of new Set([...others, ...beside])) {
    const git = gitAt(sandbox, folder, signal);
    // Git looks past the folder of a submodule that wasn't fetched.
    const isThere =
      folder !== place && (await sandbox.run("test", ["-e", `${folder}/.git`], { signal })).code === 0;
    if (!isThere) continue;
    const own = await git(["rev-list", "--boundary", "HEAD", "--not", "--remotes", "--tags"], MAYBE);
    const known = own ? (/^-(.+)/m.exec(own)?.[1] ?? EMPTY_TREE) : "HEAD";
    const changed = await git(["diff", "--name-only", "--no-renames", "-z", known], MAYBE);
    const added = await git(["ls-files", "-z", "--others", "--exclude-standard"], MAYBE);
    found.push({ folder, files: [...new Set([...splitRecords(changed), ...splitRecords(added)])].sort() });
  }
  return found;
}

/** What was left where nothing is pushed from, each thing once. */
export async function tellLeft(site: Site, sender: Sender, desk: RunDesk): Promise<string[]> {
  const { told = [], others = [] } = desk.run().progress;
  const all = await findLeft(site, sender.listWritten(), others);
  const left = all.filter(({ id }) => !told.includes(id));
  if (left.length > 0) desk.progress({ told: [...told, ...left.map(({ id }) => id)] });
  return left.map(({ name }) => name);
}

/** What isn't pushed, and whose absence its user may notice: each thing once. */
export async function nameLeft(site: Site, desk: RunDesk): Promise<void> {
  const { told = [], others = [] } = desk.run().progress;
  const isNew = (id: string) => !told.includes(id);
  const made = (await listMade(site)).filter(isNew);
  if (made.length > 0) desk.tell("left_out", {}, nameSome(made));
  const fresh = [...made];
  for (const { folder, files } of await findInOthers(site, others)) {
    const names = files.filter((name) => isNew(`${folder}/${name}`));
    if (names.length > 0) desk.tell("not_pushed", {}, `${path.posix.basename(folder)}: ${nameSome(names)}`);
    fresh.push(...names.map((name) => `${folder}/${name}`));
  }
  if (fresh.length > 0) desk.progress({ told: [...told, ...fresh] });
}
