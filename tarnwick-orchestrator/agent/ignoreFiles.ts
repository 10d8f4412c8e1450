import { lstat, readFile } from "node:fs/promises";
import path from "node:path";
import ignore, { type Ignore } from "ignore";
import { settingPlaces } from "../../src/lib/agentWorktrees.ts";
import type { AgentWishes } from "../../src/lib/orchestratorApi.ts";

const FILE_NAME = ".tarnwickignore";

/** Answers whether searches leave a file out, given by its full path. */
export type IsIgnored = (absolute: string) => boolean;

const foldersAbove = (folder: string): string[] => {
  const parent = path.dirname(folder);
  return parent === folder ? [] : [parent, ...foldersAbove(parent)];
};

async function readRules(folder: string, skipLink: boolean): Promise<{ folder: string; rules: Ignore }[]> {
  for (const place of settingPlaces(folder)) {
    const file = path.join(place, FILE_NAME);
    try {
      if (skipLink && (await lstat(file)).isSymbolicLink()) return [];
      return [{ folder, rules: ignore().add(await readFile(file, "utf8")) }];
    } catch {
      // None there.
    }
  }
  return [];
}

/** The user's own ignore file of the folder; with the wish for it, those of the folders above as well. */
export async function readIgnoreFiles(root: string, wishes: AgentWishes = {}): Promise<IsIgnored> {
  const folders = wishes.ignore_from_parents ? [root, ...foldersAbove(root)] : [root];
  const read = folders.map((folder) => readRules(folder, wishes.ignore_skips_links ?? false));
  const files = (await Promise.all(read)).flat();
  return (absolute) =>
    files.some(({ folder, rules }) => {
      const place = path.relative(folder, absolute).split(path.sep).join("/");
      return ignore.isPathValid(place) && rules.ignores(place);
    });
}
