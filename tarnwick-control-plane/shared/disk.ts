import { statfsSync } from "node:fs";

/** The database and everybody else need room, too. */
const KEPT_FREE = 500 * 1024 * 1024;

/** How many bytes may still be stored in the folder. */
export function roomIn(folder: string): number {
  const { bavail, bsize } = statfsSync(folder);
  return Math.max(0, bavail * bsize - KEPT_FREE);
}

/** SQLite's codes for a full disk; where only the index beside its file can't grow, it speaks of an I/O error. */
const SQLITE_FULL = [13, 4874];

/** Whoever reads this may use the server of a team. */
export const DISK_FULL =
  "The disk is full on the computer that keeps your account. Once there is room, changes are possible again.";

/** The database couldn't store something, and will once there is room. */
export const isDatabaseFull = (error: unknown): boolean =>
  SQLITE_FULL.includes((error as { errcode?: number } | null)?.errcode ?? 0);

/** Whether the database or a file couldn't be written for want of room. */
export const isDiskFull = (error: unknown): boolean =>
  isDatabaseFull(error) || ["ENOSPC", "EDQUOT"].includes((error as { code?: string } | null)?.code ?? "");
