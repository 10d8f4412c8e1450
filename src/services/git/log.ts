import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { changedPath, quotePath } from "./paths.ts";
import { readGit, runLook } from "./run.ts";

export interface CommitLogEntry {
  sha: string;
  shortSha: string;
  subject: string;
  author: string;
  email: string;
  /** ISO 8601. */
  date: string;
  /** "3 days ago" */
  relative: string;
  parents: string[];
  /** "HEAD -> main, origin/main"; "" when nothing points here. */
  refs: string;
}

/** Fields end with the unit separator and records with the record separator: no subject holds them. */
const LOG_FORMAT = "%H%x1f%h%x1f%s%x1f%an%x1f%ae%x1f%cI%x1f%cr%x1f%P%x1f%D%x1e";
const FORMAT_ARG = `--pretty=format:${quoteShellArg(LOG_FORMAT)}`;

function parseLog(output: string): CommitLogEntry[] {
  return output.split("\x1e").flatMap((record) => {
    const [
      sha = "",
      shortSha = "",
      subject = "",
      author = "",
      email = "",
      date = "",
      relative = "",
      ...rest
    ] = record.replace(/^\n/, "").split("\x1f");
    const [parents, refs = ""] = rest;
    if (parents === undefined) return [];
    return [
      {
        sha,
        shortSha,
        subject,
        author,
        email,
        date,
        relative,
        parents: parents.split(/\s+/).filter(Boolean),
        refs: refs.trim(),
      },
    ];
  });
}

/**
 * Has git record how its commits hang together, unless it has: a list by date otherwise begins with reading the whole
 * history, which takes seconds where that is long.
 */
export async function indexHistory(root?: string): Promise<void> {
  await runLook(
    `info=$(git rev-parse --git-path objects/info) || exit 0
[ -e "$info/commit-graph" ] || [ -e "$info/commit-graphs" ] || git commit-graph write --reachable --no-progress`,
    root,
  );
}

/** Newest first; without a branch the commits of all, but not those that only keep checkpoints or stashes. */
export async function getLog(
  { limit = 200, branch }: { limit?: number; branch?: string } = {},
  root?: string,
): Promise<CommitLogEntry[]> {
  const range = branch ? quoteShellArg(branch) : "--exclude='refs/tarnwick/*' --exclude=refs/stash --all";
  return parseLog((await readGit(`log ${range} --date-order -n ${limit} ${FORMAT_ARG}`, root)) ?? "");
}

export async function getFileHistory(path: string, root?: string, limit = 100): Promise<CommitLogEntry[]> {
  const file = quotePath(changedPath(path));
  return parseLog(
    (await readGit(`--literal-pathspecs log --follow -n ${limit} ${FORMAT_ARG} -- ${file}`, root)) ?? "",
  );
}
