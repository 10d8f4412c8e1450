/** What the language servers know that the local service runs. */
import type {
  CompletionItem,
  Diagnostic,
  Range,
  SignatureHelp,
  TextEdit,
  WorkspaceEdit,
} from "vscode-languageserver-protocol";
import type { SourceFile } from "../../lib/codeSymbols.ts";
import { languageForPath } from "../../lib/languageIds.ts";
import { createListeners } from "../../lib/listeners.ts";
import type { OfferList, SentText } from "../../lib/orchestratorApi.ts";
import { parentPath } from "../../lib/paths.ts";
import type { FilePlace } from "../workspace/changes.ts";
import { isTrustedRoot } from "../workspace/folderTrust.ts";
import { serviceFor } from "./baseUrl.ts";
import { holdSocket } from "./heldSocket.ts";
import { sendJson } from "./http.ts";
import { mayStartOwnPrograms } from "./ownPrograms.ts";

const SERVER_LANGUAGES: Record<string, string> = {
  typescript: "typescript",
  javascript: "typescript",
  python: "python",
  rust: "rust",
  go: "go",
};

/** Languages of the code editor that have a server. */
export const SERVED_LANGUAGES = Object.keys(SERVER_LANGUAGES);

/** A place in a text that may not be saved yet; lines and characters count from 0. */
export interface LspPlace extends SentText {
  /** Language id of the code editor. */
  language: string;
  path: string;
  root: string;
  line: number;
  character: number;
  /** The service doesn't know the text of which it was told the changes. */
  onLost?: () => void;
  /** What stands in the editor of other files, and not yet on disk; their paths are relative to the root. */
  unsaved?: readonly SourceFile[];
}
export interface LspLocation {
  /** "" for the file that was asked about; absolute outside the root. */
  path: string;
  line: number;
  character: number;
}

interface ServerHealth {
  available: boolean;
  /** The project has a server of its own, which may not run. */
  needs_trust?: boolean;
  /** It is there, but has ended by itself, at once or again and again. */
  has_failed?: boolean;
  /** The server is there, but not this program, which it needs. */
  missing_tool?: string;
  /** The project's own compiler, which checks where the folder is trusted. */
  project_version?: string;
  /** The project's own compiler isn't installed yet. */
  lacks_compiler?: boolean;
}
const health = new Map<string, Promise<ServerHealth | null>>();
/** Somebody may be installing one right now. */
const ASK_AGAIN_MS = 20_000;
const healthNews = createListeners();
/** Hears when another server may look at the texts than before, or none. */
export const onServerHealthNews = healthNews.add;

function forgetHealth(): void {
  health.clear();
  healthNews.notify();
}

/** null when the service can't tell, which says nothing about the server. */
function serverHealth(
  lang: string,
  { base, root }: { base: string; root: string },
  path: string,
  trusted: boolean,
): Promise<ServerHealth | null> {
  // A part of a project may have a server of its own.
  const key = `${base} ${lang} ${trusted} ${root} ${parentPath(path)}`;
  const known = health.get(key);
  if (known) return known;
  const query = new URLSearchParams({ lang, root, path, ...(trusted && { trusted: "1" }) });
  const answer = fetch(`${base}/v1/lsp/health?${query}`)
    .then(async (reply) => (reply.ok ? ((await reply.json()) as ServerHealth) : null))
    .catch(() => null)
    .then((found) => {
      if (!found) health.delete(key);
      return found;
    });
  health.set(key, answer);
  setTimeout(() => health.delete(key), ASK_AGAIN_MS);
  return answer;
}

/** The other servers look at a project with programs that may come with it. */
const mayServe = (lang: string, root: string): boolean => lang === "typescript" || isTrustedRoot(root);

/** What checks the languages. For most of them people have to install it. */
const PROGRAMS: Record<string, string> = {
  typescript: "the compiler",
  python: "pyright",
  rust: "rust-analyzer",
  go: "gopls",
};

