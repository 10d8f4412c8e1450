/**
 * The Python of a project, for a server that asks it for its version and for the places of its packages. An ordinary
 * start would load whatever a branch has put there for Python to find, and the server asks again at every new setting.
 */
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, realpathSync, writeFileSync } from "node:fs";
import path from "node:path";
import { quoteShellArg } from "../../src/lib/quoteShellArg.ts";
import { isReallyInside } from "../workspace/roots.ts";

/** Finds the packages as an ordinary start does, but runs nothing that lies among them. */
const FIND_PACKAGES = `import os, site, sys
sys.executable = os.environ["__PYVENV_LAUNCHER__"] = sys.argv[1]
sys.prefix = sys.exec_prefix = os.path.dirname(os.path.dirname(sys.executable))
site.execsitecustomize = site.execusercustomize = site.exec = lambda *_: None
site.main()
sys.path[:0] = filter(None, os.environ.get("PYTHONPATH", "").split(os.pathsep))
exec(sys.argv[2])`;

/** A program in the given folder that answers like the interpreter; undefined where that is a file of the project. */
export function harmlessPython(interpreter: string, root: string, folder: string): string | undefined {
  if (isReallyInside(root, interpreter)) return undefined;
  const start = [realpathSync(interpreter), "-I", "-S", "-c", FIND_PACKAGES, interpreter];
  const text = `#!/bin/sh\nfor code do :; done\nexec ${start.map(quoteShellArg).join(" ")} "$code"\n`;
  const program = path.join(folder, createHash("sha256").update(text).digest("hex").slice(0, 16));
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  if (!existsSync(program)) writeFileSync(program, text, { mode: 0o700 });
  return program;
}
