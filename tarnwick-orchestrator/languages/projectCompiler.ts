/**
 * The TypeScript of the project itself. Up to version 6 it goes by other rules and defaults than the one that comes with
 * the application, which would find errors where the project's own build finds none.
 */
import { existsSync, readFileSync } from "node:fs";
import { createRequire } from "node:module";
import path from "node:path";
import {
  type Diagnostic,
  DiagnosticSeverity,
  ExecuteCommandRequest,
  type Position,
  type ProtocolConnection,
} from "vscode-languageserver-protocol/node";
import { repositoryOf } from "../../system/repositoryOf.ts";
import { isInside } from "../workspace/roots.ts";
import { commandEnvironment } from "../workspace/shell.ts";
import { filesOfProject, listProject, OUTDATING_SCRIPTS } from "./projectFiles.ts";
import { troubleIn } from "./projectTroubles.ts";
import type { ServerCommand } from "./serverCommands.ts";

interface ProjectCompiler {
  version: string;
  program: string;
  /** Where it was installed: the project, or a part of it. */
  folder: string;
}

/** Parts of a repository may have packages of their own, or share some that lie above the opened folder. */
function foldersAround(root: string, file: string): string[] {
  const top = repositoryOf(root);
  const folders = [isInside(root, file) ? file : root];
  for (let folder = folders[0] ?? top; folder !== top; folders.push(folder)) folder = path.dirname(folder);
  return folders;
}
const placeIn = (folder: string) => path.join(folder, "node_modules/typescript");

/** The one that a build finds from the place of the file. null where none can serve. */
export function findProjectCompiler(root: string, file = root): ProjectCompiler | null {
  const folder = foldersAround(root, file).find((each) => existsSync(placeIn(each)));
  const program = folder && path.join(placeIn(folder), "lib/tsserver.js");
  if (!program || !existsSync(program)) return null;
  try {
    const manifest = readFileSync(path.join(placeIn(folder), "package.json"), "utf8");
    return { version: String((JSON.parse(manifest) as { version?: unknown }).version), program, folder };
  } catch {
    // The compiler is just being installed.
    return null;
  }
}

/** Whether the project asks for one that nobody has installed yet, as after it was cloned. */
export function lacksProjectCompiler(root: string, file = root): boolean {
  const folders = foldersAround(root, file);
  const asksForIt = (folder: string) => {
    try {
      const manifest = JSON.parse(readFileSync(path.join(folder, "package.json"), "utf8"));
      return "typescript" in { ...manifest.dependencies, ...manifest.devDependencies };
    } catch {
      return false;
    }
  };
  // Some package managers put everything into archives.
  const isThere = (folder: string) =>
    existsSync(placeIn(folder)) || existsSync(path.join(folder, ".pnp.cjs"));
  return !folders.some(isThere) && folders.some(asksForIt);
}

/**
 * A project's tsconfig.json may name plugins, which the compiler would load as soon as somebody looks at a file: also
 * those of a branch. None of them changes what the project's build finds, so it loads only itself.
 *
 * Where it fails while it reads a project anew, it may call everything right from then on. It ends instead, and a new one
 * reads the project.
 */
const GUARD = `
import { realpathSync } from "node:fs";
import { registerHooks } from "node:module";
import { dirname } from "node:path";
import { pathToFileURL } from "node:url";
const program = process.argv[1] ?? "";
if (/[/\\\\]lib[/\\\\]tsserver\\.js$/.test(program)) {
  const own = pathToFileURL(dirname(realpathSync(program))).href + "/";
  registerHooks({
    resolve(name, context, next) {
      const found = next(name, context);
      if (/^node:/.test(found.url) || found.url.startsWith(own)) return found;
      throw new Error(name + " is no part of the compiler.");
    },
  });
  const capture = Error.captureStackTrace;
  Error.captureStackTrace = (error, below) => {
    capture(error, below);
    if (/^Debug Failure/.test(error.message) && /\\bsynchronizeHostData\\b/.test(error.stack)) process.exit(1);
  };
}`;

export function projectCompilerCommand({ program }: ProjectCompiler): ServerCommand {
  const bridge = createRequire(import.meta.url).resolve("typescript-language-server/lib/cli.mjs");
  // Before 5.4.4 it watches by itself, and by default loses each file that git or an editor replaces.
  const { NODE_OPTIONS: users, TSC_WATCHFILE = "UseFsEventsOnParentDirectory" } = commandEnvironment();
  const guard = `--import=data:text/javascript,${encodeURIComponent(GUARD)}`;
  return {
    command: process.execPath,
    args: [bridge, "--stdio"],
    parts: path.dirname(program),
    env: { NODE_OPTIONS: [users, guard].filter(Boolean).join(" "), TSC_WATCHFILE },
    options: {
      tsserver: {
        path: program,
        // The server's own watch loses files that git or an editor replaces, and with them the project.
        useClientFileWatcher: true,
        // While the project loads, the second one would rename in a single file what stands in several.
        useSyntaxServer: "never",
      },
      disableAutomaticTypingAcquisition: true,
    },
    overlooksOpenTexts: true,
    outdating: OUTDATING_SCRIPTS,
    diagnose: diagnoseByCompiler,
    knownFiles: filesOfProject,
    listFiles: listProject,
  };
}

interface CompilerPlace {
  line: number;
  offset: number;
}
interface CompilerDiagnostic {
  start: CompilerPlace;
  end: CompilerPlace;
  text: string;
  code: number;
  category: string;
}

const SEVERITIES: Record<string, DiagnosticSeverity> = {
  error: DiagnosticSeverity.Error,
  warning: DiagnosticSeverity.Warning,
};
const toPosition = ({ line, offset }: CompilerPlace): Position => ({ line: line - 1, character: offset - 1 });
const toDiagnostic = ({ start, end, text, code, category }: CompilerDiagnostic): Diagnostic => ({
  range: { start: toPosition(start), end: toPosition(end) },
  message: text,
  code,
  severity: SEVERITIES[category] ?? DiagnosticSeverity.Hint,
  source: "ts",
});

/** What it tells by itself comes in parts and names no version of the text. */
async function diagnoseByCompiler(connection: ProtocolConnection, file: string): Promise<Diagnostic[]> {
  const ask = async <T>(question: string, about: object): Promise<T | undefined> => {
    const asked = { command: "typescript.tsserverRequest", arguments: [question, about] };
    return ((await connection.sendRequest(ExecuteCommandRequest.type, asked)) as { body?: T }).body;
  };
  const [syntax, meaning, project] = await Promise.all([
    ask<CompilerDiagnostic[]>("syntacticDiagnosticsSync", { file }),
    ask<CompilerDiagnostic[]>("semanticDiagnosticsSync", { file }),
    ask<{ configFileName?: string }>("projectInfo", { file, needFileNameList: false }),
  ]);
  const found = [...(syntax ?? []), ...(meaning ?? [])].map(toDiagnostic);
  const settings = project?.configFileName;
  // Files without a project have an invented name there.
  if (!settings?.endsWith(".json")) return found;
  const about = { file: settings, projectFileName: settings };
  const troubles = (await ask<CompilerDiagnostic[]>("semanticDiagnosticsSync", about)) ?? [];
  return [...troubles.flatMap((trouble) => troubleIn(settings, toDiagnostic(trouble))), ...found];
}
