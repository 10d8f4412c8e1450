import { randomBytes } from "node:crypto";
import {
  closeSync,
  existsSync,
  fchmodSync,
  fstatSync,
  fsyncSync,
  ftruncateSync,
  openSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  type Stats,
  statSync,
  writeSync,
} from "node:fs";
import { type FileHandle, mkdir, open, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import path from "node:path";
import { isAlive } from "./processes.ts";

/** Where this process notes the temporary files that it is writing; null: nowhere. */
let notes: string | null = null;

const unfinished = new Set<string>();
/** Whether it is a temporary file that this process is writing. */
export const isUnfinished = (file: string): boolean => unfinished.has(path.basename(file));

/**
 * Takes back what killed processes have left half done, as noted in `folder`, and notes there what this one does: removes
 * temporary files, and gives files that were being written in place their former content.
 */
export async function clearUnfinishedWrites(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  for (const name of await readdir(folder)) {
    if (isAlive(Number.parseInt(name, 10))) continue;
    const note = path.join(folder, name);
    if (name.endsWith(COPY)) bringBack(note);
    const temporary = name.endsWith(COPY) ? "" : await readFile(note, "utf8").catch(() => "");
    // The note itself may be torn.
    if (temporary.endsWith(`.${name.split("-")[1]}.tmp`))
      await rm(temporary, { recursive: true, force: true });
    await rm(note, { force: true });
  }
  notes = folder;
}

interface WriteOptions {
  /** The rights of the file. Without it, they stay; those of a new one are the usual. */
  mode?: number;
  /** Called when only the last step is left, as writing takes a while; what it throws leaves the file alone. */
  beforeReplacing?(): Promise<void> | void;
}

/** Where git keeps what the files of a work tree hold; those of a submodule or a further work tree lie elsewhere. */
function gitObjects(top: string): string {
  const follow = (file: string) => {
    const name = readFileSync(file, "utf8").replace(/^gitdir: /, "");
    return path.resolve(path.dirname(file), name.trimEnd());
  };
  const entry = path.join(top, ".git");
  const records = statSync(entry).isFile() ? follow(entry) : entry;
  const shared = path.join(records, "commondir");
  return path.join(existsSync(shared) ? follow(shared) : records, "objects");
}

/** Equal for two folders when a file that was made in one can be moved to the other, and has the right group there. */
function kindOf(folder: string): string {
  const { dev, gid, mode } = statSync(folder);
  return [dev, gid, mode & 0o2000].join();
}

interface Place {
  temporary: string;
  /** What has to go afterwards. */
  made: string;
}

/** Where the new content of a file can be written, the best place first. */
function placesFor(file: string, id: string): Place[] {
  const beside = `${file}.${id}.tmp`;
  const folder = realpathSync.native(path.dirname(file));
  const isTop = (place: string) => existsSync(path.join(place, ".git"));
  let top = folder;
  while (!isTop(top) && top !== path.dirname(top)) top = path.dirname(top);
  if (!isTop(top)) return [{ temporary: beside, made: beside }];
  // Beside the file, a commit could take it along. git passes over whatever lies in a folder of this name.
  const passedOver = { temporary: path.join(beside, ".git", "new"), made: beside };
  try {
    const objects = gitObjects(top);
    // Nobody watches that folder, and git itself removes what has such a name and is old.
    const unseen = path.join(objects, `tmp_tarnwick.${id}.tmp`);
    if (kindOf(objects) === kindOf(folder)) return [{ temporary: unseen, made: unseen }, passedOver];
  } catch {
    // The records are gone, or another user's.
  }
  return [passedOver];
}

/** Node.js itself says of a disk that can only be read that the folder above is missing. */
async function makeFolder(folder: string): Promise<void> {
  if (existsSync(folder)) return;
  await makeFolder(path.dirname(folder));
  await mkdir(folder).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== "EEXIST") throw error;
  });
}

/** Whoever has no room to replace a file has none to write it in place either. */
const NO_ROOM = ["ENOSPC", "EDQUOT"];

/**
 * Writes a whole file. Its owner, group, rights and links stay as they were.
 *
 * Where the system lets a new file take its place that is like it, a reader finds either the old or the new content, also
 * after a crash. Elsewhere it is written in place: one with several names, another user's, one that is mounted by itself
 * or lies in a closed folder. A copy of its old content is kept until that is done.
 */
