import { mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import path from "node:path";

/** A secret that has to stay the same, in a file of its own; made when it is needed first. */
export function keepSecret(file: string, make: () => Buffer | string): Buffer {
  try {
    return readFileSync(file);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
  }
  mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
  // Never half a secret under the real name.
  writeFileSync(`${file}.new`, make(), { mode: 0o600, flush: true });
  renameSync(`${file}.new`, file);
  return readFileSync(file);
}
