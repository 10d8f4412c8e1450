/**
 * The files of a project that a command runs: those that it names, what these load from beside them, and the settings of
 * its programs. What stands in them is as good as the command itself, and a pull or somebody's branch may change it.
 */
import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import path from "node:path";
import { escapeRegExp } from "../../src/lib/escapeRegExp.ts";
import { recordOf } from "../../src/lib/isRecord.ts";
import type { ProjectScript } from "../../src/lib/projectScripts.ts";
import { commonFolder, gitFolderIn, isFile } from "./gitFolders.ts";
import { askGit } from "./gitPrograms.ts";
import { isInside, realPlace, repositoryOf } from "./roots.ts";

const SEPARATORS = /[\s'"`;&|()<>=,]+/;
/** Hooks and servers name the project by variables. */
const PROJECT = /^\$\{?\w+\}?\//;

/** They take a program from the project's packages, or else from where its settings say. */
const PACKAGE_RUNNER = /(^|\/)(npx|npm|pnpx|pnpm|yarn|bunx?)$/;
const RUNNER_SETTINGS = [".npmrc", ".yarnrc.yml", ".pnpmfile.cjs", "bunfig.toml"];
/** They name programs that run in place of the compiler. */
const CARGO_SETTINGS = [".cargo/config.toml", ".cargo/config"];
/** These also run what the project's manifest says under a name. */
const SCRIPT_RUNNER = /(^|\/)(npm|pnpm|yarn|bun)$/;
const MANIFEST = "package.json";
const INSTALLS = /^(ci|i|install|add|yarn)$/;
const RUN_AT_INSTALL = ["install", "prepublish", "prepare"];

const PROGRAM_ENDING = /\.([cm]?[jt]sx?|py|rb|pl|php|lua|sh|bash|zsh|mk)$/i;
/** Commands only read them: "cat TODO.md" tells agents what is open. */
const TEXT = /\.(md|markdown|rst|adoc|txt)$/i;
const isProgram = (file: string) => PROGRAM_ENDING.test(file) || !path.basename(file).includes(".");
const isInstalled = (file: string) => /[/\\]node_modules[/\\]/.test(file);
/** What is larger has been generated. */
const MOST_BYTES = 200_000;
const MOST_FILES = 300;

const wordsOf = (text: string) => text.split(SEPARATORS).map((word) => word.replace(PROJECT, ""));

function readProgram(file: string): string {
  const stats = statSync(file, { throwIfNoEntry: false });
  return stats?.isFile() && stats.size < MOST_BYTES ? readFileSync(file, "utf8") : "";
}

function readManifest(text: string): Record<string, unknown> {
  try {
    return recordOf(JSON.parse(text));
  } catch {
    return {};
  }
}

/** As people call them: "eslint", "@scope/eslint@9", "node_modules/.bin/eslint". */
const programsIn = (line: string): string[] =>
  wordsOf(line).flatMap(
    (word) => /^(?:\.\/)?(?:[@.]?\w[\w.-]*\/)*(\w[\w-]*)(?:@[\w.^~-]+)?$/.exec(word)?.[1] ?? [],
  );

/** Of a manifest: they change with every version or package. */
const LISTS = /^(version|files|exports|workspaces|\w*dependencies)$/i;

/**
 * The command, the scripts of the manifest that it runs, with those that go before and behind them, and the settings that
 * their programs have there: as "eslintConfig", for instance.
 */
function linesOf(command: string, text: string): string[] {
  const lines = new Set([command]);
  const manifest = readManifest(text);
  const scripts = recordOf(manifest.scripts);
  for (const line of lines) {
    const settings = programsIn(line).flatMap((name) => [name, `${name}Config`]);
    for (const name of settings)
      if (Object.hasOwn(manifest, name) && !LISTS.test(name)) lines.add(JSON.stringify(manifest[name]));
    const words = wordsOf(line);
    if (!words.some((word) => SCRIPT_RUNNER.test(word))) continue;
    const named = words.some((word) => INSTALLS.test(word)) ? [...words, ...RUN_AT_INSTALL] : words;
    for (const name of named.flatMap((word) => [`pre${word}`, word, `post${word}`]))
      if (Object.hasOwn(scripts, name)) lines.add(String(scripts[name]));
  }
  return [...lines];
}

/** They change with every package that somebody updates. */
const LISTS_PACKAGES = /lock|^(package\.json|cargo\.toml|go\.(mod|sum|work|work\.sum))$/i;

/** Where pnpm has its settings, the versions for all packages may stand as well. */
const VERSIONS = /^catalogs?:.*\r?\n(([ \t#].*)?\r?\n)*/gm;

/** "eslint" reads "eslint.config.js" or ".eslintrc.cjs", and "make" the "Makefile". */
function settingsOf(programs: readonly string[], root: string): string[] {
  const names = programs.map(escapeRegExp).join("|") || "$^";
  const isSetting = new RegExp(`^\\.?(${names})(file|rc)?([.-].*)?$`, "i");
  const present = existsSync(root) ? readdirSync(root) : [];
  return present.filter((name) => isSetting.test(name) && !LISTS_PACKAGES.test(name));
}

/** Programs for Python find their settings there, each in a part that bears its name. */
const SHARED_SETTINGS = ["pyproject.toml", "setup.cfg", "tox.ini"];
/** Their own part lists packages. */
const INSTALLER = /^(hatch|pdm|poetry|rye|uv)$/;

/** A text of several lines may hold what only looks like the next part, and so may a comment. */
const TOML_TEXTS = /#.*|"""(?:\\[\s\S]|[^\\])*?"""|'''[\s\S]*?'''|"(?:\\.|[^"\\\n])*"|'[^'\n]*'/g;
const withPlainLines = (place: string, text: string): string =>
  place.endsWith(".toml")
    ? text.replace(TOML_TEXTS, (found) => (found.startsWith("#") ? "" : found.replaceAll("\n", " ")))
    : text.replace(/^\s*[#;].*/gm, "");

/** Like "[tool.pylint.main]" or "[flake8]". */
function partsFor(programs: readonly string[], place: string, text: string): string {
  const isFor = (part: string) => {
    const owner = /^\s*\[{1,2}(?:tool[.:])?([\w*-]+)(?=[\].:])/.exec(part)?.[1]?.toLowerCase();
    // Other ways to write a name could mean anybody.
    if (!owner || /^(default|tool)$/.test(owner)) return true;
    return programs.includes(owner) && !INSTALLER.test(owner);
  };
  return withPlainLines(place, text)
    .split(/^(?=[ \t]*\[)/m)
    .filter((part) => part.trim() && isFor(part))
    .join("");
}

/** Python looks for a module in the folder that it starts in before all others. */
const modulePlaces = (name: string): string[] =>
  [".py", "/__main__.py", "/__init__.py"].map((end) => name.replaceAll(".", "/") + end);

function placesInLine(line: string, root: string): string[] {
  const words = wordsOf(line.replaceAll(`${root}/`, ""));
  const named = words.filter((word) => /[./]/.test(word) && !/^[-/~$]/.test(word) && !TEXT.test(word));
  const programs = programsIn(line);
  const places = [
    // Other editors keep a hook's script beside its file.
    ...named.flatMap((word) => [word, `.cursor/${word}`]),
    ...words.filter((_, index) => words[index - 1] === "-m").flatMap(modulePlaces),
    ...settingsOf(programs, root),
  ];
  if (programs.includes("cargo")) places.push(...CARGO_SETTINGS);
  if (words.some((word) => SCRIPT_RUNNER.test(word))) places.push(MANIFEST);
  if (!words.some((word) => PACKAGE_RUNNER.test(word))) return places;
  return [...places, ...RUNNER_SETTINGS, ...programs.map((name) => `node_modules/.bin/${name}`)];
}

/** What a program loads: relative to itself or to the project, often without its ending. */
function programsNamedIn(file: string, root: string): string[] {
  if (!isProgram(file) || isInstalled(file)) return [];
  const text = readProgram(file);
  if (text.includes("\0")) return [];
  const ending = path.extname(file);
  const names = new Set(wordsOf(text).filter((word) => word.includes("/") || PROGRAM_ENDING.test(word)));
  if (ending === ".py") for (const module of modulesNamedIn(text)) names.add(module);
  const endings = ["", ending, `/index${ending}`, `/__init__${ending}`];
  return [...names]
    .flatMap((name) =>
      PROGRAM_ENDING.test(name)
        ? [name, name.replace(/(?<=\.[cm]?)js$/, "ts")]
        : endings.map((end) => name + end),
    )
    .flatMap((name) => [path.dirname(file), root].map((folder) => path.join(folder, name)))
    .filter((place) => isProgram(place) && existsSync(place) && isFile(place));
}

const modulesNamedIn = (text: string): string[] =>
  [...text.matchAll(/^\s*(?:from|import)\s+([\w.]+)(?:\s+import\s+(\w+))?/gm)]
    .flatMap(([, module = "", part = ""]) => [module, `${module}.${part}`])
    .map((name) => name.replaceAll(".", "/"));

/** Of a package: what they name besides is the project's own code. */
const MANIFESTS = /^(package|deno)\.jsonc?$/;

/** Settings name plugins, or the runner itself: "./tools/plugin.cjs", ".yarn/releases/yarn.cjs". */
const programsSetIn = (file: string): string[] =>
  isProgram(file) || MANIFESTS.test(path.basename(file))
    ? []
    : wordsOf(readProgram(file))
        .filter((word) => word.startsWith(".") && PROGRAM_ENDING.test(word))
        .map((word) => path.join(path.dirname(file), word));

/** The files that decide what the command does, as paths in the project. They needn't be there yet. */
export const placesNamedBy = (command: string, root: string): string[] =>
  linesOf(command, readProgram(path.join(root, MANIFEST)))
    .flatMap((line) => placesInLine(line, root))
    .map((place) => path.normalize(place));

/** With what they load from beside them. What lies further off is the project's own code, which changes all the time. */
export function placesRunBy(command: string, root: string): string[] {
  const places = new Set<string>();
  const add = (file: string, isBeside: (other: string) => boolean) => {
    if (places.has(file) || places.size > MOST_FILES) return;
    places.add(file);
    for (const next of programsNamedIn(file, root)) if (isBeside(next)) add(next, isBeside);
  };
  const named = placesNamedBy(command, root).map((place) => path.join(root, place));
  for (const file of [...named, ...named.flatMap(programsSetIn)]) {
    const folder = path.dirname(file);
    // Everything lies below the project's own folder.
    add(file, (other) => path.dirname(other) === folder || (folder !== root && isInside(folder, other)));
  }
  return [...places].map((file) => path.relative(root, file));
}

const nameOf = (content: Buffer | string, committed = ""): string =>
  createHash(committed.length === 64 ? "sha256" : "sha1")
    .update(`blob ${Buffer.byteLength(content)}\0`)
    .update(content)
    .digest("hex");

const COMMIT = /^(\w+) (\w+) [^\t]*\tcommit(?: \((initial|amend)\))?: /;
const LATEST = -200;

/** Git notes how each commit came to be the present one: made here, or by a pull or a switch. */
function ownCommits(top: string): string[] {
  const records = gitFolderIn(top);
  const folders = records ? new Set([records.folder, commonFolder(records.folder)]) : [];
  const logs = [...folders].map((folder) => path.join(folder, "logs", "HEAD")).filter(existsSync);
  const entries = logs.flatMap((log) => readFileSync(log, "utf8").trimEnd().split("\n").slice(LATEST));
  const own = new Set<string>();
  for (const entry of entries) {
    const [, former = "", made, kind] = COMMIT.exec(entry) ?? [];
    // Somebody else's that is amended stays theirs.
    if (made && (kind !== "amend" || own.has(former))) own.add(made);
  }
  return [...own];
}

/** What was committed here lately. */
async function findOwnContents(top: string, places: readonly string[]): Promise<Set<string>> {
  const commits = ownCommits(top);
  if (commits.length === 0) return new Set();
  const look = ["-C", top, "log", "--no-walk", "--no-show-signature", "--format=", "--raw", "--no-abbrev"];
  const changes = (await askGit(top, [...look, "--no-renames", ...commits, "--", ...places])).join("");
  return new Set([...changes.matchAll(/^:\d+ \d+ \w+ (\w+) /gm)].map(([, id = ""]) => id));
}

/** With the files' own paths, what git has noted for them and others may have brought. */
async function findCommitted(files: readonly string[]): Promise<Map<string, string>> {
  const committed = new Map<string, string>();
  const real = files.map((file) => path.join(realPlace(path.dirname(file)), path.basename(file)));
  for (const [top, places] of Map.groupBy(real, (place) => repositoryOf(path.dirname(place)))) {
    const look = ["-C", top, "-c", "core.fsmonitor=false", "--literal-pathspecs", "ls-files", "-sz", "--"];
    const [entries, own] = await Promise.all([
      askGit(top, [...look, ...places]),
      findOwnContents(top, places),
    ]);
    for (const entry of entries) {
      const [, mode, id = "", name = ""] = /^(\d+) (\w+) \d\t(.+)$/s.exec(entry) ?? [];
      // A link's own content says nothing of what it leads to.
      if (!own.has(id)) committed.set(path.join(top, name), mode === "120000" ? "link" : id);
    }
  }
  return new Map(files.map((file, index) => [file, committed.get(real[index] ?? "") ?? ""]));
}

/** How to read from a file what decides, where the rest changes with every package; null where all of it counts. */
function decidingPart(place: string, command: string, root: string, isRun: boolean) {
  // The command itself says nothing of a file that only holds settings.
  const first = isRun ? 0 : 1;
  if (place === MANIFEST) return (text: string) => linesOf(command, text).slice(first).join("\n");
  if (place === "pnpm-workspace.yaml") return (text: string) => text.replace(VERSIONS, "");
  if (isRun) return null;
  const programs = linesOf(command, readProgram(path.join(root, MANIFEST))).flatMap(programsIn);
  return (text: string) => partsFor(programs, place, text);
}

export async function findProjectScripts(command: string, root: string): Promise<ProjectScript[]> {
  const run = placesRunBy(command, root);
  const files = [...new Set([...run, MANIFEST, ...SHARED_SETTINGS])]
    .map((place) => path.join(root, place))
    .filter(isFile);
  const committed = await findCommitted(files);
  const describe = async (file: string): Promise<ProjectScript[]> => {
    const [place, id] = [path.relative(root, file), committed.get(file) ?? ""];
    const read = decidingPart(place, command, root, run.includes(place));
    if (!read) return [{ path: place, content: nameOf(readFileSync(file), id), committed: id }];
    const deciding = read(readProgram(file));
    if (!deciding) return [];
    const former = id && (await askGit(root, ["-C", root, "cat-file", "blob", id])).join("");
    return [{ path: place, content: nameOf(deciding), committed: id && nameOf(read(former)) }];
  };
  // Installed packages may be large, and no branch brings them.
  const own = files.filter((file) => committed.get(file) || !isInstalled(file));
  return (await Promise.all(own.map(describe))).flat();
}
