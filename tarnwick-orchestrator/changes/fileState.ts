import type { BigIntStats } from "node:fs";
import { chmod, lstat, readFile, readlink, rm, symlink } from "node:fs/promises";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { writeFileAtomic } from "../../system/atomicFile.ts";
import { decodeText } from "../workspace/encodings.ts";
import { readCommitted } from "./committedFiles.ts";
import { idOf, type KeptFiles } from "./keptFiles.ts";
import { type KeptRights, withProgram } from "./keptRights.ts";

/** Larger files can't be compared, and would fill the disk. */
const MAX_BYTES = 20 * 1024 * 1024;
/** The clock of a file system goes in steps: what was written just before may change again in the same one. */
const CLOCK_STEP_MS = 20;

/** Files that are written from now on bear a later time than `time`. */
export async function laterThan(time: number): Promise<void> {
  const rest = time + CLOCK_STEP_MS - Date.now();
  if (rest > 0) await pause(rest);
}

/** Programs and links have a sign behind the id of their content. */
export type Sign = "" | "x" | "l";

export interface FileState {
  /** Tells one state from another. */
  name: string;
  content: Buffer;
}
/** What was done to a file at one time. */
export interface FileChange {
  before: FileState | null;
  after: FileState | null;
  order: number;
  /** Afterwards the file was as in the commit before, or a stash has the state before. */
  isAside?: boolean;
  /** The file was as in the last commit. */
  wasCommitted?: boolean;
  /** The file lay there before. */
  movedFrom?: string;
}

/** null: no file. undefined: it can't be known. */
export type MaybeState = FileState | null | undefined;

export const signOf = (name: string): Sign => (/[xl]$/.exec(name)?.[0] ?? "") as Sign;

/** Edits go through a link; what a command did to the link itself stays with it. */
export const isLink = (name: string | null): boolean => name !== null && signOf(name) === "l";

export const makeState = (content: Buffer, sign: Sign): FileState => ({
  name: idOf(content) + sign,
  content,
});

/** null: no file. undefined: it has no text. */
export function textOf(state: FileState | null): string | null | undefined {
  if (!state) return null;
  return signOf(state.name) === "l" ? undefined : (decodeText(state.content) ?? undefined);
}

export const linesWithText = (state: FileState | null): Set<string> =>
  new Set(((state && textOf(state)) ?? "").split("\n").filter((line) => line.trim()));

/** Such a file isn't read. */
export const isLarge = (state: FileState): boolean => state.content.length > MAX_BYTES;

/** Another content of the same file. */
export const stateBeside = (content: Uint8Array, other: FileState | null): FileState =>
  makeState(Buffer.from(content), other ? signOf(other.name) : "");

export async function stateInCommit(folder: string, commit: string, file: string): Promise<FileState | null> {
  const committed = await readCommitted(folder, commit, file);
  const signs = { "100644": "", "100755": "x", "120000": "l" } as const;
  return committed && makeState(committed.content, signs[committed.mode]);
}

/** By the name that an event gave. */
export async function keptState(name: string | null, kept: KeptFiles): Promise<MaybeState> {
  if (name === null) return null;
  const content = await kept.read(name.replace(/[xl]$/, ""));
  return content ? { name, content } : undefined;
}

export interface Glimpse {
  /** Another one means that the file may have changed; "" without a file. */
  stamp: string;
  mode?: number;
  state: MaybeState;
}

/** Null where there is no file. */
async function readStats(file: string): Promise<BigIntStats | null> {
  const stats = await lstat(file, { bigint: true }).catch(() => null);
  return stats?.isFile() || stats?.isSymbolicLink() ? stats : null;
}

const stampOf = (stats: BigIntStats | null): string =>
  stats ? [stats.ino, stats.size, stats.mode, stats.mtimeNs, stats.ctimeNs].join() : "";

/** Tells whether a file may have changed, without reading it. */
export const readStamp = async (file: string): Promise<string> => stampOf(await readStats(file));

/**
 * Whether a file was there at a moment, at whatever place; what came afterwards came `laterThan` it. Only Linux keeps the time of
 * its birth from everybody: elsewhere whoever unpacks a file may set it, and one that was moved counts as new.
 */
export async function isOlder(file: string, time: number): Promise<boolean> {
  const stats = await lstat(file).catch(() => null);
  if (!stats) return false;
  const bornAt = (process.platform === "linux" && stats.birthtimeMs) || stats.ctimeMs;
  return Math.floor(Math.min(bornAt, stats.ctimeMs)) <= time;
}

/** Of a file that is gone, its folder tells. */
export async function isChangedAfter(file: string, time: number): Promise<boolean> {
  const stats = await lstat(file).catch(() => null);
  return stats ? stats.ctimeMs > time : isChangedAfter(path.dirname(file), time);
}

/** Reads files, but only those again that have changed. */
export class FileReader {
  readonly #seen = new Map<string, Glimpse>();

  forget(): void {
    this.#seen.clear();
  }

  /** Undefined when the file has changed since it was read, or never was. */
  async lookAgain(file: string): Promise<Glimpse | undefined> {
    const known = this.#seen.get(file);
    return known?.stamp === stampOf(await readStats(file)) ? known : undefined;
  }

  async look(file: string, reads: boolean): Promise<Glimpse> {
    const stats = await readStats(file);
    const stamp = stampOf(stats);
    if (!stats) return { stamp, state: null };
    const mode = Number(stats.mode);
    if (!reads || stats.size > MAX_BYTES) return { stamp, mode, state: undefined };
    const isLink = stats.isSymbolicLink();
    const content = await (isLink ? readlink(file, { encoding: "buffer" }) : readFile(file)).catch(
      () => null,
    );
    if (!content) return { stamp, mode, state: undefined };
    const glimpse = { stamp, mode, state: makeState(content, isLink ? "l" : mode & 0o100 ? "x" : "") };
    if (Date.now() - Number(stats.ctimeMs) > CLOCK_STEP_MS) this.#seen.set(file, glimpse);
    return glimpse;
  }
}

export const readState = async (file: string): Promise<MaybeState> =>
  (await new FileReader().look(file, true)).state;

/** Brings a file into a state, whatever it is now. Its rights stay, or are those that it had last. */
export async function writeState(file: string, state: FileState | null, rights: KeptRights): Promise<void> {
  const sign = state && signOf(state.name);
  if (!state || sign === "l") await rm(file, { force: true });
  if (!state) return;
  await rights.makeFolder(path.dirname(file));
  if (sign === "l") return symlink(state.content, file);
  const before = await lstat(file).catch(() => null);
  if (before?.isSymbolicLink()) await rm(file);
  const known = before?.isFile() ? before.mode & 0o7777 : await rights.ofFile(file);
  await writeFileAtomic(file, state.content, known === undefined ? {} : { mode: known });
  const { mode } = await lstat(file);
  const wanted = withProgram(known ?? mode, sign === "x");
  // Only a file's owner may do this.
  if (wanted !== (mode & 0o7777)) await chmod(file, wanted);
}
