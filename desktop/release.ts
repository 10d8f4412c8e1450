/** What an installed build knows of itself; a source checkout has no such file. */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";

const fileIn = (root: string) => path.join(root, "release.json");

export const isInstalled = (root: string): boolean => existsSync(fileIn(root));

/** The commit that the build was made of; "" in a source checkout, where git knows it. */
export const releasedCommit = (root: string): string =>
  isInstalled(root) ? (JSON.parse(readFileSync(fileIn(root), "utf8")) as { commit: string }).commit : "";

/** Notes that this version's window has opened. Without the note, a version that ends with an error gives way to the one before. */
export function noteThatItCameUp(root: string): void {
  try {
    writeFileSync(path.join(root, "came-up"), "");
  } catch {
    // Installed where this user may not write, it is updated by somebody else.
  }
}

/** The launcher notes there that a version beside this one didn't come up. */
export const hasFailedToStart = (root: string, version: string): boolean =>
  existsSync(path.join(root, "..", `${version}.failed`));
