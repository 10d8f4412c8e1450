/** What of the changes in a folder is an agent's own, ready to be committed. */
import type { ChangesOfFile } from "../../lib/fileChanges.ts";
import type { FileToCommit } from "../../services/git/commit.ts";
import { findOwnParts } from "../../services/orchestrator/index.ts";

export interface OwnWork {
  files: FileToCommit[];
  /** Files that also hold what others have changed. */
  mixed: string[];
  /** For the message. */
  diff: string;
}

/** `from`: the first change that counts, if nothing tells which are committed. */
export async function findOwnWork(
  changes: readonly (ChangesOfFile & { from: number })[],
  folder: string,
): Promise<OwnWork> {
  const parts = await findOwnParts(folder, changes);
  return {
    files: parts.flatMap(({ path, part, text = "", hash }) => {
      if (part === "none") return [];
      return part === "part" ? { path, text } : hash ? { path, hash } : path;
    }),
    mixed: parts.flatMap(({ path, isMixed }) => (isMixed ? [path] : [])),
    diff: parts.map(({ unified }) => unified).join("\n"),
  };
}

export const pathToCommit = (file: FileToCommit): string => (typeof file === "string" ? file : file.path);

const MOST_NAMES = 5;

export function shortList(paths: readonly string[]): string {
  const more = paths.length - MOST_NAMES;
  return paths.slice(0, MOST_NAMES).join(", ") + (more > 0 ? ` and ${more.toLocaleString("en")} more` : "");
}

/** A sentence to stand behind others; "" when nothing was left out. */
export const tellLeftOut = (paths: readonly string[]): string =>
  paths.length > 0 ? ` Changes that aren't surely the agent's own were left out: ${shortList(paths)}.` : "";
