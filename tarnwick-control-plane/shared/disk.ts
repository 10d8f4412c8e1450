import { statfsSync } from "node:fs";

/** The database and everybody else need room, too. */
const KEPT_FREE = 500 * 1024 * 1024;

/** How many bytes may still be stored in the folder. */
export function roomIn(folder: string): number {
  const { bavail, bsize } = statfsSync(folder);
  return Math.max(0, bavail * bsize - KEPT_FREE);
}
