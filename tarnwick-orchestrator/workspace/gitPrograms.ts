/**
 * What a repository's own settings may have git do when somebody merely looks at it: start programs, go by a
 * stranger's server, write files. Whoever made the folder may have written them, so they are read with nothing of them
 * in force.
 */
import { type ExecFileException, execFile } from "node:child_process";
import { lstatSync, readdirSync, readFileSync, realpathSync, statSync } from "node:fs";
import { readdir, readFile } from "node:fs/promises";
import { homedir } from "node:os";
import path from "node:path";
import { promisify } from "node:util";
import { OFFLINE_GIT } from "../../src/lib/offlineGit.ts";
import {
  belongsTo,
  commonFolder,
  type GitFolder,
  gitFolderIn,
  gitFoldersAbove,
  isExecutable,
  placeNamed,
  repositoryAt,
  submoduleFolders,
} from "./gitFolders.ts";
import { strangeRecords } from "./gitRecords.ts";
import { isInside, realPlace } from "./roots.ts";
import { commandEnvironment } from "./shell.ts";

const run = promisify(execFile);
const MAX_OUTPUT = 512 * 1024 * 1024;

/** Neither a path nor a program, an option or a text with more than one meaning. */
const WORD = /^(?!-)[\w.,:+*-]*$/;
/** Other paths mean a place that only git knows. */
const PLAIN_PATH = /^(~\/|[^~%]|$)[^\uFFFD]*$/;
/** "name::address" has git start a program of that name; what begins with a hyphen, it may take for an option. */
const ADDRESS = /^(?!-|[\w.+-]+::)/;
/** What goes no further than into the repository's own commits and notes. */
const ANY = /^/;

/**
 * All that git may use without the user's trust, by the names that it lists: what clones, and the usual tools around them,
 * have written there. Whoever has more in a clone of their own is asked once.
 */
const HARMLESS_SETTINGS: [name: RegExp, value: RegExp][] = [
  [
    /^core\.(repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|precomposeunicode|symlinks)$/,
    WORD,
  ],
  [/^core\.(autocrlf|eol|safecrlf|sharedrepository|longpaths|untrackedcache|splitindex|commitgraph)$/, WORD],
  [/^core\.(quotepath|protect(ntfs|hfs)|sparsecheckout(cone)?|preloadindex)$/, WORD],
  // It may name a program.
  [/^core\.fsmonitor$/, /^(true|false|yes|no|on|off|\d*)$/i],
  // What these name is looked through as well.
  [/^core\.hookspath$/, PLAIN_PATH],
  [/^include(if\..*)?\.path$/s, PLAIN_PATH],
  [/^extensions\.\w+$/, WORD],
  [/^remote\..*\.(url|pushurl)$/s, ADDRESS],
  [/^remote\..*\.(fetch|push)$/s, /^[+^]?[^-+^\s]\S*$/],
  [
    /^remote\..*\.(tagopt|prune(tags)?|promisor|partialclonefilter|gh-resolved)$/s,
    /^(--no-tags|--tags|[\w:.=/-]*)$/,
  ],
  [/^remote\.pushdefault$/, WORD],
  [/^branch\..*\.(remote|pushremote)$/s, ADDRESS],
  // Many tools keep notes there. Of git's own names, this one takes options.
  [/^branch\..*\.(?!mergeoptions$)[\w-]+$/s, ADDRESS],
  [/^submodule\..*\.url$/s, ADDRESS],
  [/^submodule\.(.*\.)?(active|branch|ignore|path|fetchrecursesubmodules|shallow|recurse)$/s, /^(?!-)/],
  [/^submodule\..*\.update$/s, /^(checkout|rebase|merge|none)$/],
  [/^user\.\w+$/, ANY],
  [/^((commit|tag)\.gpgsign|gpg\.format)$/, WORD],
  [
    /^(pull\.(rebase|ff)|push\.(default|autosetupremote|followtags)|fetch\.prune(tags)?|rerere\.enabled)$/,
    WORD,
  ],
  [
    /^(rebase\.(autostash|autosquash|updaterefs)|merge\.(autostash|ff|conflictstyle)|color\.ui|diff\.(algorithm|context|renames|noprefix|mnemonicprefix|relative|suppressblankempty))$/,
    WORD,
  ],
  [
    /^(blame\.ignorerevsfile|http\.postbuffer|gc\.auto|status\.showuntrackedfiles|maintenance\.(auto|strategy)|index\.(version|sparse))$/,
    WORD,
  ],
  [/^filter\.lfs\.(clean|smudge|process)$/, /^(git-lfs (clean|smudge|filter-process)( --skip)?( -- %f)?)?$/],
  [/^(filter\.lfs\.required|lfs\.(repositoryformatversion|(.*\.)?(access|locksverify)))$/s, WORD],
  // A bare name is one of the user's own helpers; more words could have it write or send what it is told elsewhere.
  [/^credential\.(.*\.)?helper$/s, /^([a-z][\w-]*|cache --timeout[ =]\d+)?$/i],
  [/^credential\.(.*\.)?username$/s, WORD],
  // Notes of git-flow and of git's own windows, which nothing else reads.
  [/^(gitflow\.(branch|prefix)\..*|gui\.(wmstate|geometry))$/s, ANY],
  // Of repositories that others push to.
  [/^receive\.denycurrentbranch$/, WORD],
];

