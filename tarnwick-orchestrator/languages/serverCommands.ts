import { spawnSync } from "node:child_process";
import { accessSync, constants, globSync, realpathSync } from "node:fs";
import { createRequire } from "node:module";
import path from "node:path";
import {
  type Diagnostic,
  type ProtocolConnection,
  WorkspaceSymbolRequest,
} from "vscode-languageserver-protocol/node";
import { OFFLINE_GIT } from "../../src/lib/offlineGit.ts";
import { placesIn } from "../../system/childEnv.ts";
import { isInside, isReallyInside } from "../workspace/roots.ts";
import { commandEnvironment } from "../workspace/shell.ts";
import { settingsLeavingOut } from "./leftOutFiles.ts";
import { modulesIn } from "./mentions.ts";
import { findProjectCompiler, lacksProjectCompiler, projectCompilerCommand } from "./projectCompiler.ts";
import { filesOfProjects, type KnownFiles, listProjects, OUTDATING_SCRIPTS } from "./projectFiles.ts";
import { harmlessPython, withoutProjectModules } from "./projectPython.ts";

export interface ServerCommand {
  command: string;
  args: string[];
  /** A program that it asks about everything, and without which it finds nothing wrong anywhere. */
  needs?: string;
  /** Where it reads parts of itself while it runs, unless the command is all of it. */
  parts?: string;
  env?: Record<string, string>;
  /** What it wants to know at its start. */
  options?: object;
  /** What it asks for while it runs, by section. */
  settings?(): Record<string, object>;
  /** Whether it can't read the project while something is wrong in this file. */
  isProjectFile?(file: string): boolean;
  /** For a server that hears nothing of some files that others import: the settings that leave them out. */
  settingsLeavingOut?(root: string): string[];
  /**
   * For a server that goes by what was there when a text was opened: it misses what others write into the file until the
   * text is closed. When the file comes back, those that import it still miss it.
   */
  overlooksOpenTexts?: boolean;
  /** For a server that doesn't find in other files what a script hands on by `exports.name = …`. */
  losesExports?: boolean;
  /** Places where no change is sure to count before a new server has read the project. */
  outdating?: RegExp;
  /** For a server that has a way of its own to say what is wrong in an open file. */
  diagnose?(connection: ProtocolConnection, file: string): Promise<Diagnostic[]>;
  /** For a server that leaves out what doesn't belong to the project of the file that it is asked about. */
  knownFiles?(connection: ProtocolConnection, file: string): Promise<KnownFiles>;
  /** For a server that can name all that it goes by for a file, also in packages. */
  listFiles?(connection: ProtocolConnection, file: string): Promise<string[]>;
  /** For a server that offers names only from files that it has read: has it read those of the project. */
  readAll?(connection: ProtocolConnection): Promise<void>;
}

const LANGUAGE_IDS: Record<string, string> = {
  ".ts": "typescript",
  ".mts": "typescript",
  ".cts": "typescript",
  ".tsx": "typescriptreact",
  ".js": "javascript",
  ".mjs": "javascript",
  ".cjs": "javascript",
  ".jsx": "javascriptreact",
  ".py": "python",
  ".rs": "rust",
  ".go": "go",
};

export const languageIdOf = (file: string, fallback: string): string =>
  LANGUAGE_IDS[path.extname(file).toLowerCase()] ?? fallback;

/** In a folder "src" modules are looked for, unless it is one itself. */
const OUTDATING_MODULES =
  /[\\/](site-packages[\\/][^\\/]+|pyrightconfig\.json|pyproject\.toml|pyvenv\.cfg|src([\\/]__init__\.py)?)$/;

/**
 * Servers that people install themselves, the most capable first. For Python only those that read a project and run
 * nothing that its settings name.
 */
