/** The file that Slack gives to somebody who leaves: lists of people and channels, and a folder for each channel. */
import type { Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { type Entry, fromRandomAccessReaderPromise, RandomAccessReader } from "yauzl";
import type { ZodType } from "zod";
import type { FileStore } from "../../files/fileStore.ts";
import { failure } from "../../shared/errors.ts";

export interface SlackArchive {
  /** The records of a list, without those that can't be read; none when there is no such list. */
  readList<T>(name: string, record: ZodType<T>): Promise<T[]>;
  /** The lists in a channel's folder, one for each day, the oldest first. */
  daysOf(folder: string): string[];
  close(): void;
}

/** Read whole, so a small archive mustn't unpack to more than there is memory for. */
const MAX_LIST = 100 * 1024 * 1024;

class StoredZip extends RandomAccessReader {
  readonly #open: (piece: { start: number; end: number }) => Readable;
  constructor(open: (piece: { start: number; end: number }) => Readable) {
    super();
    this.#open = open;
  }
  override _readStreamForRange(start: number, end: number): Readable {
    return this.#open({ start, end: end - 1 });
  }
}

export async function openSlackArchive(files: FileStore, fileId: string): Promise<SlackArchive> {
  const size = files.find(fileId)?.sizeBytes;
  if (size === undefined) throw failure(410, "The file isn't there any more. Upload it again.");
  const entries = new Map<string, Entry>();
  const zip = await fromRandomAccessReaderPromise(new StoredZip((piece) => files.open(fileId, piece)), size, {
    autoClose: false,
  }).catch(() => {
    throw failure(422, "This isn't a .zip file, or it is damaged.");
  });
  for await (const entry of zip.eachEntry()) entries.set(entry.fileName, entry);

  // Some programs pack the files with the folder that they lay in.
  const users = [...entries.keys()].find((name) => /(^|\/)users\.json$/.test(name));
  if (users === undefined) {
    zip.close();
    throw failure(422, "This isn't an export of a Slack workspace: it has no list of people.");
  }
  const root = users.slice(0, -"users.json".length);

  return {
    async readList(name, record) {
      const entry = entries.get(root + name);
      if (!entry) return [];
      if (entry.uncompressedSize > MAX_LIST) throw failure(422, `${name} in the export is too large.`);
      const content = JSON.parse(await text(await zip.openReadStreamPromise(entry))) as unknown;
      if (!Array.isArray(content)) return [];
      return content.flatMap((item) => record.safeParse(item).data ?? []);
    },
    daysOf: (folder) =>
      [...entries.keys()]
        .filter((name) => name.startsWith(`${root}${folder}/`) && name.endsWith(".json"))
        .map((name) => name.slice(root.length))
        .sort(),
    close: () => zip.close(),
  };
}
