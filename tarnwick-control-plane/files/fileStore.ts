import { createReadStream, mkdirSync, mkdtempSync, type ReadStream, rmSync } from "node:fs";
import { open } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { PreviewSize } from "../../src/lib/filePreviews.ts";
import { createListeners } from "../../src/lib/listeners.ts";
import { messageOf } from "../../src/lib/messageOf.ts";
import { type Account, findAccount } from "../accounts/accounts.ts";
import { findReader, readerNow } from "../accounts/readers.ts";
import type { Services } from "../group.ts";
import { notifyOwners } from "../notifications/notifications.ts";
import { isDiskFull, roomIn } from "../shared/disk.ts";
import { failure } from "../shared/errors.ts";
import type { Piece } from "../shared/fileReply.ts";
import type { Background } from "../shared/lease.ts";
import { watchRight } from "../shared/watchRight.ts";
import { checkFile } from "./check.ts";
import { createPreviews } from "./previews.ts";
import {
  addFile,
  endCheck,
  type FileRecord,
  findFile,
  listAbandoned,
  listBroken,
  markArrived,
  type NewFile,
  renameFile,
  type StoredFile,
  startCheck,
  toFileRecord,
  useTicket,
} from "./records.ts";
import { readUpload } from "./upload.ts";

/** Where the application posts a form of `fields` and then `file`. Without a token: the fields hold a secret. */
export interface UploadTicket {
  file: FileRecord;
  upload: { url: string; fields: Record<string, string> };
}

/** The query of a download address. */
export interface SignedAddress {
  until?: string | undefined;
  reader?: string | undefined;
  signature?: string | undefined;
}

export type DecideRights = (account: Account, fileId: string, wanted: "read" | "add") => boolean | undefined;
export type MayRead = (account: Account, fileId: string) => boolean;

/** The files of all modules: their bytes in the data folder, what is known about them in the database. */
export interface FileStore extends Background {
  register(owner: Account, file: NewFile & { sizeBytes: number }): UploadTicket;
  /** Takes the form that `register` asked for. Whatever goes wrong, nothing of the file is left behind. */
  receive(form: Request): Promise<void>;
  /** Starts the check of a file that has arrived. */
  complete(owner: Account, id: string): FileRecord;
  /** For files that the control plane makes or fetches itself. Answers once the file was checked. */
  store(owner: Account, file: NewFile, content: Uint8Array | Readable): Promise<StoredFile>;
  find(id: string): StoredFile | undefined;
  isReadable(account: Account, id: string): boolean;
  /** Fails as if there were no such file when the account may not read it. */
  requireReadable(account: Account, id: string): StoredFile;
  /**
   * Beside the owner, and the workspace for a file that is open to it, a module may let others of the workspace
   * read a file: the members of a channel, the people a board is shared with. Whoever puts a file there must be
   * able to read it; otherwise anybody could open any file by its id.
   */
  allowReading(module: string, mayRead: MayRead): void;
  /**
   * In place of a file's owner and visibility and of all other modules, this one decides who may read what it keeps, and
   * who may still add what they had begun to upload; undefined for all other files. Whoever uploaded a version to a folder of others has
   * it only as long as the folder.
   */
  decideRights(decide: DecideRights): void;
  /** Hears of every file whose check has ended. */
  onChecked(listener: (file: StoredFile) => void): void;
  /**
   * An address that opens the file by itself, for a day and only as long as the reader, an account, may read the file
   * and stays signed in where the address was asked for.
   */
  downloadUrl(id: string, reader: string): string;
  /** The file's address, for whoever may read it and once it has passed the check. */
  requireDownloadUrl(account: Account, id: string): string;
  /** Whether an address that was made for this reader still opens the file. */
  isOpenTo(id: string, reader: string): boolean;
  /** The file that such an address still opens. */
  findSigned(id: string, address: SignedAddress): StoredFile | undefined;
  rename(id: string, name: string): void;
  open(id: string, piece?: Piece): ReadStream;
  /** A picture no larger than that, as WebP. Fails for what is no picture. */
  preview(id: string, size: PreviewSize): Promise<Buffer>;
  /** Each module removes only what it keeps itself; a file of another one stays. */
  remove(id: string, module: string): void;
}