export interface LanguageGap {
  isUntrusted: boolean;
  /** What to install, where nothing checks. */
  missing?: string | undefined;
  /** It is there, but has ended by itself, at once or again and again. */
  hasFailed?: boolean | undefined;
  /** The project's TypeScript, where another one stands in for it; "" where it isn't installed yet. */
  version?: string;
}

/** Why nothing, or not what the project itself goes by, checks a text of this language. */
export async function findLanguageGap(
  language: string,
  { path, root }: FilePlace,
): Promise<LanguageGap | null> {
  const lang = SERVER_LANGUAGES[language];
  if (!lang) return null;
  const missing = PROGRAMS[lang];
  try {
    if (!mayServe(lang, root)) return { isUntrusted: true, missing };
    const service = serviceFor(root);
    const mayRunOwn = await mayStartOwnPrograms(root);
    const found = await serverHealth(lang, service, path, mayRunOwn);
    if (!found) return null;
    const { available, needs_trust: isUntrusted = false, missing_tool, project_version: version } = found;
    if (!available) return { isUntrusted, missing: missing_tool ?? missing, hasFailed: found.has_failed };
    if (found.lacks_compiler) return { isUntrusted: false, version: "" };
    return version && !mayRunOwn ? { isUntrusted: true, version } : null;
  } catch {
    // The folder's computer isn't connected.
    return null;
  }
}

/** The server is there, but has no answer yet. */
export class WaitingError extends Error {
  /** The server does nothing at all, and has to be started anew. */
  readonly hangs: boolean;

  constructor(hangs: boolean) {
    super(hangs ? "The language server hangs." : "The language server is busy.");
    this.hangs = hangs;
  }
}

/** The statuses by which the service tells why there is no answer. */
const [LOST, BUSY, HANGS] = [409, 503, 504];

/** null when there is no server, or it has no answer. Rejects with a WaitingError when it may have one later. */
async function askPatiently<T>(
  operation: string,
  place: LspPlace,
  more = {},
  signal?: AbortSignal,
): Promise<T | null> {
  const { language, unsaved = [], ...rest } = place;
  const lang = SERVER_LANGUAGES[language];
  if (!lang) return null;
  const others = unsaved.filter(
    ({ path }) => path !== place.path && SERVER_LANGUAGES[languageForPath(path)] === lang,
  );
  try {
    const service = serviceFor(place.root);
    const { base, root } = service;
    if (!(await mayServe(lang, place.root))) return null;
    const trusted = await mayStartOwnPrograms(place.root);
    if (!(await serverHealth(lang, service, place.path, trusted))?.available) return null;
    const body = { lang, ...rest, root, trusted, unsaved: others, ...more };
    const reply = await sendJson("POST", `/v1/lsp/${operation}`, body, signal, base);
    if (reply.ok) return (await reply.json()) as T | null;
    if (reply.status === LOST) {
      place.onLost?.();
      return null;
    }
    if (reply.status === BUSY || reply.status === HANGS) throw new WaitingError(reply.status === HANGS);
    // The service knows by now when a server is there that can't serve.
    forgetHealth();
    return null;
  } catch (error) {
    if (error instanceof WaitingError) throw error;
    return null;
  }
}

const ask = <T>(operation: string, place: LspPlace, more = {}, signal?: AbortSignal): Promise<T | null> =>
  askPatiently<T>(operation, place, more, signal).catch(() => null);

/** Markdown. */
export const lspHover = async (place: LspPlace): Promise<string | null> =>
  (await ask<{ contents?: string }>("hover", place))?.contents || null;

/** `trigger`: the character that has just been typed, where it asks for offers by itself. */
export const lspOffers = (
  place: LspPlace,
  trigger: string | undefined,
  signal: AbortSignal,
): Promise<OfferList | null> => ask("offers", place, { trigger }, signal);

