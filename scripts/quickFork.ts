import { execFileSync } from "node:child_process";
import { mkdirSync, renameSync } from "node:fs";
import path from "node:path";

export const QUICK_FORK = path.resolve(import.meta.dirname, "../.cache/quickFork.so");

/** Lets the Node.js processes that get this environment start programs quickly, where that can be built. */
export function quickFork(): NodeJS.ProcessEnv {
  if (process.platform !== "linux" || process.arch !== "x64") return {};
  try {
    mkdirSync(path.dirname(QUICK_FORK), { recursive: true });
    const source = path.join(import.meta.dirname, "quickFork.c");
    // Whoever starts just now must not load half of it: the rest of it keeps others from getting it as well.
    const made = `${QUICK_FORK}.${process.pid}`;
    execFileSync("cc", ["-O2", "-shared", "-fPIC", "-o", made, source], { stdio: "ignore" });
    renameSync(made, QUICK_FORK);
    return { LD_PRELOAD: QUICK_FORK };
  } catch {
    return {};
  }
}
