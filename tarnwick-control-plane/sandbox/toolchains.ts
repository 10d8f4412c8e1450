/** What a sandbox sees of programs that no package of the system has installed: toolchains, and nothing beside them. */
import { existsSync, globSync, lstatSync, realpathSync } from "node:fs";
import path from "node:path";

/** What only such a folder has, and the parts of it that may be seen: beside them may lie anything. */
const TOOLCHAINS: Record<string, string[]> = {
  "lib/node_modules/npm": ["lib/node_modules", "include/node", "bin/{node,npm,npx}"],
  "bin/yarn.js": ["bin", "lib", "package.json"],
  "lib/python3.*/os.py": ["lib/{python3.*,libpython3*}", "include/python3*", "bin/{python,pip}*"],
  "pkg/tool": ["pkg", "src", "lib", "go.env", "VERSION", "bin/go*"],
  "lib/rustlib": ["lib/{rustlib,librustc*,libLLVM*,libstd*}", "libexec", "bin/{rust,cargo,clippy}*"],
  "bin/javac": ["bin", "lib", "jre", "include", "jmods", "release", "conf/{security,*.properties}"],
  // Maven's settings may hold passwords, as may the scripts that Gradle begins with.
  "boot/plexus-classworlds*": ["boot", "lib", "conf/logging", "bin"],
  "lib/gradle-*.jar": ["lib", "bin"],
  "{google-chrome,microsoft-edge}": ["."],
};

const PLACES = ["/usr/local", "/usr/local/*", "/usr/local/rustup/toolchains/*", "/opt/*", "/opt/*/*"];
/** Everything that packages install there is seen anyway. */
const SYSTEM = ["/", "/usr"];

interface Toolchain {
  folder: string;
  parts: string[];
}

/** Most folders have not even the first part of a mark: patterns, which take long, are looked for in the others only. */
function has(folder: string, mark: string): boolean {
  const [, top = "", isPattern] = /^([^*{]*)([*{])?/.exec(mark) ?? [];
  const isThere = existsSync(path.join(folder, path.dirname(`${top}x`)));
  return (
    isThere && (isPattern ? globSync(mark, { cwd: folder }).length > 0 : existsSync(path.join(folder, mark)))
  );
}

/** The installed toolchains, those on the server's PATH first. */
export function findToolchains(): Toolchain[] {
  const onPath = (process.env.PATH ?? "").split(path.delimiter).filter(path.isAbsolute).map(path.dirname);
  const others = globSync(PLACES, { withFileTypes: true }).filter((entry) => !entry.isFile());
  const folders = new Set([...onPath, ...others.map(({ parentPath, name }) => path.join(parentPath, name))]);
  return [...folders].flatMap((folder) => {
    if (SYSTEM.includes(folder)) return [];
    const rows = Object.entries(TOOLCHAINS).filter(([mark]) => has(folder, mark));
    const parts = rows
      .flatMap(([, seen]) => globSync(seen, { cwd: folder }))
      .map((name) => path.join(folder, name));
    return parts.length > 0 ? [{ folder, parts: [...parts, ...linksInto(parts, folder)] }] : [];
  });
}

/** Programs that were installed with a toolchain's own means. */
const linksInto = (parts: readonly string[], folder: string): string[] =>
  globSync(path.join(folder, "bin/*")).filter(
    (file) =>
      !parts.includes(file) &&
      lstatSync(file).isSymbolicLink() &&
      existsSync(file) &&
      parts.some((part) => realpathSync(file).startsWith(`${part}/`)),
  );

/** Inside, programs are found in the same order as by the server, and then those that only lie somewhere. */
export function pathInside(toolchains: readonly Toolchain[]): string[] {
  const system = "/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin".split(":");
  const own = toolchains.map(({ folder }) => path.join(folder, "bin"));
  const known = new Set([...system, ...own]);
  const asOutside = (process.env.PATH ?? "").split(path.delimiter).filter((place) => known.has(place));
  return [...new Set([...asOutside, ...known])];
}
