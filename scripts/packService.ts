/**
 * Packs the local service for computers that are reached over SSH: one archive with the service, the Node.js that
 * runs it, and the native parts for this kind of computer. Usage: node scripts/packService.ts <archive>
 */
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
import { writeArchive } from "./archive.ts";
import { bundle, PACKAGES } from "./bundle.ts";

const ROOT = path.resolve(import.meta.dirname, "..");
/** What runs in threads and processes of its own is started by the names of these files. */
const APART = [
  "tarnwick-orchestrator/codeIndex/indexProcess.ts",
  "tarnwick-orchestrator/web/webText.ts",
  "system/limitedWorkThread.ts",
  "tarnwick-orchestrator/git/procedure.ts",
];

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
  await writeArchive(createWriteStream(packed), {
    args: ["--dereference", "-C", folder, "."],
    modified: new Date(0),
  });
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