/** What may name the place of a remote. */
const REMOTE_PLACE = /^(remote\.(.*\.)?(url|pushurl|pushdefault)|branch\..*\.(remote|pushremote))$/s;

/** Hooks that also run when nothing is committed, merged or sent. */
const SILENT_HOOKS = ["post-index-change", "reference-transaction"];

type Setting = [name: string, value: string];

const isHarmless = ([name, value]: Setting) =>
  // git calls remotes by their names, also for its own next process.
  !/::|^\w+\.-/.test(name) &&
  HARMLESS_SETTINGS.some(([known, harmless]) => known.test(name) && harmless.test(value));
const fromHome = (file: string) => file.replace(/^~(?=\/)/, homedir());

/** Views ask every second or two, and git takes a moment: an answer holds while the file stays as it is. */
const answers = new Map<string, { state: string; entries: Promise<string[]> }>();

export async function answerFor(
  file: string,
  ask: () => Promise<string[]>,
  question = file,
): Promise<string[]> {
  const stats = statSync(file, { throwIfNoEntry: false });
  if (!stats) return [];
  const state = [stats.ino, stats.size, stats.mtimeMs, stats.ctimeMs].join();
  const known = answers.get(question);
  if (known?.state === state) return known.entries;
  const entries = ask();
  answers.set(question, { state, entries });
  entries.catch(() => answers.delete(question));
  return entries;
}

export function askGit(file: string, args: string[]): Promise<string[]> {
  const options = {
    cwd: path.parse(file).root,
    env: { ...commandEnvironment(), ...OFFLINE_GIT },
    maxBuffer: MAX_OUTPUT,
  };
  return run("git", args, options).then(
    ({ stdout }) => stdout.split("\0").filter(Boolean),
    (error: ExecFileException) => {
      // What git can't read keeps it from working there at all. Whatever else ended it says nothing of the settings.
      if (typeof error.code === "number" || String(error.code) === "ENOENT") return [];
      throw error;
    },
  );
}

function toSetting(entry: string): Setting {
  const end = entry.indexOf("\n");
  // A name alone means "true".
  return end < 0 ? [entry, "true"] : [entry.slice(0, end), entry.slice(end + 1)];
}

/** What the user's own settings have git start from whatever repository it looks at: ".githooks", for instance. */
async function programsOfUser(workTree: string, withAllHooks: boolean): Promise<string[]> {
  const file = path.join(homedir(), ".gitconfig");
  const entries = await answerFor(file, () =>
    askGit(file, ["config", "--global", "--includes", "--list", "-z"]),
  );
  const placesOf = (wanted: string) =>
    entries
      .map(toSetting)
      .flatMap(([name, value]) => (name === wanted && /^[^/~]/.test(value) ? [value] : []))
      .map((place) => placeNamed(workTree, place));
  return [
    ...placesOf("core.hookspath").flatMap((folder) => describeHooks(hooksIn(folder, withAllHooks))),
    ...placesOf("core.fsmonitor").filter(isExecutable),
  ];
}