const INSTALLED: Record<string, ServerCommand[]> = {
  python: [
    { command: "pyright-langserver", args: ["--stdio"], settingsLeavingOut, outdating: OUTDATING_MODULES },
    {
      command: "basedpyright-langserver",
      args: ["--stdio"],
      settingsLeavingOut,
      outdating: OUTDATING_MODULES,
    },
  ],
  rust: [{ command: "rust-analyzer", args: [], isProjectFile: (file) => /[/\\]Cargo\.toml$/.test(file) }],
  go: [
    {
      command: "gopls",
      args: [],
      needs: "go",
      isProjectFile: (file) => /[/\\]go\.(mod|work)$/.test(file),
    },
  ],
};

/** Answers as before until it is time to look again. */
function atMostEvery<T>(pauseMs: number, look: () => Promise<T>): () => Promise<T> {
  let last: Promise<T> | undefined;
  let lookedAt = 0;
  return () => {
    if (!last || Date.now() - lookedAt > pauseMs) {
      lookedAt = Date.now();
      last = look();
    }
    return last;
  };
}
const LIST_AGAIN_MS = 10_000;

/** Each takes a server's time, and some memory. */
const MOST_MODULES = 500;

/** A server for Python reads all modules of the project to look for a name in them, also for one that can't be there. */
async function readModules(connection: ProtocolConnection, root: string): Promise<void> {
  if ((await modulesIn(root)).length > MOST_MODULES) return;
  await connection.sendRequest(WorkspaceSymbolRequest.type, { query: "?" });
}

