/**
 * Packs the programs that the control plane starts inside its sandboxes, each into one file: it starts in half the time
 * that it takes as hundreds. Usage: node scripts/packPrograms.ts <folder>
 */
import { spawnSync } from "node:child_process";
import { mkdirSync, mkdtempSync, renameSync, rmSync } from "node:fs";
import path from "node:path";
import { bundle } from "./bundle.ts";

const ROOT = path.resolve(import.meta.dirname, "..");
/** The agent loads two in threads, by these names. It comes last: where it is new, the others are. */
const PROGRAMS = {
  "keeper.js": "tarnwick-control-plane/sandbox/keeper.ts",
  "webText.ts": "tarnwick-orchestrator/web/webText.ts",
  "limitedWorkThread.ts": "system/limitedWorkThread.ts",
  "agent.js": "tarnwick-orchestrator/unattended/main.ts",
};

const [target] = process.argv.slice(2);
if (!target) throw new Error("Name the folder to write to.");
mkdirSync(target, { recursive: true });
const made = mkdtempSync(path.join(target, "new-"));
try {
  const packing = Object.entries(PROGRAMS).map(([name, file]) =>
    bundle(path.join(ROOT, file), { file: path.join(made, name), codeSplitting: false }),
  );
  await Promise.all(packing);
  // Running sandboxes go on with the former ones, or find whole new ones.
  for (const name of Object.keys(PROGRAMS)) renameSync(path.join(made, name), path.join(target, name));
  // Nothing that is compiled in a sandbox can be kept: its agents start from what is there.
  const env = { ...process.env, TARNWICK_ORCH_DATA: path.join(made, "data") };
  spawnSync(process.execPath, [path.join(target, "agent.js")], { stdio: "ignore", env });
} finally {
  rmSync(made, { recursive: true, force: true });
}
