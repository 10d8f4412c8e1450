import { createHash } from "node:crypto";
import { readdir, readFile, rm, stat, utimes } from "node:fs/promises";
import path from "node:path";
import { promisify } from "node:util";
import { deflate, inflate } from "node:zlib";
import { writeFileAtomic } from "../../system/atomicFile.ts";
import { KeptRights } from "./keptRights.ts";
import { PutAside } from "./putAside.ts";

const compress = promisify(deflate);
const expand = promisify(inflate);

/** States of files are kept as long as the sessions themselves. */
const KEPT_DAYS = 60;
const MAX_BYTES = 4 * 1024 ** 3;

/** Names a content: equal contents have equal ids. */
export const idOf = (content: Uint8Array): string => createHash("sha256").update(content).digest("hex");

/** What nobody has needed for long; and the oldest, where all together are too much. */
export async function removeOldFiles(folder: string): Promise<void> {
  const names = await readdir(folder, { recursive: true }).catch(() => []);
  const files = [];
  for (const name of names) {
    const file = path.join(folder, name);
    const stats = await stat(file).catch(() => null);
    if (stats?.isFile()) files.push({ file, usedAt: stats.mtimeMs, size: stats.size });
  }
  const oldest = Date.now() - KEPT_DAYS * 24 * 60 * 60_000;
  let bytes = 0;
  for (const { file, usedAt, size } of files.sort((a, b) => b.usedAt - a.usedAt)) {
    bytes += size;
    if (usedAt < oldest || bytes > MAX_BYTES) await rm(file, { force: true });
  }
}

/** What files held before and after agents changed them, in the data folder: the user's repository stays as it is. */
export class KeptFiles {
  readonly #folder: string;
  readonly rights: KeptRights;
  readonly aside: PutAside;

  constructor(folder: string) {
    this.#folder = folder;
    this.rights = new KeptRights(`${folder}-rights.json`);
    this.aside = new PutAside(`${folder}-aside.json`);
  }

  async keep(content: Uint8Array): Promise<string> {
    const id = idOf(content);
    const file = this.#place(id);
    const now = new Date();
    await utimes(file, now, now).catch(async () =>
      writeFileAtomic(file, await compress(content, { level: 1 }), { mode: 0o600 }),
    );
    return id;
  }

  /** Null when it isn't kept, or no longer. */
  async read(id: string): Promise<Buffer | null> {
    if (!/^[0-9a-f]{64}$/.test(id)) return null;
    try {
      return await expand(await readFile(this.#place(id)));
    } catch {
      return null;
    }
  }

  removeOld(): Promise<void> {
    return removeOldFiles(this.#folder);
  }

  #place(id: string): string {
    return path.join(this.#folder, id.slice(0, 2), id.slice(2));
  }
}
