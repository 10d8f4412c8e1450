/**
 * Python for a language server, without what a branch has put there for Python to find: an ordinary start loads modules
 * also out of a project that is installed in place.
 */
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, realpathSync, writeFileSync } from "node:fs";
import path from "node:path";
import { quoteShellArg } from "../../src/lib/quoteShellArg.ts";
import { placesIn } from "../../system/childEnv.ts";
import { isInside, isReallyInside } from "../workspace/roots.ts";
import { commandEnvironment } from "../workspace/shell.ts";
import { hasCheckerSettings } from "./leftOutFiles.ts";

/** Finds the packages as an ordinary start does, but runs nothing that lies among them. */
const FIND_PACKAGES = `import os, site, sys
environment, places, code = sys.argv[1:]
if environment:
    sys.executable = os.environ["__PYVENV_LAUNCHER__"] = environment
    sys.prefix = sys.exec_prefix = os.path.dirname(os.path.dirname(environment))
site.check_enableusersite = lambda: True
site.execsitecustomize = site.execusercustomize = site.exec = lambda *_: None
site.main()
sys.path[:0] = filter(None, places.split(os.pathsep))
exec(code)`;

/** The interpreter comes last in a new environment: a server that starts before it would take another one. */
const OF_A_PROJECT = [".venv/bin/python3", "venv/bin/python3", "node_modules/.bin/pyright-langserver"];

/**
 * The folder whose packages a file goes by: a part of a repository that has an environment or a checker of its own, such
 * as the service beside a website, is a project of its own.
 */
export function pythonProjectOf(file: string, root: string): string {
  for (
    let folder = path.dirname(file);
    folder !== root && isInside(root, folder);
    folder = path.dirname(folder)
  )
    if (OF_A_PROJECT.some((name) => existsSync(path.join(folder, name)))) return folder;
  return root;
}

/** Where the checker has to start for such a part: it looks for settings nowhere else, and they may be the repository's. */
export function checkedFolderOf(part: string, root: string): string {
  for (let folder = part; isInside(root, folder); folder = path.dirname(folder))
    if (hasCheckerSettings(folder)) return folder;
  return part;
}

const nameFor = (text: string) => createHash("sha256").update(text).digest("hex").slice(0, 16);

/**
 * A program in the given folder that answers like the interpreter, for a server that asks it for its version and for the
 * places of its packages, again at every new setting. undefined where the interpreter is a file of the project.
 */
export function harmlessPython(interpreter: string, root: string, folder: string): string | undefined {
  if (isReallyInside(root, interpreter)) return undefined;
  const isEnvironment = existsSync(path.join(path.dirname(interpreter), "../pyvenv.cfg"));
  const [program, environment] = isEnvironment ? [realpathSync(interpreter), interpreter] : [interpreter, ""];
  const places = commandEnvironment().PYTHONPATH ?? "";
  const start = [program, "-I", "-S", "-c", FIND_PACKAGES, environment, places];
  const text = `#!/bin/sh\nfor code do :; done\nexec ${start.map(quoteShellArg).join(" ")} "$code"\n`;
  const file = path.join(folder, nameFor(text));
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  if (!existsSync(file)) writeFileSync(file, text, { mode: 0o700 });
  return file;
}

/** Python runs it at its start, before any other of this name. */
const KEEP_INSTALLED = `import os, site, sys
installed = [os.path.dirname(os.__file__), *site.getsitepackages(), site.getusersitepackages()]
installed += os.environ["PYTHONPATH"].split(os.pathsep)
sys.path[:] = [place for place in sys.path if place.startswith(tuple(installed))]
`;

/** For servers that are written in Python: they look for modules that few have installed, and a branch may bring one. */
export function withoutProjectModules(root: string, folder: string): Record<string, string> {
  const own = path.join(folder, nameFor(KEEP_INSTALLED));
  const file = path.join(own, "sitecustomize.py");
  mkdirSync(own, { recursive: true, mode: 0o700 });
  if (!existsSync(file)) writeFileSync(file, KEEP_INSTALLED);
  const users = placesIn(commandEnvironment().PYTHONPATH);
  const places = [own, ...users.filter((place) => place && !isReallyInside(root, place))];
  return { PYTHONPATH: places.join(path.delimiter), PYTHONSAFEPATH: "1" };
}