/** The settings in a file and in those that it includes, whatever their conditions. */
async function readSettings(file: string, seen = new Set<string>()): Promise<Setting[]> {
  if (seen.has(file)) return [];
  seen.add(file);
  const entries = await answerFor(file, () =>
    askGit(file, ["config", "--file", file, "--no-includes", "--list", "-z"]),
  );
  const settings = entries.map(toSetting);
  const included = settings.filter(([name]) => /^include(if\..*)?\.path$/s.test(name));
  const more = await Promise.all(
    included.map(([, value]) => readSettings(placeNamed(path.dirname(file), fromHome(value)), seen)),
  );
  return [...settings, ...more.flat()];
}

/** The kind of a repository inside another, as every version of the index writes it. */
const LINK_MODE = Buffer.from([0, 0, 0xe0, 0]);
/** Entries may be left out that stand for whole folders. */
const SPARSE = Buffer.from("sdir\0\0\0\0");

/** Listing a large index takes git longer than most of what it is asked for. The bytes may also occur by chance. */
async function mayHoldLinks(folder: string): Promise<boolean> {
  const names = [...(await readdir(folder)), ...(await readdir(commonFolder(folder)))];
  // The rest of the entries lies there.
  if (names.some((name) => name.startsWith("sharedindex."))) return true;
  const bytes = await readFile(path.join(folder, "index"));
  return bytes.includes(LINK_MODE) || bytes.includes(SPARSE);
}

/** Submodules name their files' folder. Any other one would be taken for the repository's, to be cleaned out for instance. */
function isSubmoduleTree(workTree: string, folder: string): boolean {
  const [around = ""] = folder.split(path.join("/", ".git", "modules", "/"));
  const named = gitFolderIn(workTree);
  return isInside(around, workTree) || (named !== null && realPlace(named.folder) === realPlace(folder));
}

/** As git's storage for large files writes them: they only call it. */
const STORAGE_HOOK =
  /^#!\/bin\/sh\n(command -v git-lfs >\/dev\/null 2>&1 \|\| \{ (echo|printf) >&2 "[^"$`]*"; exit 2; \}\n)?git lfs [a-z-]+ "\$@"\n?$/;

function isStorageHook(file: string): boolean {
  try {
    return STORAGE_HOOK.test(readFileSync(file, "utf8"));
  } catch {
    // It may be run, but not read.
    return false;
  }
}

function hooksIn(folder: string, withAll: boolean): string[] {
  if (!withAll) return SILENT_HOOKS.map((name) => path.join(folder, name)).filter(isExecutable);
  const names = statSync(folder, { throwIfNoEntry: false })?.isDirectory() ? readdirSync(folder) : [];
  return names
    .filter((name) => !name.endsWith(".sample"))
    .map((name) => path.join(folder, name))
    .filter((file) => lstatSync(file).isSymbolicLink() || (isExecutable(file) && !isStorageHook(file)));
}

/** Whether a pull or a switch of branches may bring it along or change it, for git to follow at once. */
function isTracked(place: string, workTree: string): boolean {
  const [top, real] = [realPlace(workTree), realPlace(place)];
  return isInside(top, real) && !/(^|[/\\])\.git([/\\]|$)/i.test(path.relative(top, real));
}

/** Tools for hooks put one for every occasion into their folder. */
const describeHooks = (files: readonly string[]): string[] =>
  files.length > 1
    ? [`${path.dirname(files[0] ?? "")}: ${files.map((file) => path.basename(file)).join(", ")}`]
    : [...files];

interface Search {
  /** Also hooks that run when the user commits, switches or sends something. */
  withAllHooks: boolean;
  seen: Set<string>;
}

/**
 * Whoever pushes to a repository on this computer runs its hooks. One that lies elsewhere is the user's own, unless it is
 * named from here: then it came with the folder.
 */
function broughtAlong(address: string, workTree: string): GitFolder | null {
  const found = repositoryAt(address, workTree);
  const isNamedFromHere = !/^(file:\/\/)?\//.test(address);
  const isHere = found !== null && isInside(realPlace(workTree), realPlace(found.folder));
  return isHere || isNamedFromHere ? found : null;
}

