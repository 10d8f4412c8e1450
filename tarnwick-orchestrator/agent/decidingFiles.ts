/** Files through which commands run later without anyone asking, or which hold the user's own permissions. */
import { execFile } from "node:child_process";
import { existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { settingPlaces } from "../../src/lib/agentWorktrees.ts";
import { MCP_FILES, readMcpFile } from "../../src/lib/mcp/config.ts";
import { isFile, placeNamed } from "../workspace/gitFolders.ts";
import { isInside, realPlace } from "../workspace/roots.ts";
import { commandEnvironment } from "../workspace/shell.ts";

/** Files in which programs that run git's hooks keep a list of what to start. */
const HOOK_LIST =
  /^(\.pre-commit-config|\.overcommit|\.?lefthook(-local)?|\.?simple-git-hooks|lint-staged\.config|\.lintstagedrc)(\.\w+)?$/i;
/** Every repository has a file HEAD, also one that hides among plain files. */
const BY_NAME =
  /\/\.(git|husky|lefthook(-local)?|git-hooks)(\/|$)|\/HEAD$|\/\.cursor\/((permissions|hooks|mcp)\.json$|hooks\/)/i;
/** Other programs for the same project start what stands there as soon as they open it, or on their own occasions. */
const OF_OTHER_PROGRAMS =
  /\/\.vscode\/(tasks|mcp)\.json$|\/\.mcp\.json$|\/\.claude\/(settings(\.local)?\.json$|hooks\/)/i;
/** Texts and agents' copies of a project. Whatever else Tarnwick keeps in a project may have commands run: its tasks do. */
const OWN_SETTINGS =
  /\/\.tarnwick\/(?!(worktrees|rules|skills|agents|commands|plans|exports|automations|workflows)\/|[^/]+\.(md|log)$)/i;
/** They say where programs are loaded from, or which ones run in place of the usual. */
const PROGRAM_SOURCES =
  /\/(\.npmrc|\.yarnrc(\.yml)?|\.pnpmfile\.[cm]js|bunfig\.toml|\.cargo\/config(\.toml)?)$|\/\.yarn\/(releases|plugins)\//;
/** Language servers start from there by themselves. */
const SERVER_PROGRAMS = /\/(\.?venv|node_modules\/(\.bin|typescript|(based)?pyright))\//;

const HOOK_FILES = [".tarnwick/hooks.json", ".cursor/hooks.json"];

const MAX_HOOK_BYTES = 100_000;

/** "" for what is no text that somebody wrote. */
function textOfHook(file: string): string {
  const stats = statSync(file, { throwIfNoEntry: false });
  return stats?.isFile() && stats.size < MAX_HOOK_BYTES ? readFileSync(file, "utf8") : "";
}

/** Of a folder's hooks and the user's own. */
function hookCommands(root: string): string[] {
  const commands: string[] = [];
  for (const file of [...settingPlaces(root), homedir()].flatMap((folder) =>
    HOOK_FILES.map((name) => path.join(folder, name)),
  )) {
    try {
      JSON.parse(readFileSync(file, "utf8"), (key, value) => {
        if (key === "command") commands.push(String(value));
      });
    } catch {
      // None, or none that run.
    }
  }
  return commands;
}

/** Of the MCP servers that come with the project. */
const serverCommands = (root: string): string[] =>
  settingPlaces(root)
    .flatMap((folder) => MCP_FILES.map((name) => path.join(folder, name)))
    .filter(isFile)
    .flatMap((file) => Object.values(readMcpFile(readFileSync(file, "utf8")) ?? {}))
    .map((server) => [server?.command, server?.args].flat().join(" "));

/** Programs that run commands by their names, and the file at the project's top that holds these. */
const NAMED_COMMANDS: [program: RegExp, file: RegExp][] = [
  [/(^|\/)(npm|pnpm|yarn|bun)$/, /^package\.json$/],
  [/(^|\/)make$/, /^(GNUm|[Mm])akefile$/],
  [/(^|\/)just$/, /^\.?justfile$/i],
];

const wordsIn = (text: string): string[] => text.split(/[\s'"`;&|()<>=]+/);
const isNamedIn = (text: string, file: string): boolean =>
  wordsIn(text).some((word) => path.basename(word).toLowerCase() === path.basename(file).toLowerCase());

/** What is known of a path only when the hook runs: `$root/`, and of `$(dirname "$0")/` the word's end. */
const KNOWN_LATER = /^(\$\w+|\$\{[^}]*\})?\//;

/** Git's hooks mostly name a file by the project's top or by their own folder. */
const isNamedFrom = (places: readonly string[], text: string, file: string): boolean =>
  wordsIn(text)
    .filter((word) => /[./]/.test(word))
    .flatMap((word) => [word, word.replace(KNOWN_LATER, "./")])
    .some((word) => places.some((place) => path.resolve(place, word) === file));

/** Hooks may name a file from whatever folder. What they run beyond is the project's own code. */
function runsByHook(command: string, file: string, root: string): boolean {
  const words = wordsIn(command);
  const isList = ([program, list]: (typeof NAMED_COMMANDS)[number]) =>
    list.test(path.relative(root, file)) && words.some((word) => program.test(word));
  if (isNamedIn(command, file) || NAMED_COMMANDS.some(isList)) return true;
  const scripts = words.filter((word) => word.includes("/")).map((word) => path.resolve(root, word));
  return scripts.some(
    (script) => path.dirname(script) === path.dirname(file) && isNamedIn(textOfHook(script), file),
  );
}

function startsByItself(file: string, root: string): boolean {
  const servers = serverCommands(root).flatMap(wordsIn);
  return (
    hookCommands(root).some((command) => runsByHook(command, file, root)) ||
    // What a server loads may be the very code that the agent is to work on.
    servers.some((word) => /[./]/.test(word) && realPlace(path.resolve(root, word)) === file)
  );
}

/** In lists: which files a command looks at, which says nothing of what runs. */
const LOOKED_AT = /^\s*(files|exclude|glob)\s*:.*|(["'])[^"'\n]*\2\s*:/gm;

const askGit = (folder: string, ...args: string[]) =>
  new Promise<string>((resolve) => {
    execFile("git", args, { cwd: folder, env: commandEnvironment() }, (_, output) => resolve(output.trim()));
  });

function filesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
      .filter((name) => !name.endsWith(".sample"))
      .map((name) => path.join(folder, name))
      .filter(isFile);
  } catch {
    return [];
  }
}

/** Settings that name programs which git starts at a mere look, or files with more settings. */
const LED_BY_SETTINGS =
  "^(include(if[.].*)?[.]path|core[.](fsmonitor|hookspath)|filter[.].*|diff[.]external|(diff|merge)[.].*[.](command|textconv|driver))$";

/** Whether git runs the file by itself: a hook, one of its neighbours, or what a hook, a list or a setting names. */
async function runsWithGit(file: string): Promise<boolean> {
  let folder = path.dirname(file);
  // With the slash, since a file may lie where the agent takes a folder to be.
  while (!existsSync(`${folder}/`)) folder = path.dirname(folder);
  const [places, settings] = await Promise.all([
    askGit(folder, "rev-parse", "--show-toplevel", "--absolute-git-dir"),
    askGit(folder, "config", "--get-regexp", LED_BY_SETTINGS),
  ]);
  const [shownTop = "", records = ""] = places.split("\n");
  if (!shownTop) return false;
  const hooksPath = /^core[.]hookspath /m.test(settings)
    ? await askGit(folder, "config", "--type=path", "core.hooksPath")
    : "";
  const top = realPlace(shownTop);
  const hooks = realPlace(placeNamed(top, hooksPath || path.join(records, "hooks")));
  const beside = path.dirname(hooks);
  // Tools for hooks keep the user's own one level above those that git starts.
  const hasOwnBeside = hooksPath !== "" && !isInside(beside, top);
  if (isInside(hooks, file) || (hasOwnBeside && path.dirname(file) === beside)) return true;
  // Included files are named from where git keeps its own.
  if (isNamedFrom([top, records], settings, file)) return true;
  const lists = [top, path.join(top, ".config")]
    .flatMap(filesIn)
    .filter((one) => HOOK_LIST.test(path.basename(one)));
  // Those of the last one count before the tool has set them up.
  const folders = [hooks, ...(hasOwnBeside ? [beside] : []), path.join(top, ".husky")];
  return [...folders.flatMap(filesIn), ...lists].some((hook) =>
    isNamedFrom([top, path.dirname(hook)], textOfHook(hook).replace(LOOKED_AT, ""), file),
  );
}

/** Shells, git, ssh and the desktop read their settings there; an agent may work in the home folder itself. */
function isUserSetting(file: string, root: string): boolean {
  const home = realPlace(homedir());
  const [top = ""] = path.relative(home, file).split(path.sep);
  if (!isInside(home, file) || !/^(\.(?!tarnwick$)|Library$)/.test(top)) return false;
  return !isInside(path.join(home, top), realPlace(root));
}

/** `file`: its real place. `extra`: the agent's further folders, each with hooks and servers of its own. */
export async function decidesWhatRuns(
  file: string,
  root: string,
  extra: readonly string[] = [],
): Promise<boolean> {
  const isGitConfig = path.basename(file) === "config" && existsSync(path.join(path.dirname(file), "HEAD"));
  const name = file.split(path.sep).join("/");
  return (
    isGitConfig ||
    [BY_NAME, OF_OTHER_PROGRAMS, OWN_SETTINGS, PROGRAM_SOURCES, SERVER_PROGRAMS].some((pattern) =>
      pattern.test(name),
    ) ||
    isUserSetting(file, root) ||
    HOOK_LIST.test(path.basename(file)) ||
    [root, ...extra].some((folder) => startsByItself(file, folder)) ||
    runsWithGit(file)
  );
}
