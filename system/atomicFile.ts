import { randomBytes } from "node:crypto";
import { existsSync, readFileSync, realpathSync, renameSync, statSync } from "node:fs";
import { mkdir, open, readdir, readFile, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { isAlive } from "./processes.ts";

/** Where this process notes the temporary files that it is writing; null: nowhere. */
let notes: string | null = null;

const unfinished = new Set<string>();
/** Whether it is a temporary file that this process is writing. */
export const isUnfinished = (file: string): boolean => unfinished.has(path.basename(file));

/** Removes the temporary files that killed processes have left, as noted in `folder`, and notes there its own. */
export async function clearUnfinishedWrites(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  for (const name of await readdir(folder)) {
    if (isAlive(Number.parseInt(name, 10))) continue;
    const note = path.join(folder, name);
    const temporary = await readFile(note, "utf8").catch(() => "");
    // The note itself may be torn.
    if (temporary.endsWith(`.${name.split("-")[1]}.tmp`))
      await rm(temporary, { recursive: true, force: true });
    await rm(note, { force: true });
  }
  notes = folder;
}

interface WriteOptions {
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

/**
 * Replaces a whole file so that a reader, also one after a crash, finds either the old or the new content.
 * The temporary name is unique per write: two writers of one file must not share a half-written one.
 */
export async function writeFileAtomic(
  file: string,
  data: string | Uint8Array,
  options: WriteOptions = {},
): Promise<void> {
  await mkdir(path.dirname(file), { recursive: true });
  const id = randomBytes(6).toString("hex");
  const places = placesFor(path.resolve(file), id);
  for (const place of places) {
    try {
      return await replaceFrom(place, file, data, { ...options, id });
    } catch (error) {
      // What the system refuses at the one place, it may allow at the next.
      if (place === places.at(-1) || !(error as NodeJS.ErrnoException).code) throw error;
    }
  }
}

async function replaceFrom(
  { temporary, made }: Place,
  file: string,
  data: string | Uint8Array,
  { id, mode = 0o666, beforeReplacing }: WriteOptions & { id: string },
): Promise<void> {
  const note = notes && path.join(notes, `${process.pid}-${id}`);
  unfinished.add(path.basename(made));
  try {
    // Only for tidying up: without it the file is saved all the same.
    if (note) await writeFile(note, made, { mode: 0o600 }).catch(() => {});
    if (temporary !== made) await mkdir(path.dirname(temporary), { recursive: true });
    const handle = await open(temporary, "wx", mode);
    try {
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
