import { randomBytes } from "node:crypto";
import { renameSync } from "node:fs";
import { mkdir, open, readdir, readFile, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { isAlive } from "./processes.ts";

/** Where this process notes the temporary files that it is writing; null: nowhere. */
let notes: string | null = null;

const unfinished = new Set<string>();
/** Whether it is a temporary file that this process is writing. */
export const isUnfinished = (file: string): boolean => unfinished.has(path.basename(file));

/**
 * Removes the temporary files that killed processes have left beside people's own, as noted in `folder`, and notes
 * there what this one writes.
 */
export async function clearUnfinishedWrites(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  for (const name of await readdir(folder)) {
    if (isAlive(Number.parseInt(name, 10))) continue;
    const note = path.join(folder, name);
    const temporary = await readFile(note, "utf8").catch(() => "");
    // The note itself may be torn.
    if (temporary.endsWith(`.${name.split("-")[1]}.tmp`)) await rm(temporary, { force: true });
    await rm(note, { force: true });
  }
  notes = folder;
}

interface WriteOptions {
  mode?: number;
  /** Called when only the last step is left, as writing takes a while; what it throws leaves the file alone. */
  beforeReplacing?(): Promise<void> | void;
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
  const temporary = path.resolve(`${file}.${id}.tmp`);
  const note = notes && path.join(notes, `${process.pid}-${id}`);
  unfinished.add(path.basename(temporary));
  try {
    // Only for tidying up: without it the file is saved all the same.
    if (note) await writeFile(note, temporary, { mode: 0o600 }).catch(() => {});
    const handle = await open(temporary, "wx", options.mode ?? 0o666);
    try {
      await handle.writeFile(data);
      await handle.sync();
    } finally {
      await handle.close();
    }
    await options.beforeReplacing?.();
    // At once: what others write between that look at the file and this would be lost.
    renameSync(temporary, file);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  } finally {
    unfinished.delete(path.basename(temporary));
    if (note) await rm(note, { force: true });
  }
}
