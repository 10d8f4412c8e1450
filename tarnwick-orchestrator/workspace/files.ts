import { readFileSync } from "node:fs";
import { readdir, readFile, stat } from "node:fs/promises";
import path from "node:path";
import { compareNames } from "../../src/lib/format/compareNames.ts";
import { createListeners } from "../../src/lib/listeners.ts";
import { messageOf } from "../../src/lib/messageOf.ts";
import type { TreeEntry } from "../../src/lib/orchestratorApi.ts";
import { isUnfinished, writeFileAtomic } from "../../system/atomicFile.ts";
import { createSerial } from "../../system/serial.ts";
import { RequestError } from "../requestError.ts";
import { decodeFile, decodeState, encodeFile } from "./encodings.ts";
import { realPlace } from "./roots.ts";

const MAX_TEXT_BYTES = 50 * 1024 * 1024;

function errorCode(error: unknown): string {
  return (error as NodeJS.ErrnoException).code ?? "";
}

/** Errors of a drive that was taken out, or of a computer whose files can't be reached. */
const GONE = ["EIO", "ENODEV", "ENXIO", "ESTALE", "ENOTCONN", "EHOSTDOWN", "ETIMEDOUT"];

/** Turns a file-system error into an answer. Only a missing file may say 404: callers then write a new one. */
function fileError(error: unknown, shown: string): Error {
  if (error instanceof RequestError) return error;
  const code = errorCode(error);
  if (code === "ENOENT") return new RequestError(404, `There is no ${shown}.`);
  if (code === "EROFS") return new RequestError(403, `${shown} lies on a disk that can only be read.`);
  if (GONE.includes(code)) return new RequestError(503, `The disk with ${shown} doesn't answer.`);
  if (["EACCES", "EPERM"].includes(code))
    return new RequestError(403, `The system refuses access to ${shown}.`);
  if (code === "EISDIR") return new RequestError(400, `${shown} is a folder.`);
  if (code === "ENOTDIR") return new RequestError(400, `${shown} isn't inside a folder.`);
  return new RequestError(500, `${shown}: ${messageOf(error)}`);
}

/** Children of a folder, folders first, each group by name. `shown` is the folder relative to its root. */
export async function listFolder(folder: string, shown: string): Promise<TreeEntry[]> {
  const prefix = shown.split(path.sep).filter((part) => part !== "" && part !== ".");
  try {
    const entries = (await readdir(folder, { withFileTypes: true })).filter(
      ({ name }) => !isUnfinished(name),
    );
    const listed = await Promise.all(
      entries.map(async (entry) => ({
        name: entry.name,
        path: [...prefix, entry.name].join("/"),
        is_dir: entry.isSymbolicLink()
          ? await stat(path.join(folder, entry.name)).then(
              (target) => target.isDirectory(),
              () => false,
            )
          : entry.isDirectory(),
      })),
    );
    return listed.sort((a, b) => Number(b.is_dir) - Number(a.is_dir) || compareNames(a.name, b.name));
  } catch (error) {
    throw fileError(error, shown || "the folder");
  }
}

/** Refuses pipes: reading one waits until somebody writes into it, and after a few of those no file can be read any more. */
async function sizeOf(file: string, shown: string): Promise<number> {
  const stats = await stat(file);
  if (!stats.isFile() && !stats.isDirectory())
    throw new RequestError(415, `${shown} is no file with a text.`);
  return stats.size;
}

export async function readBytes(file: string, shown: string): Promise<Buffer<ArrayBuffer>> {
  try {
    await sizeOf(file, shown);
    return await readFile(file);
  } catch (error) {
    throw fileError(error, shown);
  }
}