async function programsOf({ folder, top }: GitFolder, search: Search): Promise<string[]> {
  if (search.seen.has(folder)) return [];
  search.seen.add(folder);
  const common = commonFolder(folder);
  const files = new Set<string>();
  const settings = [
    ...(await readSettings(path.join(common, "config"), files)),
    ...(await readSettings(path.join(folder, "config.worktree"), files)),
  ];
  const valuesOf = (wanted: string) => settings.flatMap(([name, value]) => (name === wanted ? [value] : []));
  // Which of several counts may depend on where they stand and on conditions.
  const workTrees = new Set(valuesOf("core.worktree").map((place) => placeNamed(folder, place)));
  const [workTree = top] = workTrees;
  const hasOwnFiles = workTrees.size < 2 && (workTree === top || isSubmoduleTree(workTree, folder));
  const hookPlaces = [path.join(common, "hooks"), ...valuesOf("core.hookspath").map(fromHome)];
  const hookFolders = new Set(hookPlaces.map((hookFolder) => placeNamed(workTree, hookFolder)));
  const mayComeIn = (place: string) =>
    search.withAllHooks && workTree !== folder && isTracked(place, workTree);
  const hooks = [...hookFolders].flatMap((hookFolder) => {
    const found = describeHooks(hooksIn(hookFolder, search.withAllHooks));
    return found.length === 0 && mayComeIn(hookFolder) ? [`${hookFolder}: hooks that may come in`] : found;
  });
  const strange = settings.filter(
    (setting) => !(setting[0] === "core.worktree" ? hasOwnFiles : isHarmless(setting)),
  );
  const programs = [
    ...strange.map(([name, value]) => `${name} = ${value}`),
    ...hooks,
    ...(await programsOfUser(workTree, search.withAllHooks)),
    ...[...files].filter(mayComeIn).map((file) => `${file}: settings that may come in`),
    ...(await strangeRecords(folder, common, search.withAllHooks)),
  ];
  if (programs.length > 0) return programs;

  // git looks into the repositories in this one as well. Nothing keeps it from naming them now.
  const index = path.join(folder, "index");
  const list = [`--git-dir=${folder}`, `--work-tree=${workTree}`, "ls-files", "--stage", "-z"];
  const links = await answerFor(index, async () => {
    const entries = (await mayHoldLinks(folder)) ? await askGit(index, list) : [];
    return entries.filter((entry) => entry.startsWith("160000 "));
  });
  const inner = links.map((entry) => gitFolderIn(placeNamed(workTree, entry.slice(entry.indexOf("\t") + 1))));
  const remotes = search.withAllHooks
    ? settings.flatMap(([name, value]) => (REMOTE_PLACE.test(name) ? broughtAlong(value, workTree) : null))
    : [];
  const others = [...inner, ...remotes].filter((found) => found !== null);
  return programsOfAll([...others, ...submoduleFolders(common)], search);
}

async function programsOfAll(folders: readonly GitFolder[], search: Search): Promise<string[]> {
  const programs = [];
  for (const folder of folders) programs.push(...(await programsOf(folder, search)));
  return programs;
}

/**
 * Empty for an ordinary clone. `trustedAbove`: a folder around this one that the user trusts; `hooksKnownIn`: one of whose
 * repository they know the hooks.
 */
export async function findGitPrograms(
  folder: string,
  withAllHooks = false,
  trustedAbove = "",
  hooksKnownIn = "",
): Promise<string[]> {
  const strange = gitFoldersAbove(realpathSync(folder)).filter((found) => !belongsTo(trustedAbove)(found));
  const [known = [], others = []] = [true, false].map((isKnown) =>
    strange.filter((found) => belongsTo(hooksKnownIn)(found) === isKnown),
  );
  // A stranger's repository may also be noted in a known one, so each search looks at all that it finds.
  return [
    ...(await programsOfAll(known, { withAllHooks: false, seen: new Set() })),
    ...(await programsOfAll(others, { withAllHooks, seen: new Set() })),
  ];
}
