/**
 * Packs the local service for computers that are reached over SSH: one archive with the service, the Node.js that
 * runs it, and the native parts for this kind of computer. Usage: node scripts/packService.ts <archive>
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import {
  cpSync,
  createWriteStream,
  existsSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import { createGzip } from "node:zlib";
import { bundle, PACKAGES } from "./bundle.ts";

const ROOT = path.resolve(import.meta.dirname, "..");
/** What runs in threads and processes of its own is started by the names of these files. */
const APART = [
  "tarnwick-orchestrator/codeIndex/indexProcess.ts",
  "tarnwick-orchestrator/web/webText.ts",
  "system/limitedWorkThread.ts",
];

const [archive] = process.argv.slice(2);
if (!archive) throw new Error("Name the archive to write.");
const target = path.resolve(archive);
const folder = mkdtempSync(`${target}-`);
try {
  await bundleService();
  for (const name of PACKAGES) copyPackage(name);
  cpSync(path.join(ROOT, "node_modules/node/bin/node"), path.join(folder, "node"));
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

/** Somebody waits for it, and this takes half as long as tar's own compression. */
async function pack(archive: string): Promise<void> {
  const tar = spawn("tar", ["-cf", "-", "-C", folder, "."], { stdio: ["ignore", "pipe", "inherit"] });
  const ended = once(tar, "close");
  await pipeline(tar.stdout, createGzip(), createWriteStream(archive));
  const [code] = await ended;
  if (code !== 0) throw new Error(`tar has ended with ${code}.`);
}

interface Manifest {
  dependencies?: Record<string, string>;
  optionalDependencies?: Record<string, string>;
}

/** With what it needs; of its parts for each kind of computer only those that are installed. */
function copyPackage(name: string): void {
  const source = path.join(ROOT, "node_modules", name);
  const copy = path.join(folder, "node_modules", name);
  if (existsSync(copy) || !existsSync(source)) return;
  cpSync(source, copy, { recursive: true, dereference: true });
  const manifest = JSON.parse(readFileSync(path.join(source, "package.json"), "utf8")) as Manifest;
  for (const needed of Object.keys({ ...manifest.dependencies, ...manifest.optionalDependencies }))
    copyPackage(needed);
}
