/** What lies in a repository's folder, as the pages show it. */

import { createHash } from "node:crypto";
import { readFile as readText } from "node:fs/promises";
import path from "node:path";
import type { CoreBlob, CoreBranch, CoreCommit, CoreTreeEntry } from "../../src/lib/hostedGit/records.ts";
import type { Database } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { git, gitLine, splitRecords } from "./git.ts";
import { hasKeptText, keepText } from "./keptText.ts";
import type { Repository } from "./repositories.ts";

/** The commit of a branch. Nothing but a branch's full name is understood. */
export async function findBranch(folder: string, branch: string): Promise<string | null> {
  const name = `refs/heads/${branch}`;
  // With `--verify` only the exact full name matches, so a tag called the same isn't taken for the
  // branch. A missing branch prints nothing to the output and ends with one of the accepted codes,
  // which gives null.
  const found = await git(folder, ["show-ref", "--verify", "--hash", "--", name], { answers: [0, 1, 128] });
  return found.text.trim() || null;
}

/** The commit of a branch whose name was checked before. Serves hundreds of repositories at once: git isn't started for each. */
export async function readBranch(folder: string, branch: string): Promise<string | null> {
  // Does by hand what git does: the branch's own file comes first, since an entry in `packed-refs`
  // may be older than it. The name becomes part of a file path here, which is why it must have
  // been checked.
  const name = `refs/heads/${branch}`;
  const read = (file: string) =>
    readText(path.join(folder, file), "utf8").catch((error: NodeJS.ErrnoException) => {
      // A folder stands in this place when only longer names exist: with a branch "a/b",
      // `refs/heads/a` is a folder and no branch.
      if (error.code === "ENOENT" || error.code === "EISDIR") return "";
      throw error;
    });
  const commit = (await read(name)).trim();
  if (commit) return commit;
  // The space in front makes the whole name count, in lines such as "<commit> refs/heads/main".
  const packed = (await read("packed-refs")).split("\n").find((line) => line.endsWith(` ${name}`));
  return packed?.split(" ")[0] ?? null;
}

type Pair<T> = readonly [T, T];

/** Both at once. */
export async function findBranches(folder: string, branches: Pair<string>): Promise<Pair<string | null>> {
  const [one, other] = branches.map((branch) => `refs/heads/${branch}`) as [string, string];
  // git also lists what lies below a given name, "a/b" for "a". Looking the results up by full
  // name drops those, and puts the two commits in the order asked for, whatever order git printed.
  const list = ["for-each-ref", "--format=%(refname) %(objectname)", "--", one, other];
  const found = (await gitLine(folder, list)).split("\n").map((line) => line.split(" ") as [string, string]);
  const commits = new Map(found);
  return [commits.get(one) ?? null, commits.get(other) ?? null];
}

const noBranch = (name: string) => failure(404, `There is no branch “${name}” in this repository.`);

export async function requireBranch(folder: string, branch: string): Promise<string> {
  const commit = await findBranch(folder, branch);
  if (!commit) throw noBranch(branch);
  return commit;
}

export async function requireBranches(folder: string, branches: Pair<string>): Promise<Pair<string>> {
  const [one, other] = await findBranches(folder, branches);
  // If both are missing, the first one is named.
  if (!one || !other) throw noBranch(branches[one ? 1 : 0]);
  return [one, other];
}

export async function requireBranchName(name: string): Promise<void> {
  // None of git's rules is about these.
  if (/^\w[\w-]*$/.test(name)) return;
  const { code } = await git(".", ["check-ref-format", `refs/heads/${name}`], { answers: [0, 1] });
  // git itself couldn't name such a branch in its commands.
  if (code !== 0 || name.startsWith("-")) throw failure(422, `“${name}” can't be the name of a branch.`);
}

/** The branches, those with the newest commits first. */
export async function listBranches(folder: string, defaultBranch: string): Promise<CoreBranch[]> {
  // `lstrip=2` takes off "refs/heads/" alone, so "refs/heads/feature/x" becomes "feature/x".
  // Without the check for empty text below, a repository with no branches would show one with an
  // empty name.
  const text = await gitLine(folder, [
    "for-each-ref",
    "--sort=-committerdate",
    "--format=%(refname:lstrip=2)",
    "refs/heads",
  ]);
  return text ? text.split("\n").map((name) => ({ name, is_default: name === defaultBranch })) : [];
}

export async function listCommits(
  folder: string,
  from: string,
  { limit, skip }: { limit: number; skip: number },
): Promise<CoreCommit[]> {
  // Records end with a zero byte and fields with a line break. This works because git puts a
  // subject on one line, even if it was written on several.
  const { text } = await git(folder, [
    "log",
    "-z",
    `--max-count=${limit}`,
    `--skip=${skip}`,
    "--format=%H%n%cI%n%an%n%s",
    from,
    "--",
  ]);
  return splitRecords(text).map((record) => {
    const [sha = "", committed_at = "", author_name = "", subject = ""] = record.split("\n");
    return { sha, subject, author_name, committed_at };
  });
}

