import { execFileSync } from "node:child_process";
import { mkdirSync } from "node:fs";
import path from "node:path";

/** Lets the Node.js processes that get this environment start programs quickly, where that can be built. */
export function quickFork(): NodeJS.ProcessEnv {
  if (process.platform !== "linux" || process.arch !== "x64") return {};
  const library = path.resolve(".cache/quickFork.so");
  try {
    mkdirSync(path.dirname(library), { recursive: true });
    const source = path.join(import.meta.dirname, "quickFork.c");
    execFileSync("cc", ["-O2", "-shared", "-fPIC", "-o", library, source], { stdio: "ignore" });
    return { LD_PRELOAD: library };
  } catch {
    return {};
  }
}