const HOUR_MS = 3600_000;
const DAY_MS = 24 * HOUR_MS;

export function createFileStore({
  db,
  settings,
  vault,
  jobs,
  address,
}: Pick<Services, "db" | "settings" | "vault" | "jobs" | "address">): FileStore {
  const { dataFolder } = settings;
  const folder = dataFolder
    ? path.join(dataFolder, "files")
    : mkdtempSync(path.join(tmpdir(), "tarnwick-files-"));
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const readers = new Map<string, MayRead>();
  const deciders: DecideRights[] = [];
  const decide: DecideRights = (...asked) =>
    deciders.map((decider) => decider(...asked)).find((answer) => answer !== undefined);
  const checked = createListeners<StoredFile>();
  /** What is on its way to the disk just now. */
  const arriving = new Map<string, Promise<void>>();
  let closing = new AbortController();
  const pathOf = (id: string) => path.join(folder, id);
  const previews = createPreviews(pathOf);

  const remove = (id: string) => {
    // In this order, so that no bytes are left without a record when the process dies in between.
    rmSync(pathOf(id), { force: true });
    previews.remove(id);
    db.run("DELETE FROM files WHERE id = ?", id);
  };

  const save = async (file: StoredFile, content: Readable, sizeBytes?: number) => {
    let size = 0;
    const count = async function* (pieces: AsyncIterable<Buffer>) {
      for await (const piece of pieces) {
        size += piece.length;
        if (sizeBytes !== undefined && size > sizeBytes) break;
        yield piece;
      }
      if (sizeBytes !== undefined && size !== sizeBytes) {
        throw failure(
          size > sizeBytes ? 413 : 422,
          `The file isn't ${sizeBytes} bytes long, as it was announced.`,
        );
      }
    };
    // Opened beforehand: a stream that fails at once would still make the file, after it was removed.
    const target = await open(pathOf(file.id), "wx", 0o600);
    await pipeline(content, count, target.createWriteStream({ flush: true }));
    if (markArrived(db, file.id, size)) return;
    rmSync(pathOf(file.id), { force: true });
    throw failure(410, "This file was deleted meanwhile.");
  };

  /** All of a file or nothing. `work` says which one it is as soon as it knows. */
  const saveWhole = async (work: (begin: (id: string) => void) => Promise<void>) => {
    const ended = Promise.withResolvers<void>();
    let id = "";
    try {
      await work((begun) => {
        id = begun;
        arriving.set(id, ended.promise);
      });
    } catch (error) {
      if (id) remove(id);
      throw error;
    } finally {
      arriving.delete(id);
      ended.resolve();
    }
  };

  const removeLeftovers = (ids: string[]) => {
    for (const id of ids) if (!arriving.has(id)) remove(id);
  };

  const check = async (id: string, signal: AbortSignal) => {
    const file = findFile(db, id);
    if (!file) return;
    let status: StoredFile["status"] = "failed";
    let type: string | null = null;
    try {
      type = await checkFile(pathOf(id), file.contentType, signal);
      status = type === null ? "infected" : "clean";
    } catch (error) {
      if (signal.aborted) return;
      if (isDiskFull(error)) throw error;
      console.error(`[control-plane] ${id} can't be checked:`, error);
      const isKnown = file.visibility === "workspace" || findAccount(db, file.ownerId)?.role === "owner";
      notifyOwners(db, file.tenantId, {
        title: `${isKnown ? `“${file.name}”` : "A private file"} couldn't be checked`,
        body: messageOf(error),
      });
    }
    if (status !== "clean") rmSync(pathOf(id), { force: true });
    endCheck(db, id, status, type ?? file.contentType);
    checked.notify({ ...file, status });
  };
  jobs.define<{ id: string }>("check-file", ({ input, signal }) => check(input.id, signal), { atOnce: 2 });

  const findReadable = (account: Account, id: string) => {
    const file = findFile(db, id);
    if (file?.tenantId !== account.tenantId) return undefined;
    const isOpen =
      decide(account, id, "read") ??
      (file.ownerId === account.id ||
        file.visibility === "workspace" ||
        [...readers.values()].some((mayRead) => mayRead(account, id)));
    return isOpen ? file : undefined;
  };
  const requireReadable = (account: Account, id: string) => {
    const file = findReadable(account, id);
    if (!file) throw notFound();
    return file;
  };
  const isOpenTo = (id: string, reader: string) => {
    const account = findReader(db, reader);
    return account !== undefined && findReadable(account, id) !== undefined;
  };
  const downloadUrl: FileStore["downloadUrl"] = (id, accountId) => {
    const reader = readerNow(accountId);
    // The same address for an hour, so that pictures needn't be loaded again with every list.
    const until = String(Math.ceil(Date.now() / HOUR_MS) * HOUR_MS + DAY_MS);
    const signature = vault.sign(signedText(id, until, reader));
    return `${address()}/storage/${id}?${new URLSearchParams({ until, reader, signature })}`;
  };

  return {
    register(owner, file) {
      removeLeftovers(listAbandoned(db));
      if (file.sizeBytes > roomIn(folder)) {
        throw failure(413, "There isn't enough room for this file on the control plane's disk.");
      }
      const { file: added, ticket } = addFile(db, owner, file);
      return { file: toFileRecord(added), upload: { url: `${address()}/storage`, fields: { ticket } } };
    },
    receive: (form) =>
      saveWhole((begin) =>
        readUpload(form, closing.signal, async (fields, content) => {
          const file = useTicket(db, fields.get("ticket") ?? "");
          begin(file.id);
          const isAllowed = () => findAccount(db, file.ownerId) !== undefined;
          const refusal = failure(403, "Your access has ended.");
          if (!isAllowed()) throw refusal;
          const right = watchRight(isAllowed, () => content.destroy(refusal));
          await save(file, content, file.sizeBytes).finally(right.stop);
          if (!isAllowed()) throw refusal;
        }),
      ),
    complete(owner, id) {
      const file = findFile(db, id);
      if (file?.ownerId !== owner.id || decide(owner, id, "add") === false) throw notFound();
      db.transaction(() => {
        if (!startCheck(db, id)) return;
        jobs.start("check-file", { accountId: owner.id, tenantId: owner.tenantId, input: { id } });
      });
      const record = toFileRecord(findFile(db, id) as StoredFile);
      if (record.status === "pending")
        throw failure(409, "The file hasn't arrived completely. Upload it again.");
      return record;
    },
    async store(owner, file, content) {
      const { file: added } = addFile(db, owner, { ...file, sizeBytes: 0 });
      await saveWhole(async (begin) => {
        begin(added.id);
        await save(added, content instanceof Readable ? content : Readable.from([content]));
        await check(added.id, closing.signal);
      });
      return findFile(db, added.id) as StoredFile;
    },
    find: (id) => findFile(db, id),
    isReadable: (account, id) => findReadable(account, id) !== undefined,
    requireReadable,
    allowReading: (module, mayRead) => void readers.set(module, mayRead),
    onChecked: (listener) => void checked.add(listener),
    decideRights: (decider) => void deciders.push(decider),
    downloadUrl,
    requireDownloadUrl(account, id) {
      const { status } = requireReadable(account, id);
      if (status === "pending" || status === "scanning") {
        throw failure(409, "This file is still being checked. Try again in a moment.");
      }
      if (status !== "clean") throw failure(409, "This file didn't pass the safety check.");
      return downloadUrl(id, account.id);
    },
    findSigned(id, { until = "", reader = "", signature = "" }) {
      const isValid = vault.isSigned(signedText(id, until, reader), signature) && Number(until) > Date.now();
      return isValid && isOpenTo(id, reader) ? findFile(db, id) : undefined;
    },
    isOpenTo,
    rename: (id, name) => renameFile(db, id, name),
    open: (id, piece) => createReadStream(pathOf(id), piece),
    preview: previews.read,
    remove(id, module) {
      if (findFile(db, id)?.module === module) remove(id);
    },
    begin() {
      closing = new AbortController();
      removeLeftovers([...listBroken(db), ...listAbandoned(db)]);
    },
    async pause() {
      closing.abort();
      await Promise.all(arriving.values());
      if (!dataFolder) rmSync(folder, { recursive: true, force: true });
    },
  };
}

const signedText = (id: string, until: string, reader: string) => `file ${id} until ${until} for ${reader}`;
const notFound = () => failure(404, "This file doesn't exist, or isn't shared with you.");
