/** The local service, packed for computers that the application reaches over SSH. */
import { execFile } from "node:child_process";
import { createHash } from "node:crypto";
import { createReadStream, existsSync } from "node:fs";
import { mkdir, readdir, stat } from "node:fs/promises";
import { tmpdir, userInfo } from "node:os";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import { promisify } from "node:util";
import type { App } from "../group.ts";
import type { Settings } from "../settings.ts";
import { failure } from "../shared/errors.ts";
import { fileReply } from "../shared/fileReply.ts";

const ROOT = path.resolve(import.meta.dirname, "../..");
const PACKER = path.join(ROOT, "scripts/packService.ts");
/** What the archive is made of. */
const SOURCES = ["tarnwick-orchestrator", "system", "src/lib", "scripts/packService.ts", "package-lock.json"];
const PLATFORM = `${process.platform}-${process.arch}`;

async function newestChange(): Promise<number> {
  const folders = SOURCES.map((name) => path.join(ROOT, name));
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

export function mountServiceDownloads(app: App, { dataFolder }: Settings, version: string): void {
  const folder = path.join(
    dataFolder ?? path.join(tmpdir(), `tarnwick-${userInfo().uid}`),
    "downloads/orchestrator",
  );
  const name = `tarnwick-orchestratord-${PLATFORM}`;
  const archive = path.join(folder, `${name}.tgz`);
  let packing: Promise<string> | null = null;

  /** Packed when somebody first wants it, which takes some seconds, and again when the service has changed. */
  async function pack(): Promise<string> {
    const packedAt = (await stat(archive).catch(() => null))?.mtimeMs ?? 0;
    if (packedAt < (await newestChange())) {
      await mkdir(folder, { recursive: true, mode: 0o700 });
      await promisify(execFile)(process.execPath, [PACKER, archive]);
    }
    return digestOf(archive);
  }

  app.get("/downloads/orchestrator/:file{\\w[\\w.-]*}", async (c) => {
    const file = c.req.param("file");
    if (!file.startsWith(`${name}.`) || !existsSync(PACKER))
      throw failure(404, `There is no build of the service for this kind of computer, only for ${PLATFORM}.`);
    if (file.endsWith(".tgz")) {
      const { size } = await stat(archive);
      return fileReply(c.req, size, (piece) => createReadStream(archive, piece));
    }
    packing ??= pack().finally(() => {
      packing = null;
    });
    const sha256 = await packing;
    return c.json({ version: `${version}-${sha256.slice(0, 12)}`, sha256 });
  });
}
