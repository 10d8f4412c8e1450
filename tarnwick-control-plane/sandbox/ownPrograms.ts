/** What the control plane itself starts inside of sandboxes. */
import { execFile } from "node:child_process";
import { stat } from "node:fs/promises";
import { getCompileCacheDir } from "node:module";
import path from "node:path";
import { promisify } from "node:util";
import { withoutSecrets } from "../../system/childEnv.ts";
import { newestChange } from "../../system/servicePackage.ts";

const ROOT = path.resolve(import.meta.dirname, "../..");
const SOURCES = [
  "tarnwick-orchestrator",
  "system",
  "src/lib",
  "tarnwick-control-plane/sandbox",
  "scripts/bundle.ts",
  "scripts/packPrograms.ts",
  "package-lock.json",
];
const PACKER = path.join(ROOT, "scripts/packPrograms.ts");
const PACKED = path.join(ROOT, ".cache/programs");

interface OwnPrograms {
  keeper: string;
  agent: string;
}

const UNPACKED: OwnPrograms = {
  keeper: path.join(import.meta.dirname, "keeper.ts"),
  agent: path.join(ROOT, "tarnwick-orchestrator/unattended/main.ts"),
};

async function findPrograms(): Promise<OwnPrograms> {
  // In a read-only folder nothing is kept.
  if (!getCompileCacheDir()) return UNPACKED;
  const packed = { keeper: path.join(PACKED, "keeper.js"), agent: path.join(PACKED, "agent.js") };
  const packedAt = (await stat(packed.agent).catch(() => null))?.mtimeMs ?? 0;
  if (packedAt < (await newestChange(SOURCES))) {
    await promisify(execFile)(process.execPath, [PACKER, PACKED], {
      env: withoutSecrets(process.env),
    });
  }
  return packed;
}

let programs: Promise<OwnPrograms> | undefined;

/** Packed when they are first needed, and again when they have changed. */
export function ownPrograms(): Promise<OwnPrograms> {
  programs ??= findPrograms().catch((error: unknown) => {
    console.error("[control-plane] the sandboxes' programs could not be packed, and start slowly:", error);
    return UNPACKED;
  });
  return programs;
}
