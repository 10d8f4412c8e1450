/** What a pull request would bring in, and whether that fits: worked out by git from the two branches. */
import { failure } from "../shared/errors.ts";
import { git, gitLine, splitRecords } from "./git.ts";

export interface Comparison {
  /** Where the source left the target; the target itself when they have no commit in common. */
  base_commit: string;
  source_commit: string;
  target_commit: string;
  additions: number;
  deletions: number;
  changed_files: number;
  mergeable: boolean;
}

export async function compare(folder: string, target: string, source: string): Promise<Comparison> {
  const base = await commonCommit(folder, target, source);
  const [files, tree] = await Promise.all([
    listChangedFiles(folder, base ?? target, source),
    base && mergedTree(folder, target, source),
  ]);
  const sum = (what: "additions" | "deletions") => files.reduce((total, file) => total + file[what], 0);
  return {
    base_commit: base ?? target,
    source_commit: source,
    target_commit: target,
    additions: sum("additions"),
    deletions: sum("deletions"),
    changed_files: files.length,
    mergeable: Boolean(tree),
  };
}

export async function commonCommit(folder: string, one: string, other: string): Promise<string | null> {
  return (await gitLine(folder, ["merge-base", one, other], { answers: [0, 1] })) || null;
}

const UNKNOWN_OPTION = 129;

/** The files as they are after the merge; null when both sides have changed the same lines. */
export async function mergedTree(folder: string, target: string, source: string): Promise<string | null> {
  const merge = ["merge-tree", "--write-tree", "--no-messages", target, source];
  const { code, text } = await git(folder, merge, { answers: [0, 1, UNKNOWN_OPTION] });
  if (code === UNKNOWN_OPTION) {
    throw failure(503, "Pull requests need git 2.38 or later where the control plane runs.");
  }
  return code === 0 ? text.trim() : null;
}

export interface ChangedFile {
  path: string;
  additions: number;
  deletions: number;
  /** Not counted in lines. */
  isBinary: boolean;
}

export const DIFF = ["diff", "--no-ext-diff", "--no-textconv", "--no-color", "--find-renames"];

export async function listChangedFiles(folder: string, from: string, to: string): Promise<ChangedFile[]> {
  const { text } = await git(folder, [...DIFF, "--numstat", "-z", from, to, "--"]);
  return parseChangedFiles(text);
}

/** Of "--numstat -z". */
export function parseChangedFiles(text: string): ChangedFile[] {
  const records = splitRecords(text);
  const files: ChangedFile[] = [];
  while (records.length > 0) {
    // "12\t3\tpath"; of a renamed file the path is empty, and the old and the new one follow.
    const [additions, deletions, ...name] = (records.shift() as string).split("\t");
    const path = name.join("\t") || (records.splice(0, 2)[1] ?? "");
    files.push({
      path,
      additions: Number(additions) || 0,
      deletions: Number(deletions) || 0,
      isBinary: additions === "-",
    });
  }
  return files;
}

const MAX_PATCH = 1024 * 1024;

export async function readPatch(folder: string, from: string, to: string) {
  const { text, isCut } = await git(folder, [...DIFF, from, to, "--"], { maxBytes: MAX_PATCH });
  return { patch: text, truncated: isCut };
}