function canRun(program: string): boolean {
  try {
    accessSync(program, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/** Where a project keeps programs of its own. */
const OWN_PROGRAMS = [".venv/bin", "venv/bin", "node_modules/.bin"];

/**
 * Then anybody could have put it there whose branch the user looks at, and it would start by itself. So could whatever
 * lies beside it, from which it loads its parts.
 */
function cameWithRepository(program: string, root: string): boolean {
  const top = realpathSync(root);
  const [installed = ""] = path.relative(isInside(root, program) ? root : top, program).split(path.sep);
  const places = [
    path.join(top, installed),
    realpathSync(path.join(top, installed)),
    path.join(realpathSync(path.dirname(program)), path.basename(program)),
    realpathSync(program),
  ].filter((place) => isInside(top, place));
  const args = ["-c", "core.fsmonitor=false", "ls-files", "--"];
  const options = { cwd: top, env: { ...commandEnvironment(), ...OFFLINE_GIT } };
  // One by one: git answers nothing at all where one of them lies in a submodule.
  return [...new Set(places)].some(
    (place) => spawnSync("git", [...args, `:(literal)${place}`], options).stdout?.length > 0,
  );
}

const inFolders = (command: string, folders: string[]) =>
  folders.map((folder) => path.join(folder, command)).filter(canRun);

const usersPlaces = () => placesIn(process.env.PATH).filter((place) => path.isAbsolute(place));

/**
 * What was installed into the project comes first: it fits the project's version of the language. Its folders may be on
 * the PATH as well, where somebody has activated them.
 */
function findProgram(command: string, root: string, mayBeOwn: boolean, part = root): string | undefined {
  const places = mayBeOwn ? new Set([part, root]) : [];
  const own = [...places].flatMap((place) => OWN_PROGRAMS.map((folder) => path.join(place, folder)));
  const cameAlong = (program: string) => cameWithRepository(program, isInside(part, program) ? part : root);
  return inFolders(command, [...own, ...usersPlaces()]).find(
    (program) => !isReallyInside(root, path.dirname(program)) || (mayBeOwn && !cameAlong(program)),
  );
}

const lacksTool = ({ needs }: ServerCommand) =>
  needs !== undefined && inFolders(needs, usersPlaces()).length === 0;

/** What keeps a server from its work that is there. */
export const findMissingTool = (language: string, root: string, isTrusted: boolean): string | undefined =>
  INSTALLED[language]?.find((server) => lacksTool(server) && findProgram(server.command, root, isTrusted))
    ?.needs;

const TYPESCRIPT_SETTINGS = {
  "js/ts": {
    // By default the server has npm fetch packages for a folder as soon as somebody looks at one of its files.
    tsserver: { automaticTypeAcquisition: { enabled: false } },
    // Where a project forbids unused names, its build fails at them.
    reportStyleChecksAsWarnings: false,
  },
};

/** The interpreter knows which packages the project has. Those of one that may not run are found without it. */
function pythonSettings(
  root: string,
  part: string,
  isTrusted: boolean,
  folder: string,
): Record<string, object> {
  const find = (name: string) => findProgram(name, root, isTrusted, part);
  const interpreter = find("python3") ?? find("python");
  const pythonPath = interpreter && harmlessPython(interpreter, root, folder);
  const knowsProject = pythonPath && isReallyInside(part, path.dirname(interpreter));
  const packages = knowsProject ? [] : globSync("{.venv,venv}/lib/python*/site-packages", { cwd: part });
  const isAlone = part === root;
  const extraPaths = [...(isAlone ? [] : [part, root]), ...packages.map((name) => path.join(part, name))];
  if (extraPaths.length === 0) return { python: { pythonPath } };
  const analysis = {
    extraPaths,
    // Tests beside a part import it, and have to follow its names.
    ...(!isAlone && { include: [root] }),
    // This is the server's default, but only while nothing else is set.
    autoSearchPaths: true,
  };
  // Older versions ask for the second by itself.
  return { python: { ...(pythonPath && { pythonPath }), analysis }, "python.analysis": analysis };
}

/**
 * null when the computer has no server for the language that may work there. `isTrusted`: what lies in the project may
 * run.
 * `folder`: for programs that are made for a server.
 * `canServe`: whether a program that is there has shown nothing else.
 * `part`: the one of the project that the server is for.
 */
export function findServerCommand(
  language: string,
  root: string,
  isTrusted: boolean,
  folder: string,
  canServe: (found: ServerCommand) => boolean = () => true,
  part = root,
): ServerCommand | null {
  if (language === "typescript") {
    const compilerOfProject = isTrusted && findProjectCompiler(root, part);
    if (compilerOfProject && !cameWithRepository(compilerOfProject.program, compilerOfProject.folder)) {
      const own = projectCompilerCommand(compilerOfProject);
      if (canServe(own)) return own;
    }
    const compiler = path.dirname(createRequire(import.meta.url).resolve("typescript/package.json"));
    const ownCompiler: ServerCommand = {
      command: process.execPath,
      args: [path.join(compiler, "bin", "tsc"), "--lsp", "--stdio"],
      settings: () => TYPESCRIPT_SETTINGS,
      knownFiles: filesOfProjects,
      listFiles: listProjects,
      losesExports: true,
      outdating: OUTDATING_SCRIPTS,
      // What another version finds wrong in them may be right for the project's own.
      isProjectFile: (file) =>
        /[/\\][jt]sconfig[^/\\]*\.json$/.test(file) &&
        !findProjectCompiler(root, file) &&
        !lacksProjectCompiler(root, file),
    };
    return canServe(ownCompiler) ? ownCompiler : null;
  }
  const isPython = language === "python";
  // The others build the project, with tools that may come with it: what its author wrote runs.
  if (!isPython && !isTrusted) return null;
  for (const server of INSTALLED[language] ?? []) {
    if (lacksTool(server)) continue;
    const program = findProgram(server.command, root, isTrusted, part);
    const more = isPython
      ? {
          env: withoutProjectModules(root, folder),
          settings: () => pythonSettings(root, part, isTrusted, folder),
          listFiles: atMostEvery(LIST_AGAIN_MS, () => modulesIn(root)),
          readAll: (connection: ProtocolConnection) => readModules(connection, root),
        }
      : { env: { PATH: usersPlaces().join(path.delimiter) } };
    const found = program && { ...server, command: program, ...more };
    if (found && canServe(found)) return found;
  }
  return null;
}