export async function writeFileAtomic(
  file: string,
  data: string | Uint8Array,
  options: WriteOptions = {},
): Promise<void> {
  const before = await stat(file).catch(() => null);
  if (!before) await makeFolder(path.dirname(path.resolve(file)));
  // The temporary name is unique per write: two writers of one file must not share a half-written one.
  const id = randomBytes(6).toString("hex");
  let refusal: unknown;
  for (const place of before && before.nlink > 1 ? [] : placesFor(path.resolve(file), id)) {
    try {
      return await replaceFrom(place, file, data, { ...options, id, before });
    } catch (error) {
      // What the system refuses at the one place, it may allow at the next.
      const { code } = error as NodeJS.ErrnoException;
      if (!code || NO_ROOM.includes(code)) throw error;
      refusal = error;
    }
  }
  if (!before) throw refusal;
  await options.beforeReplacing?.();
  writeInPlace(file, Buffer.from(data), id, options.mode);
}

async function replaceFrom(
  { temporary, made }: Place,
  file: string,
  data: string | Uint8Array,
  { id, mode, before, beforeReplacing }: WriteOptions & { id: string; before: Stats | null },
): Promise<void> {
  const note = notes && path.join(notes, `${process.pid}-${id}`);
  unfinished.add(path.basename(made));
  try {
    // Only for tidying up: without it the file is saved all the same.
    if (note) await writeFile(note, made, { mode: 0o600 }).catch(() => {});
    await makeFolder(path.dirname(temporary));
    const handle = await open(temporary, "wx", mode);
    try {
      if (before) await makeAlike(handle, before, mode);
      await handle.writeFile(data);
      await handle.sync();
    } finally {
      await handle.close();
    }
    await beforeReplacing?.();
    // At once: what others write between that look at the file and this would be lost.
    renameSync(temporary, file);
    if (made !== temporary) await rm(made, { recursive: true }).catch(() => {});
  } catch (error) {
    await rm(made, { recursive: true, force: true });
    throw error;
  } finally {
    unfinished.delete(path.basename(made));
    if (note) await rm(note, { force: true });
  }
}

/** Fails where only the administrator could do it. */
async function makeAlike(handle: FileHandle, { uid, gid, mode }: Stats, wanted = mode): Promise<void> {
  const made = await handle.stat();
  if (made.uid !== uid || made.gid !== gid) await handle.chown(uid, gid);
  await handle.chmod(wanted & 0o7777);
}

const COPY = ".copy";
/** A file that was changed so long after its writing began is somebody else's work. */
const LONGEST_WRITING_MS = 10_000;

/** All without a pause, in which others could write. */
function writeInPlace(file: string, data: Buffer, id: string, mode?: number): void {
  const old = readFileSync(file);
  const copy = notes && path.join(notes, `${process.pid}-${id}${COPY}`);
  const opened = openSync(file, "r+");
  try {
    if (copy) keepCopy(copy, file, old);
    if (mode !== undefined && mode !== (fstatSync(opened).mode & 0o7777)) fchmodSync(opened, mode);
    let failure: unknown;
    try {
      fill(opened, data);
    } catch (error) {
      failure = error;
      fill(opened, old);
    }
    // Not where both have failed: the next start tries once more.
    if (copy) rmSync(copy, { force: true });
    if (failure) throw failure;
  } finally {
    closeSync(opened);
  }
}

function fill(opened: number, data: Buffer): void {
  for (let done = 0; done < data.length; ) done += writeSync(opened, data, done, data.length - done, done);
  ftruncateSync(opened, data.length);
  fsyncSync(opened);
}

function keepCopy(copy: string, file: string, old: Buffer): void {
  const head = Buffer.from(`${JSON.stringify({ file: path.resolve(file), size: old.length })}\n`);
  const opened = openSync(copy, "wx", 0o600);
  try {
    fill(opened, Buffer.concat([head, old]));
  } catch (error) {
    rmSync(copy, { force: true });
    throw error;
  } finally {
    closeSync(opened);
  }
}

function bringBack(copy: string): void {
  try {
    const content = readFileSync(copy);
    const end = content.indexOf("\n");
    const { file, size } = JSON.parse(content.toString("utf8", 0, end)) as { file: string; size: number };
    const old = content.subarray(end + 1);
    // A torn copy is of a file that nothing was written to yet.
    if (old.length !== size || statSync(file).mtimeMs > statSync(copy).mtimeMs + LONGEST_WRITING_MS) return;
    const opened = openSync(file, "r+");
    try {
      fill(opened, old);
    } finally {
      closeSync(opened);
    }
  } catch (error) {
    console.warn("[files] A file that was being written can't be brought back:", error);
  }
}