/** Folders first. */
export async function listTree(folder: string, commit: string, path: string): Promise<CoreTreeEntry[]> {
  const place = path.replace(/^\/+|\/+$/g, "");
  // The slash at the end makes git list what is in the folder instead of the folder itself:
  // "/src/lib/" is asked for as "src/lib/".
  const inside = place ? [`${place}/`] : [];
  const { text } = await git(folder, ["ls-tree", "-z", "--long", "--full-tree", "--", commit, ...inside], {
    answers: [0, 128],
  });
  const entries = splitRecords(text).map((record): CoreTreeEntry => {
    // A record looks like "100644 blob <hash>    1234\tsrc/a.ts". Only the first tab divides it,
    // as names may contain tabs, and sizes are padded with several spaces. Folders have "-" for a
    // size, which becomes 0.
    const tab = record.indexOf("\t");
    const entryPath = record.slice(tab + 1);
    const [, type, , size] = record.slice(0, tab).split(/ +/);
    return {
      name: entryPath.slice(entryPath.lastIndexOf("/") + 1),
      path: entryPath,
      type: type === "tree" ? "tree" : "blob",
      size: Number(size) || 0,
    };
  });
  // Only a named folder can be missing: the root of a commit may be empty.
  if (place && entries.length === 0) throw failure(404, `There is no folder “${place}” here.`);
  // Sorting is stable, so git's order remains among the folders and among the files.
  return entries.sort((a, b) => Number(a.type === "blob") - Number(b.type === "blob"));
}

const MAX_TEXT = 512 * 1024;

export async function readFile(folder: string, commit: string, path: string): Promise<CoreBlob> {
  const { bytes, text, code, isCut } = await git(folder, ["cat-file", "blob", `${commit}:${path}`], {
    maxBytes: MAX_TEXT,
    answers: [0, 128],
  });
  // A longer file has git killed at the limit, which leaves no exit code of 0. That isn't a
  // missing file: of 600 KB, the whole lines within the first 512 KB are returned as truncated.
  if (code !== 0 && !isCut) throw failure(404, `There is no file “${path}” here.`);
  if (bytes.subarray(0, 8000).includes(0)) {
    throw failure(415, "This file isn't text. Clone the repository to open it.");
  }
  return { text, truncated: isCut };
}

/**
 * Looks what pushes and merges have changed since the last time. Pages ask too, so that a control plane that ended
 * in the middle of a push catches up.
 */
export async function noteChanges(
  db: Database,
  folder: string,
  { id }: Pick<Repository, "id">,
): Promise<void> {
  const refs = await gitLine(folder, [
    "for-each-ref",
    "--format=%(objectname) %(refname)",
    "refs/heads",
    "refs/tags",
  ]);
  const hash = refs && createHash("sha256").update(refs).digest("hex");
  const known = db.get<{ refs_hash: string; default_branch: string; empty: number }>(
    "SELECT refs_hash, default_branch, empty FROM git_repositories WHERE id = ?",
    id,
  );
  if (!known || known.refs_hash === hash) return;
  // Tags count for the hash but not here, so a repository with nothing but tags is still empty.
  const branches = refs.split("\n").flatMap((line) => /^\S+ refs\/heads\/(.+)$/.exec(line)?.[1] ?? []);
  const [first] = branches;
  // Whoever pushes "master" to a new repository means that one.
  const adopted = known.empty && first && !branches.includes(known.default_branch) ? first : null;
  // HEAD is changed before the row. If this or the measuring fails, the old hash remains and the
  // next call does the work again.
  if (adopted) await setDefaultBranch(folder, adopted);
  db.run(
    `UPDATE git_repositories SET refs_hash = ?, empty = ?, size_bytes = ?, pushed_at = ?,
       default_branch = coalesce(?, default_branch)
     WHERE id = ?`,
    hash,
    Number(branches.length === 0),
    await measure(folder),
    new Date().toISOString(),
    adopted,
    id,
  );
  // `known` was read before the update, so an adopted branch has to take precedence over its
  // default.
  const commit = hasKeptText(folder) && (await findBranch(folder, adopted ?? known.default_branch));
  // Whoever searches next doesn't wait for it.
  if (commit) keepText(folder, commit).catch(() => {});
}

/** What a clone checks out. */
export const setDefaultBranch = (folder: string, branch: string) =>
  git(folder, ["symbolic-ref", "HEAD", `refs/heads/${branch}`]);

async function measure(folder: string): Promise<number> {
  const text = await gitLine(folder, ["count-objects", "-v"]);
  // git gives these sizes in units of 1024 bytes, loose objects and packs apart: "size: 12" and
  // "size-pack: 300" make 312 * 1024 = 319488 bytes. The colon keeps "size" from matching
  // "size-pack"; a line that isn't there counts as 0.
  const kilobytes = (name: string) => Number(new RegExp(`^${name}: (\\d+)$`, "m").exec(text)?.[1] ?? 0);
  return (kilobytes("size") + kilobytes("size-pack")) * 1024;
}