export async function readText(file: string, shown: string, maxBytes = MAX_TEXT_BYTES): Promise<string> {
  try {
    if ((await sizeOf(file, shown)) > maxBytes)
      throw new RequestError(413, `${shown} is too large to open as text.`);
  } catch (error) {
    throw fileError(error, shown);
  }
  const text = await decodeFile(realPlace(file), await readBytes(file, shown));
  if (text === null) throw new RequestError(415, `${shown} is no text in an encoding that is known here.`);
  return text;
}

/** For a command that is given text of a file, and prints it: both in the encoding of the file. */
export interface Coding {
  encode(text: string): Promise<Buffer>;
  decode(bytes: Buffer): Promise<string>;
}

export async function codingOf(file: string, shown: string): Promise<Coding> {
  const place = realPlace(file);
  await readText(file, shown).catch(() => {});
  return {
    encode: (text) => encodeFile(place, text, shown),
    decode: async (bytes) => (await decodeState(place, bytes)) ?? bytes.toString(),
  };
}

const changes = createSerial();
/** Runs `work`, which makes a file's next text from the present one, while nothing else in this service changes the file. */
export const aloneWith = <T>(file: string, work: () => Promise<T>): Promise<T> =>
  changes(realPlace(file), work);

/** The text; null where there is no file. */
export async function readTextIfThere(file: string, shown: string): Promise<string | null> {
  try {
    return await readText(file, shown);
  } catch (error) {
    if (error instanceof RequestError && error.status === 404) return null;
    throw error;
  }
}

/** A change of one file by the service itself; null stands for no file. */
export interface FileWrite {
  /** The file's real place, behind all links. */
  file: string;
  before: Uint8Array | null;
  after: Uint8Array | null;
  /** Rises from change to change. */
  order: number;
}
let lastOrder = 0;
/** In microseconds, so that it also rises from one start of the service to the next. */
export function nextOrder(): number {
  lastOrder = Math.max(Date.now() * 1000, lastOrder + 1);
  return lastOrder;
}
/** Tells what agents and the editor write, which would else pass for the work of a command that runs at the time. */
export const fileWrites = createListeners<FileWrite>();

/** Whether the file holds `content`, or is missing for null. Reads without a pause, in which somebody else could write. */
function holdsNow(file: string, content: Buffer | null): boolean {
  try {
    const bytes = readFileSync(file);
    return content !== null && bytes.equals(content);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return content === null;
    throw error;
  }
}

/**
 * Creates missing folders and writes through links. `replaces`: writes only where the file still holds this text, or isn't
 * there (null).
 */
export async function writeText(
  file: string,
  content: string,
  shown: string,
  replaces?: string | null,
): Promise<void> {
  const place = realPlace(file);
  const requireSame = (isSame: boolean) => {
    if (!isSame) throw new RequestError(409, `${shown} has changed meanwhile.`);
  };
  try {
    requireSame(replaces === undefined || (await readTextIfThere(place, shown)) === replaces);
    const replaced = typeof replaces === "string" ? await encodeFile(place, replaces, shown) : replaces;
    const beforeReplacing = () => requireSame(replaced === undefined || holdsNow(place, replaced));
    const before = await stat(place).catch(() => null);
    if (before?.isDirectory()) throw new RequestError(400, `${shown} is a folder.`);
    const old = before && (await readBytes(place, shown));
    if (old && replaces === undefined) await decodeFile(place, old);
    const after = old ? await encodeFile(place, content, shown) : Buffer.from(content);
    await writeFileAtomic(place, after, { beforeReplacing });
    fileWrites.notify({ file: place, before: old, after, order: nextOrder() });
  } catch (error) {
    throw fileError(error, shown);
  }
}

/** Makes a file's next text from the present one, null where there is no file. `change` answers null to leave it alone. */
export const changeText = (
  file: string,
  shown: string,
  change: (text: string | null) => string | null | Promise<string | null>,
): Promise<void> =>
  aloneWith(file, async () => {
    const before = await readTextIfThere(file, shown);
    const after = await change(before);
    if (after !== null && after !== before) await writeText(file, after, shown, before);
  });
