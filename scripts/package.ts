/**
 * Makes a release: the installer for this kind of computer and the description by which installed applications find
 * it, in a folder that any web server can serve as it is. A version such as 2.70.0-early.1 is for the early track.
 * Usage: npm run package [<version> [<folder>]]
 */
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import {
  createReadStream,
  createWriteStream,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import { prerelease, valid } from "semver";
import { type Release, releaseFileName } from "../desktop/updateFeed.ts";
import { writeArchive } from "./archive.ts";

const ROOT = path.resolve(import.meta.dirname, "..");
const SOURCES = ["desktop", "system", "src/lib", "tarnwick-orchestrator", "tarnwick-control-plane"];
/** With these the application packs its service for computers that are reached over SSH. */
const PACKERS = [
  "scripts/packService.ts",
  "scripts/packPrograms.ts",
  "scripts/archive.ts",
  "scripts/bundle.ts",
];
const BUILT = ["dist", ".cache/application", ".cache/programs", "public"];
const ONLY_FOR_TESTS = /\.test\.tsx?$|(^|\/)testing\//;
/** What compilers read of libraries that are compiled already. The language server's own are part of it. */
const ONLY_FOR_COMPILERS = /\.map$|(?<!\/@?typescript\/.*)\.d\.[cm]?ts$/;

/**
 * Finds libraries named in double quotes, as in from "semver" or
 * createRequire(import.meta.url)("semver"). A name that begins with a dot is a file of our own and
 * doesn't match.
 */
const IMPORT = /(?:\bfrom|\bimport|\brequire|\bresolve|\(import\.meta\.url\))\s*\(?\s*"([^".][^"]*)"/g;
const packageOf = (name: string) => name.split("/", name.startsWith("@") ? 2 : 1).join("/");

const manifest = JSON.parse(readFileSync(path.join(ROOT, "package.json"), "utf8")) as { version: string };
const [version = manifest.version, folder = path.join(ROOT, ".cache/release")] = process.argv.slice(2);
if (!valid(version)) throw new Error(`“${version}” is no version such as 2.70.0.`);

const run = (command: string, ...args: string[]) =>
  execFileSync(command, args, { cwd: ROOT, stdio: ["ignore", "pipe", "inherit"], encoding: "utf8" });
run("scripts/build.sh", "--if-changed");
run(process.execPath, "scripts/packPrograms.ts", ".cache/programs");

const name = `tarnwick-${version}-${process.platform}-${process.arch}.run`;
mkdirSync(folder, { recursive: true });
/**
 * Lies inside the target folder so that the renames below stay within one file system; across two
 * they would fail.
 */
const making = mkdtempSync(path.join(folder, "new-"));
try {
  const installer = path.join(making, name);
  await writeInstaller(installer);
  const release: Release = {
    version,
    file: name,
    size: statSync(installer).size,
    sha512: await hashOf(installer),
  };
  // prerelease gives null for 2.70.0, hence "latest", and a list for 2.70.0-early.1. Any other
  // suffix, such as -beta.1, counts as early too.
  const description = releaseFileName(prerelease(version) ? "early" : "latest");
  writeFileSync(path.join(making, description), JSON.stringify(release));
  // The description comes last: whoever reads it finds its installer.
  for (const file of [name, description]) renameSync(path.join(making, file), path.join(folder, file));
  console.log(`${path.join(folder, name)} (${Math.round(release.size / 1e6)} MB)`);
} finally {
  rmSync(making, { recursive: true, force: true });
}

async function writeInstaller(file: string): Promise<void> {
  const commit = run("git", "rev-parse", "--short=12", "HEAD").trim();
  writeFileSync(path.join(making, "release.json"), JSON.stringify({ commit }));
  // Goes into the archive in place of the root's own, so that it carries the version asked for.
  writeFileSync(path.join(making, "package.json"), JSON.stringify({ ...manifest, version }));
  const shell = readFileSync(path.join(ROOT, "scripts/installer.sh"), "utf8").replaceAll(
    "{{version}}",
    version,
  );
  const beginning = shell.replace("{{lines}}", String(shell.split("\n").length));
  const target = createWriteStream(file, { mode: 0o755 });
  target.write(beginning);
  const built = statSync(path.join(ROOT, "dist/index.html")).mtime;
  // The order of the options matters: the names from standard input are looked up in the root, the
  // two files after the second -C in the temporary folder. Folders needn't be entered, as the
  // names list each file.
  await writeArchive(target, {
    args: ["-C", ROOT, "--no-recursion", "-T", "-", "-C", making, "release.json", "package.json"],
    names: [...filesOfApplication(), ...filesOfLibraries()].sort().join("\n"),
    modified: built,
  });
}

/**
 * Git lists only what it tracks, so a new source has to be added there before it gets into a
 * release.
 */
function filesOfApplication(): string[] {
  const sources = run(
    "git",
    "ls-files",
    ...SOURCES,
    ...PACKERS,
    "scripts/launcher.sh",
    "scripts/missingPrograms.sh",
    "package-lock.json",
  );
  return [
    ...sources
      .trim()
      .split("\n")
      .filter((file) => !ONLY_FOR_TESTS.test(file)),
    ...BUILT.flatMap((place) => filesIn(place)),
  ];
}

/**
 * Paths stay relative to the root. A link to a folder is listed as one entry and not followed; an
 * empty folder leaves no trace.
 */
function filesIn(place: string): string[] {
  return readdirSync(path.join(ROOT, place), { withFileTypes: true }).flatMap((entry) => {
    const file = path.join(place, entry.name);
    return entry.isDirectory() ? filesIn(file) : file;
  });
}

/** Of the libraries that the sources name, and all that those need. */
function filesOfLibraries(): string[] {
  // Node.js itself is put in without any source naming it. As add finds it here already, its
  // dependencies aren't followed.
  const places = new Set(["node_modules/node"]);
  // A place is noted before its dependencies are followed, so libraries that need each other don't
  // recurse forever. What isn't installed is passed over, as happens to optional dependencies
  // meant for other kinds of computers.
  const add = (name: string, from: string): void => {
    const place = findPackage(name, from);
    if (!place || places.has(place)) return;
    places.add(place);
    const { dependencies, optionalDependencies } = JSON.parse(
      readFileSync(path.join(ROOT, place, "package.json"), "utf8"),
    ) as Record<string, Record<string, string> | undefined>;
    for (const needed of Object.keys({ ...dependencies, ...optionalDependencies })) add(needed, place);
  };
  for (const source of filesOfApplication().filter((file) => /^(?!dist|\.cache).*\.[cm]?[jt]s$/.test(file))) {
    // Imports of types are gone at run time; left in, they would bring libraries that nothing
    // loads.
    const text = readFileSync(path.join(ROOT, source), "utf8").replace(
      /^(?:import|export) type [^;]*;/gm,
      "",
    );
    for (const [, name = ""] of text.matchAll(IMPORT))
      if (!name.startsWith("node:")) add(packageOf(name), ".");
  }
  return [...places].flatMap((place) =>
    filesIn(place).filter((file) => {
      // A library nested in another has its own entry in places if it is needed, and would
      // otherwise come twice or needlessly. The place is cut off first because its own path
      // contains node_modules.
      const within = file.slice(place.length);
      return !within.includes("/node_modules/") && !ONLY_FOR_COMPILERS.test(file);
    }),
  );
}

/** As Node.js looks for it: beside whoever needs it, then further up. */
function findPackage(name: string, from: string): string | undefined {
  // For "b" needed by node_modules/a this tries node_modules/a/node_modules/b, then
  // node_modules/node_modules/b, then node_modules/b. The starting folder must be relative to the
  // root, since the search ends only at ".".
  const place = path.join(from, "node_modules", name);
  if (existsSync(path.join(ROOT, place, "package.json"))) return place;
  return from === "." ? undefined : findPackage(name, path.dirname(from));
}

async function hashOf(file: string): Promise<string> {
  const hash = createHash("sha512");
  await pipeline(createReadStream(file), hash);
  return hash.digest("hex");
}
