import { existsSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";

/**
 * The repository that a folder lies in; the folder itself without one. One around the home folder, or all of the disk,
 * is no project.
 */
export function repositoryOf(folder: string): string {
  const home = homedir();
  for (let top = folder; top !== home && top !== path.dirname(top); top = path.dirname(top))
    if (existsSync(path.join(top, ".git"))) return top;
  return folder;
}
