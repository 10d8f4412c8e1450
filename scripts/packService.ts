/**
 * Packs the local service for computers that are reached over SSH: one archive with the service, the Node.js that
 * runs it, and the native parts for this kind of computer. Usage: node scripts/packService.ts <archive>
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import {
  createWriteStream,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import { promisify } from "node:util";
import { gzip } from "node:zlib";
import { bundle, PACKAGES } from "./bundle.ts";

const ROOT = path.resolve(import.meta.dirname, "..");
/** What runs in threads and processes of its own is started by the names of these files. */
const APART = [
  "tarnwick-orchestrator/codeIndex/indexProcess.ts",
  "tarnwick-orchestrator/web/webText.ts",
  "system/limitedWorkThread.ts",
  "tarnwick-orchestrator/git/procedure.ts",
];

const PIECE_BYTES = 8 * 1024 * 1024;
const PIECES_AT_ONCE = 4;

const [archive] = process.argv.slice(2);
if (!archive) throw new Error("Name the archive to write.");
const target = path.resolve(archive);
const folder = mkdtempSync(`${target}-`);
try {
  await bundleService();
  for (const name of PACKAGES) addPackage(name);
  add("node_modules/node/bin/node", "node");
  writeFileSync(path.join(folder, "package.json"), '{"type":"module"}');
  const start = '#!/bin/sh\nfolder=$(dirname "$0")\nexec "$folder/node" "$folder/service.js" "$@"\n';
  writeFileSync(path.join(folder, "tarnwick-orchestratord"), start, { mode: 0o755 });
  const packed = `${folder}.tgz`;
  await pack(packed);
  renameSync(packed, target);
} finally {
  rmSync(folder, { recursive: true, force: true });
}

async function bundleService(): Promise<void> {
  const programs = ["tarnwick-orchestrator/remote/hostMain.ts", ...APART];
  await bundle(
    Object.fromEntries(programs.map((file) => [path.basename(file, ".ts"), path.join(ROOT, file)])),
    {
      dir: folder,
      entryFileNames: ({ name }) => (name === "hostMain" ? "service.js" : `${name}.ts`),
      chunkFileNames: "[name].js",
    },
  );
}

/** Somebody waits for it, so several pieces are compressed at once. Behind each other they are one archive. */
async function* compress(content: AsyncIterable<Buffer>): AsyncGenerator<Buffer> {
  const pieces: Promise<Buffer>[] = [];
  let chunks: Buffer[] = [];
  let size = 0;
  const endPiece = () => {
    pieces.push(promisify(gzip)(Buffer.concat(chunks)));
    chunks = [];
    size = 0;
  };
  for await (const chunk of content) {
    chunks.push(chunk);
    size += chunk.length;
    if (size < PIECE_BYTES) continue;
    endPiece();
    if (pieces.length === PIECES_AT_ONCE) yield (await pieces.shift()) as Buffer;
  }
  endPiece();
  for (const piece of pieces) yield await piece;
}

async function pack(archive: string): Promise<void> {
  const tar = spawn("tar", ["-chf", "-", "-C", folder, "."], { stdio: ["ignore", "pipe", "inherit"] });
  const ended = once(tar, "close");
  await pipeline(tar.stdout, compress, createWriteStream(archive));
  const [code] = await ended;
  if (code !== 0) throw new Error(`tar has ended with ${code}.`);
}

/** As a link, which tar follows. */
function add(source: string, name: string): void {
  mkdirSync(path.dirname(path.join(folder, name)), { recursive: true });
  symlinkSync(realpathSync(path.join(ROOT, source)), path.join(folder, name));
}

interface Manifest {
  dependencies?: Record<string, string>;
  optionalDependencies?: Record<string, string>;
}

/** With what it needs; of its parts for each kind of computer only those that are installed. */
function addPackage(name: string): void {
  const place = `node_modules/${name}`;
  if (existsSync(path.join(folder, place)) || !existsSync(path.join(ROOT, place))) return;
  add(place, place);
  const manifest = JSON.parse(readFileSync(path.join(ROOT, place, "package.json"), "utf8")) as Manifest;
  for (const needed of Object.keys({ ...manifest.dependencies, ...manifest.optionalDependencies }))
    addPackage(needed);
}
