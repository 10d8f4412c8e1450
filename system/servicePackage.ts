/** The local service, packed for computers that are reached over SSH. */
import { execFile } from "node:child_process";
import { createHash } from "node:crypto";
import { createReadStream, existsSync } from "node:fs";
import { mkdir, readdir, stat, utimes } from "node:fs/promises";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import { promisify } from "node:util";
import { withoutSecrets } from "./childEnv.ts";

const ROOT = path.resolve(import.meta.dirname, "..");
const PACKER = path.join(ROOT, "scripts/packService.ts");
/** What the archive is made of. */
const SOURCES = ["tarnwick-orchestrator", "system", "src/lib", "scripts/packService.ts", "package-lock.json"];
/** The kind of computer that it is for. */
export const PACKAGE_PLATFORM = `${process.platform}-${process.arch}`;
export const packageName = (platform: string): string => `tarnwick-orchestratord-${platform}`;
export const canPackFor = (platform: string): boolean => platform === PACKAGE_PLATFORM && existsSync(PACKER);

/** Of files and folders of this repository, whatever lies in them. */
export async function newestChange(places: readonly string[]): Promise<number> {
  const folders = places.map((name) => path.join(ROOT, name));
  const inside = folders.map(async (folder) => {
    const names = await readdir(folder, { recursive: true }).catch(() => []);
    return [folder, ...names.map((name) => path.join(folder, name))];
  });
  const files = (await Promise.all(inside)).flat();
  return Math.max(...(await Promise.all(files.map(async (file) => (await stat(file)).mtimeMs))));
}

async function digestOf(file: string): Promise<string> {
  const hash = createHash("sha256");
  await pipeline(createReadStream(file), hash);
  return hash.digest("hex");
}

export class ServicePackage {
  readonly archive: string;
  #packing: Promise<string> | null = null;

  constructor(folder: string) {
    this.archive = path.join(folder, `${packageName(PACKAGE_PLATFORM)}.tgz`);
  }

  /** Packs it when somebody first wants it, which takes some seconds, and again when the service has changed. */
  digest(): Promise<string> {
    this.#packing ??= this.#pack().finally(() => {
      this.#packing = null;
    });
    return this.#packing;
  }

  async #pack(): Promise<string> {
    const changedAt = Math.round(await newestChange(SOURCES));
    const packed = await stat(this.archive).catch(() => null);
    // The archive bears the time of its sources: an update may bring some that are older than the former archive.
    if (Math.round(packed?.mtimeMs ?? 0) !== changedAt) {
      await mkdir(path.dirname(this.archive), { recursive: true, mode: 0o700 });
      await promisify(execFile)(process.execPath, [PACKER, this.archive], {
        env: withoutSecrets(process.env),
      });
      await utimes(this.archive, new Date(), new Date(changedAt));
    }
    return digestOf(this.archive);
  }
}