/** With all that is known of it, and what has to be imported for it. */
export const lspWholeOffer = (
  place: LspPlace,
  offer: { list: number; index: number },
): Promise<CompletionItem | null> =>
  ask("offers", { ...place, text: "", base: undefined, changes: undefined }, { offer });

/** What the call takes in which the place lies. */
export const lspParameters = (place: LspPlace, signal: AbortSignal): Promise<SignatureHelp | null> =>
  ask("parameters", place, {}, signal);

export const lspFormatRange = async (
  place: LspPlace,
  range: Range,
  indentation: { tabSize: number; insertSpaces: boolean },
): Promise<TextEdit[]> => {
  const { tabSize: tab_size, insertSpaces } = indentation;
  return (await ask<TextEdit[]>("format", place, { range, tab_size, uses_tabs: !insertSpaces })) ?? [];
};

export const lspDefinition = async (place: LspPlace): Promise<LspLocation[]> =>
  (await ask<LspLocation[]>("definition", place)) ?? [];

/** null when no server looks at the text. Rejects with a WaitingError while one does and hasn't found out. */
export const lspDiagnostics = (place: LspPlace, signal?: AbortSignal): Promise<Diagnostic[] | null> =>
  askPatiently("diagnostics", place, {}, signal);

/** Ends the server that looks at the file, if it runs, and has another one take its place. */
export async function replaceServer(language: string, { path, root }: FilePlace): Promise<void> {
  const service = serviceFor(root);
  const trusted = await mayStartOwnPrograms(root);
  const body = { lang: SERVER_LANGUAGES[language], path, root: service.root, trusted };
  // Where the service is away, its servers begin anew with it.
  await sendJson("POST", "/v1/lsp/replace", body, undefined, service.base).catch(() => {});
  forgetHealth();
}

/** Hears when something else may be wrong in a folder's texts, though nobody has changed them. Answers how to stop. */
export const onLspNews = (root: string, listener: () => void): (() => void) =>
  holdSocket("/v1/lsp/news", { root }, listener);

export interface FileTextEdits {
  /** Address of the file, "file://…". */
  uri: string;
  edits: TextEdit[];
}

/** Edits of the text itself. */
export async function lspMissingImports(place: LspPlace): Promise<TextEdit[]> {
  if (SERVER_LANGUAGES[place.language] !== "typescript") return [];
  return (await ask<TextEdit[]>("imports", place)) ?? [];
}

export interface Renaming {
  files: FileTextEdits[];
  /** The name stands in more files than could be looked into, or some may mean this one and keep it. */
  isPartial: boolean;
  /** The files that are left out, as far as they are known, by their addresses. */
  left: string[];
  /** A file or folder of this name would have to be renamed as well. */
  namesFile: boolean;
  /** With the new name there would be errors: it is taken, or a word of the language. */
  isTaken: boolean;
}

type RenameAnswer = WorkspaceEdit & { isPartial?: boolean; left?: string[]; isTaken?: boolean };

export function readRenaming(answer: RenameAnswer): Renaming {
  const { changes = {}, documentChanges, isPartial = false, left = [], isTaken = false } = answer;
  const more = { isPartial, left, isTaken };
  const written = Object.entries(changes).map(([uri, edits]) => ({ uri, edits }));
  if (!documentChanges) return { files: written, namesFile: false, ...more };
  const files = documentChanges.flatMap((change) =>
    "textDocument" in change ? [{ uri: change.textDocument.uri, edits: change.edits as TextEdit[] }] : [],
  );
  return { files, namesFile: files.length < documentChanges.length, ...more };
}

/** null when the name can't be changed. Rejects with a WaitingError when nobody can tell now. */
export async function lspRename(place: LspPlace, newName: string): Promise<Renaming | null> {
  const answer = await askPatiently<RenameAnswer>("rename", place, { new_name: newName });
  return answer && readRenaming(answer);
}
