import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { fileURLToPath, pathToFileURL } from "node:url";
import {
  CodeActionRequest,
  type CompletionItem,
  CompletionRequest,
  CompletionResolveRequest,
  type ConfigurationParams,
  createProtocolConnection,
  type Definition,
  DefinitionRequest,
  type Diagnostic,
  DiagnosticSeverity,
  DidChangeTextDocumentNotification,
  DidChangeWatchedFilesNotification,
  type DidChangeWatchedFilesRegistrationOptions,
  DidCloseTextDocumentNotification,
  DidOpenTextDocumentNotification,
  DidSaveTextDocumentNotification,
  DocumentDiagnosticRequest,
  DocumentRangeFormattingRequest,
  ExitNotification,
  FileChangeType,
  type FileEvent,
  type FormattingOptions,
  type Hover,
  HoverRequest,
  InitializedNotification,
  InitializeRequest,
  type Location,
  type LocationLink,
  type Position,
  type ProtocolConnection,
  PublishDiagnosticsNotification,
  type Range,
  RegistrationRequest,
  RenameRequest,
  type SaveOptions,
  type SemanticTokensLegend,
  SemanticTokensRequest,
  ShutdownRequest,
  type SignatureHelp,
  SignatureHelpRequest,
  StreamMessageReader,
  StreamMessageWriter,
  type TextDocumentSyncKind,
  type TextDocumentSyncOptions,
  type TextEdit,
  type WorkspaceEdit,
} from "vscode-languageserver-protocol/node";
import { sameEnds } from "../../src/lib/lineHunks.ts";
import type { OfferList } from "../../src/lib/orchestratorApi.ts";
import { killWithStarted } from "../../system/processes.ts";
import { isBehindLink, isInside, standingAt } from "../workspace/roots.ts";
import { commandEnvironment } from "../workspace/shell.ts";
import { isKnownComponent } from "./componentImports.ts";
import { type FileWatch, isOfPackage, watchFiles } from "./fileChanges.ts";
import { isHandedOn, isLocalName, LOCAL_TOKENS, scriptsWith, tokenAt, wordAt } from "./mentions.ts";
import { OFFER_CAPABILITIES, Offers, triggeredBy } from "./offers.ts";
import { ProjectSources } from "./projectSources.ts";
import { type ServerStatus, troublesAround, troublesOf } from "./projectTroubles.ts";
import { editsOf, filesIn, renameThroughImports } from "./renamings.ts";
import { languageIdOf, type ServerCommand } from "./serverCommands.ts";
import { unlessSilent } from "./silence.ts";

/** A place in the text of an editor, saved or not. */
export interface TextPlace {
  file: string;
  text: string;
  line: number;
  character: number;
  /** The texts of other files where an editor has another one than the disk. */
  unsaved?: ReadonlyMap<string, string>;
}

interface OpenText {
  version: number;
  text: string;
  closing: NodeJS.Timeout;
}

/** What a server says by itself, and about which version of an open text. */
interface Report {
  version?: number;
  diagnostics: readonly Diagnostic[];
}

/** An editor that is no longer asked about has been closed or saved; the server then reads the file itself. */
const TEXT_IDLE_MS = 2 * 60_000;
/** TypeScript's number for "Cannot find name". */
const UNKNOWN_NAME = 2304;
/** Files and folders. */
const PYTHON_MODULE = /\.pyi?$|\/[^./]+$/;
const REPORT_PATIENCE_MS = 8000;
const REPORT_POLL_MS = 50;
/** Between the end of a program and the news of it. */
const ENDING_MS = 1000;
/** For so long, one list of the files that a server goes by serves all questions. */
const LIST_MS = 300;
/** A server that does nothing for so long hangs. */
const SILENT_MS = 10_000;
/** Before its first answer a server may have to wait for others, as for packages from the network. */
const SILENT_AT_START_MS = 30_000;
/** Nobody waits longer for a new name. */
const SEARCH_PATIENCE_MS = 10_000;

interface ServerEvents {
  onEnd(hasServed: boolean, wasKilled: boolean): void;
  /** What is wrong in the texts may be something else now, though nobody has changed them. */
  onNews(): void;
}

export interface Renaming extends WorkspaceEdit {
  /** The name stands in files that may mean this one, and would keep it. */
  isPartial?: boolean;
  /** The files that are left out, as far as they are known, by their addresses. */
  left?: string[];
  /** With the new name there would be errors: it is taken, or a word of the language. */
  isTaken?: boolean;
}

/** A server that is gone needs to hear of no text: the next one is told of all. */
const hasEnded = () => {};

/** The text as editors have it: a byte order mark would move all that stands in the first line. Null without such a file. */
const readText = (file: string): Promise<string | null> =>
  readFile(file).then(
    (bytes) => new TextDecoder().decode(bytes),
    () => null,
  );

/** Whether the name at the place has the value of a member of the same name, as in `const { price } = cart`. */
function isTakenFromMember({ file, text, line, character }: TextPlace, edit: WorkspaceEdit): boolean {
  const own = editsOf(edit, pathToFileURL(file).href).find(
    ({ range: { start, end } }) =>
      start.line === line && start.character <= character && character <= end.character,
  );
  return own?.newText.startsWith(`${wordAt(text, { line, character })}: `) ?? false;
}

const isSamePlace = (one: Position, other: Position): boolean =>
  one.line === other.line && one.character === other.character;

function withEdits(text: string, edits: readonly TextEdit[]): string {
  const lines = text.split("\n");
  const offsetOf = ({ line, character }: Position) =>
    lines.slice(0, line).reduce((sum, { length }) => sum + length + 1, character);
  return edits
    .map(({ range, newText }) => ({ start: offsetOf(range.start), end: offsetOf(range.end), newText }))
    .sort((one, other) => other.start - one.start)
    .reduce((now, { start, end, newText }) => now.slice(0, start) + newText + now.slice(end), text);
}

/** How it wants to hear of saved texts, if at all. */
function saveOptionsOf(sync: TextDocumentSyncOptions | TextDocumentSyncKind | undefined): SaveOptions | null {
  const save = typeof sync === "object" ? sync.save : sync !== undefined;
  return save === true ? {} : save || null;
}

/** What one server finds in two ways is said once. */
function joined(found: readonly Diagnostic[], more: readonly Diagnostic[] = []): readonly Diagnostic[] {
  const idOf = ({ range, code, message }: Diagnostic) => JSON.stringify([range, code ?? message]);
  const known = new Set(found.map(idOf));
  return [...found, ...more.filter((diagnostic) => !known.has(idOf(diagnostic)))];
}

/** Moves what was found along with a change of the text: until the next build has ended, this is all that is known. */
function movedAlong(found: readonly Diagnostic[], before: string, after: string): readonly Diagnostic[] {
  const [old, now] = [before.split("\n"), after.split("\n")];
  const firstBelow = old.length - sameEnds(old, now)[1];
  const move = ({ line, character }: Position) => ({
    line: line < firstBelow ? line : line + now.length - old.length,
    character,
  });
  return found.map((diagnostic) => {
    const { start, end } = diagnostic.range;
    return { ...diagnostic, range: { start: move(start), end: move(end) } };
  });
}

/** The server works on, and will know more later. */
export class BusyError extends Error {}

/** One running language server for one folder. */
export class LanguageServer {
  readonly #process: ChildProcess;
  readonly #connection: ProtocolConnection;
  readonly #files: FileWatch;
  readonly #sources: ProjectSources;
  readonly #ready: Promise<unknown>;
  readonly #language: string;
  readonly #root: string;
  readonly #events: ServerEvents;
  readonly #diagnose: ServerCommand["diagnose"];
  readonly #knownFiles: ServerCommand["knownFiles"];
  readonly #listFiles: ServerCommand["listFiles"];
  readonly #readAll: ServerCommand["readAll"];
  readonly #overlooksOpenTexts: boolean;
  readonly #losesExports: boolean;
  readonly #isProjectFile: (uri: string) => boolean;
  readonly #settingsLeavingOut: ServerCommand["settingsLeavingOut"];
  readonly #texts = new Map<string, OpenText>();
  /** Files that are gone, and those that open texts have never had. */
  readonly #missing = new Set<string>();
  /** Of closed texts as well: not every server says it again when one is opened. */
  readonly #reports = new Map<string, Report>();
  readonly #offers = new Offers();
  readonly #lastAsked = new Map<string, Promise<unknown>>();
  #status: ServerStatus = { health: "ok" };
  /** Counted over all texts, so that no report is taken for one about a text that was opened anew. */
  #version = 0;
  /** Asked about since it last named its files. */
  readonly #unlisted = new Set<string>();
  #listing: NodeJS.Timeout | undefined;
  /** Whether files may have changed since it last read all of them. */
  #hasUnread = true;
  #hasAnswered = false;
  #isStopped = false;
  #isOutdated = false;
  #answersDiagnostics = false;
  #formatsRanges = false;
  #saveOptions: SaveOptions | null = null;
  #legend: SemanticTokensLegend | undefined;
  readonly #awaited = new Set<Promise<unknown>>();
  /** Resolves when it has heard of all changes so far. */
  #told = Promise.resolve();

  /** `around`: a folder with more that files in `root` may import. */
  constructor(language: string, program: ServerCommand, root: string, events: ServerEvents, around = root) {
    const { command, args, env, options, settings, diagnose, knownFiles } = program;
    const { onEnd, onNews } = events;
    this.#events = events;
    this.#language = language;
    this.#diagnose = diagnose;
    this.#knownFiles = knownFiles;
    this.#listFiles = program.listFiles;
    this.#readAll = program.readAll;
    this.#overlooksOpenTexts = program.overlooksOpenTexts ?? false;
    this.#losesExports = program.losesExports ?? false;
    this.#isProjectFile = (uri) => program.isProjectFile?.(fileURLToPath(uri)) ?? false;
    this.#settingsLeavingOut = program.settingsLeavingOut;
    this.#root = root;
    const child = spawn(command, args, {
      cwd: root,
      env: { ...commandEnvironment(), ...env },
      stdio: ["pipe", "pipe", "ignore"],
    });
    this.#process = child;
    this.#connection = createProtocolConnection(
      new StreamMessageReader(child.stdout),
      new StreamMessageWriter(child.stdin),
    );
    let hasServed = false;
    child.on("error", () => onEnd(false, false));
    const hear = (changes: FileEvent[]) => {
      this.#told = this.#told.then(() => this.#tellChanges(changes));
    };
    const outdate = () => {
      this.#isOutdated = true;
      onNews();
    };
    const files = watchFiles(around, hear, outdate, program.outdating);
    this.#files = files;
    this.#sources = new ProjectSources(root);
    child.on("exit", (code, signal) => {
      files.stop();
      this.#connection.dispose();
      // A shell in between tells it in this way.
      onEnd(hasServed, signal !== null || Number(code) > 128);
    });
    this.#connection.onError(() => {});
    // Servers ask for settings and the like and wait for an answer.
    this.#connection.onRequest("workspace/configuration", ({ items }: ConfigurationParams) => {
      const known = settings?.();
      return items.map(({ section = "" }) => known?.[section] ?? null);
    });
    this.#connection.onRequest(RegistrationRequest.type, ({ registrations }) => {
      for (const { method, registerOptions } of registrations) {
        if (method !== DidChangeWatchedFilesNotification.method) continue;
        const { watchers } = registerOptions as DidChangeWatchedFilesRegistrationOptions;
        const patterns = watchers.map(({ globPattern }) => globPattern);
        files.add(patterns);
        this.#sources.add(patterns);
      }
    });
    for (const method of ["client/unregisterCapability", "window/workDoneProgress/create"]) {
      this.#connection.onRequest(method, () => null);
    }
    this.#connection.onNotification(PublishDiagnosticsNotification.type, ({ uri, version, diagnostics }) => {
      const known = this.#texts.get(uri);
      const isAboutProject = this.#isProjectFile(uri);
      const isNew = JSON.stringify(this.#reports.get(uri)?.diagnostics) !== JSON.stringify(diagnostics);
      this.#reports.set(uri, { version: version ?? known?.version, diagnostics });
      if (isNew && (known || isAboutProject)) onNews();
    });
    this.#connection.onNotification("experimental/serverStatus", (status: ServerStatus) => {
      const isNew = status.message !== this.#status.message;
      this.#status = status;
      if (isNew) onNews();
    });
    this.#connection.listen();
    this.#ready = this.#initialize(root, options);
    this.#ready.then(
      () => {
        hasServed = true;
      },
      () => child.kill(),
    );
  }

  /** Whether only a new one would surely know what is there. */
  get isOutdated(): boolean {
    return this.#isOutdated;
  }

  /** Resolves when it knows the project as well as the former one did. */
  async takeOver(former: LanguageServer): Promise<void> {
    // What is gone by now may come again, and this one doesn't name it.
    this.#files.addRead(former.#files.read);
    await this.#ready;
    for (const [uri, { text }] of [...former.#texts])
      await this.diagnostics({ file: fileURLToPath(uri), text, line: 0, character: 0 });
    await this.#readUnread();
  }

  /** Whether it has ended by itself, or was killed. What one writes to it may fail a moment before that is known. */
  async isLost(): Promise<boolean> {
    const program = this.#process;
    const isRunning = () => program.exitCode === null && program.signalCode === null;
    if (isRunning() && program.stdin?.errored)
      await Promise.race([once(program, "exit"), delay(ENDING_MS, undefined, { ref: false })]);
    return !this.#isStopped && !isRunning();
  }

  /** The answer to a question that one of the methods below asks; rejects with a SilentError when the server hangs. */
  async answerOf<T>(question: Promise<T>): Promise<T> {
    const patience = this.#hasAnswered ? SILENT_MS : SILENT_AT_START_MS;
    const answer = unlessSilent(this.#process.pid ?? 0, question, patience);
    this.#awaited.add(answer);
    try {
      await answer;
      this.#hasAnswered = true;
      return answer;
    } finally {
      this.#awaited.delete(answer);
    }
  }

  async hover(place: TextPlace): Promise<Hover | null> {
    return this.#connection.sendRequest(HoverRequest.type, await this.#open(place));
  }

  /** `trigger`: the character that has just been typed, where it asks for offers by itself. */
  async offers(place: TextPlace, trigger?: string): Promise<OfferList | null> {
    const row = place.text.split("\n", place.line + 1)[place.line] ?? "";
    const [typed = ""] = /[\p{L}\p{N}_$]*$/u.exec(row.slice(0, place.character)) ?? [];
    return this.#askLast("offers", async () => {
      const asked = { ...(await this.#open(place)), context: triggeredBy(trigger) };
      return this.#offers.add(await this.#connection.sendRequest(CompletionRequest.type, asked), typed);
    });
  }

  /** Whoever types asks faster than a server answers that has just started: only the last question waits for its turn. */
  async #askLast<T>(kind: string, ask: () => Promise<T>): Promise<T | null> {
    const before = this.#lastAsked.get(kind);
    const turn = async () => {
      await before?.catch(() => {});
      return this.#lastAsked.get(kind) === answer ? ask() : null;
    };
    const answer: Promise<T | null> = Promise.resolve().then(turn);
    this.#lastAsked.set(kind, answer);
    return answer;
  }

  /** With all that is known of it, and what has to be imported for it. */
  async wholeOffer(list: number, index: number): Promise<CompletionItem | null> {
    const offer = this.#offers.find(list, index);
    return offer ? this.#connection.sendRequest(CompletionResolveRequest.type, offer) : null;
  }

  /** What the call takes in which the place lies. */
  async parameters(place: TextPlace): Promise<SignatureHelp | null> {
    return this.#askLast("parameters", async () =>
      this.#connection.sendRequest(SignatureHelpRequest.type, await this.#open(place)),
    );
  }

  /** Nothing from a server that formats whole texts only. */
  async formatRange(place: TextPlace, range: Range, options: FormattingOptions): Promise<TextEdit[] | null> {
    const { textDocument } = await this.#open(place);
    if (!this.#formatsRanges) return null;
    const asked = { textDocument, range, options };
    return this.#connection.sendRequest(DocumentRangeFormattingRequest.type, asked);
  }

  async definition(place: TextPlace): Promise<Definition | LocationLink[] | null> {
    await this.#rereadOthers(place);
    return this.#connection.sendRequest(DefinitionRequest.type, await this.#open(place));
  }

  async rename(place: TextPlace, newName: string): Promise<Renaming | null> {
    // Until it can tell what is wrong, a server that has just started may know no other file.
    await this.#ask(place);
    const renaming = await this.#findRenaming(place, newName);
    if (!renaming || filesIn(renaming).length === 0) return renaming;
    return (await this.#bringsErrors(place, renaming, newName)) ? { isTaken: true } : renaming;
  }

  /** Servers write down whatever they are given, so the new name is tried out, in all texts at once. */
  async #bringsErrors(place: TextPlace, renaming: WorkspaceEdit, newName: string): Promise<boolean> {
    const now = new Map([[place.file, place.text]]);
    const then = new Map<string, string>();
    for (const uri of filesIn(renaming)) {
      const file = fileURLToPath(uri);
      const text = now.get(file) ?? place.unsaved?.get(file) ?? (await readText(file)) ?? "";
      now.set(file, text);
      then.set(file, withEdits(text, editsOf(renaming, uri)));
    }
    // In files without the new name, it can't meet another one.
    const checked = [...now].filter(([file, text]) => file === place.file || text.includes(newName));
    const errorsIn = async (texts: ReadonlyMap<string, string>) => {
      let count = 0;
      for (const [file, old] of checked) {
        const text = texts.get(file) ?? old;
        const found = await this.#ask({ file, text, line: 0, character: 0, unsaved: texts });
        count += found.filter(({ severity }) => severity === DiagnosticSeverity.Error).length;
      }
      return count;
    };
    const open = new Set(this.#texts.keys());
    try {
      const before = await errorsIn(now);
      return (await errorsIn(then)) > before;
    } finally {
      for (const uri of [...this.#texts.keys()]) if (!open.has(uri)) this.#close(uri);
      await this.#rereadOthers(place);
      await this.#open(place);
    }
  }

  async #findRenaming(place: TextPlace, newName: string): Promise<Renaming | null> {
    const ask = async () => {
      const found = await this.#askForRenaming(place, newName);
      const isWrong =
        found && (this.#changesPackages(place, found) || (await this.#breaksOthers(place, found, newName)));
      return isWrong ? null : found;
    };
    const edit = await ask();
    if (!edit || !this.#knownFiles || (await this.#isLocal(place, edit))) return edit;
    const { opened, isPartial } = await this.#openMentions(place, this.#knownFiles);
    try {
      const whole = opened.size > 0 ? await ask() : edit;
      // By another name it is another file, which nobody imports.
      const isAlone =
        isPartial ||
        isBehindLink(this.#root, place.file) ||
        (standingAt(place.file)?.isSymbolicLink() ?? false);
      const left = whole ? await this.#findLeft(place, whole) : [];
      return whole && { ...whole, isPartial: isAlone || left.length > 0, left };
    } finally {
      // Unless somebody has asked about one of them meanwhile.
      for (const [uri, closing] of opened) if (this.#texts.get(uri)?.closing === closing) this.#close(uri);
    }
  }

  async #askForRenaming(place: TextPlace, newName: string): Promise<WorkspaceEdit | null> {
    const asked = { ...(await this.#open(place)), newName };
    const answer = await this.#connection.sendRequest(RenameRequest.type, asked);
    const found = answer && (await this.#renameThroughImports(place, answer, newName));
    if (!found || !isTakenFromMember(place, found)) return found;
    if (await this.#namesMember(place)) return found;
    // Where the member comes from another project, the compiler renames that as well.
    const members = await this.#declarationsOf(asked.textDocument.uri, place);
    const isMember = (uri: string, position: Position) =>
      members.some((member) => member.uri === uri && isSamePlace(member.range.start, position));
    const files = filesIn(found).map((uri) => [uri, editsOf(found, uri)] as const);
    if (!files.some(([uri, edits]) => edits.some(({ range }) => isMember(uri, range.start)))) return found;
    const isOfMember = async (uri: string, { range, newText }: TextEdit) => {
      if (newText !== newName) return newText.startsWith(`${newName}: `);
      const declarations = await this.#declarationsOf(uri, range.start);
      return declarations.some((declaration) => isMember(declaration.uri, declaration.range.start));
    };
    const changes: Record<string, TextEdit[]> = {};
    for (const [uri, edits] of files) {
      const areOfMember = await Promise.all(edits.map((edit) => isOfMember(uri, edit)));
      const own = edits.filter((_, index) => !areOfMember[index]);
      if (own.length > 0) changes[uri] = own;
    }
    return { changes };
  }

  async #renameThroughImports(
    asked: TextPlace,
    answer: WorkspaceEdit,
    newName: string,
  ): Promise<WorkspaceEdit> {
    const ask = async ({ uri, range }: Location) => {
      const place = { ...(await this.#open(await this.#placeIn(uri, range.start))), newName };
      // Some reject it in packages.
      const more = await this.#connection.sendRequest(RenameRequest.type, place).catch(() => null);
      return more && !this.#changesPackages(asked, more) ? more : null;
    };
    return renameThroughImports(answer, newName, ask, ({ uri, range }) =>
      this.#declarationsOf(uri, range.start),
    );
  }

  /** Whether the name is a member's as well, as in `return { price }`. */
  async #namesMember(place: TextPlace): Promise<boolean> {
    return JSON.stringify(await this.hover(place)).includes("(property)");
  }

  /**
   * Asked about what another script hands on by `exports`, a server may leave the very name that was asked about, or write
   * `{ area: surface }` where there is no such thing as `surface`.
   */
  async #breaksOthers({ file }: TextPlace, edit: WorkspaceEdit, newName: string): Promise<boolean> {
    const own = pathToFileURL(file).href;
    const others = filesIn(edit).filter((uri) => uri !== own && /\.c?jsx?$/.test(uri));
    if (others.length > 0 && editsOf(edit, own).length === 0) return true;
    for (const uri of others) {
      const edits = editsOf(edit, uri);
      const [first] = edits;
      if (!first || !edits.every(({ newText }) => newText.endsWith(`: ${newName}`))) continue;
      const place = await this.#placeIn(uri, first.range.start);
      if (!(await this.#namesMember(place))) continue;
      const declarations = await this.#declarationsOf(uri, first.range.start);
      const isRenamed = (declaration: Location) =>
        editsOf(edit, declaration.uri).some(({ range }) => isSamePlace(range.start, declaration.range.start));
      if (!declarations.some(isRenamed)) return true;
    }
    return false;
  }

  async #placeIn(uri: string, position: Position): Promise<TextPlace> {
    const file = fileURLToPath(uri);
    return { file, text: this.#texts.get(uri)?.text ?? (await readText(file)) ?? "", ...position };
  }

  async #declarationsOf(uri: string, position: Position): Promise<Location[]> {
    const asked = await this.#open(await this.#placeIn(uri, position));
    const found = await this.#connection.sendRequest(DefinitionRequest.type, asked);
    return [found ?? []]
      .flat()
      .map((place) =>
        "targetUri" in place ? { uri: place.targetUri, range: place.targetSelectionRange } : place,
      );
  }

  /** Imports of the names that the text uses without one, each from the place that the server thinks of first. */
  async missingImports(place: TextPlace): Promise<TextEdit[]> {
    const { textDocument } = await this.#open(place);
    const unknownNames = (await this.diagnostics(place)).filter(({ code }) => code === UNKNOWN_NAME);
    const edits = await Promise.all(
      unknownNames.map(async (diagnostic) => {
        const actions = await this.#connection.sendRequest(CodeActionRequest.type, {
          textDocument,
          range: diagnostic.range,
          context: { diagnostics: [diagnostic], only: ["quickfix"] },
        });
        const fix = actions?.find(({ title }) => /^(Add|Update) import /.test(title));
        return fix && "edit" in fix && fix.edit ? editsOf(fix.edit, textDocument.uri) : [];
      }),
    );
    // A name that is used twice is imported once.
    return [...new Map(edits.flat().map((edit) => [JSON.stringify(edit), edit])).values()];
  }

  /** What is wrong in the text. Rejects while the server knows that of an earlier one only. */
  async diagnostics(place: TextPlace): Promise<readonly Diagnostic[]> {
    const found = await this.#ask(place);
    const uri = pathToFileURL(place.file).href;
    if (this.#tellsByItself && this.#reports.has(uri) && !this.#isReported(uri))
      throw new BusyError("It is still busy with an earlier text.");
    return [
      ...troublesOf(this.#status),
      ...troublesAround(place.file, this.#isProjectFile, this.#reports),
      ...found.filter((diagnostic) => !isKnownComponent(diagnostic, place.file, place.text)),
    ];
  }

  async #ask(place: TextPlace): Promise<readonly Diagnostic[]> {
    await this.#rereadOthers(place);
    const { textDocument } = await this.#open(place);
    this.#listSoon(place.file);
    if (this.#tellsByItself) return this.#reported(textDocument.uri);
    if (this.#diagnose) return this.#diagnose(this.#connection, place.file);
    const answer = await this.#connection.sendRequest(DocumentDiagnosticRequest.type, { textDocument });
    const found = answer.kind === "full" ? answer.items : [];
    // Some also have the project built now and then, and tell by themselves what that finds.
    return joined(found, this.#reports.get(textDocument.uri)?.diagnostics);
  }

  #listSoon(file: string): void {
    const list = this.#listFiles;
    if (!list) return;
    this.#unlisted.add(file);
    this.#listing ??= setTimeout(() => {
      this.#listing = undefined;
      const listed = [...this.#unlisted].map((asked) => list(this.#connection, asked));
      this.#unlisted.clear();
      for (const files of listed) files.then(this.#files.addRead, () => {});
      this.#readUnread().catch(() => {});
    }, LIST_MS).unref();
  }

  async #readUnread(): Promise<void> {
    if (!this.#hasUnread) return;
    this.#hasUnread = false;
    await this.#readAll?.(this.#connection);
  }

  /** Some servers aren't to be asked: they tell what is wrong a while after the text has changed. */
  get #tellsByItself(): boolean {
    return !this.#diagnose && !this.#answersDiagnostics;
  }

  #isReported(uri: string): boolean {
    return this.#reports.get(uri)?.version === this.#texts.get(uri)?.version;
  }

  async #reported(uri: string): Promise<readonly Diagnostic[]> {
    // An answer shows that the server has heard of all changes. One that hangs tells nothing new.
    const start = { textDocument: { uri }, position: { line: 0, character: 0 } };
    await this.#connection.sendRequest(HoverRequest.type, start);
    const deadline = Date.now() + REPORT_PATIENCE_MS;
    while (!this.#isReported(uri) && Date.now() < deadline) await delay(REPORT_POLL_MS);
    return this.#reports.get(uri)?.diagnostics ?? [];
  }

  /** Ends a server that hangs, and wouldn't end when it is asked to. */
  kill(): void {
    killWithStarted(this.#process.pid ?? 0);
  }

  /** Ends it once it has answered whoever asked before another took over. */
  async retire(): Promise<void> {
    await Promise.allSettled(this.#awaited);
    await this.stop();
  }

  async stop(): Promise<void> {
    this.#isStopped = true;
    for (const { closing } of this.#texts.values()) clearTimeout(closing);
    clearTimeout(this.#listing);
    const kill = setTimeout(() => this.#process.kill("SIGKILL"), 1000);
    this.#process.once("exit", () => clearTimeout(kill));
    try {
      await this.#connection.sendRequest(ShutdownRequest.type);
      await this.#connection.sendNotification(ExitNotification.type);
    } catch {
      this.#process.kill();
    }
  }

  async #tellChanges(changes: FileEvent[]): Promise<void> {
    try {
      await this.#ready;
      await this.#tellFiles(changes);
      await this.#tellLeftOut(changes);
      this.#tellSaved(changes).catch(() => {});
    } catch {
      // The server has ended; the next one reads the files anew.
    }
    this.#events.onNews();
  }

  async #tellFiles(changes: FileEvent[]): Promise<void> {
    if (changes.some(({ uri }) => !this.#texts.has(uri))) this.#hasUnread = true;
    const back: [string, OpenText][] = [];
    for (const { uri, type } of changes) {
      const text = this.#texts.get(uri);
      if (type === FileChangeType.Deleted) this.#missing.add(uri);
      else if (this.#missing.delete(uri) && this.#overlooksOpenTexts && text) back.push([uri, text]);
    }
    for (const [uri] of back) this.#tellClosed(uri);
    const told = this.#connection.sendNotification(DidChangeWatchedFilesNotification.type, { changes });
    for (const [uri, text] of back) this.#tellOpened(uri, text);
    await told;
  }

  /** What it wouldn't hear of otherwise. */
  async #tellLeftOut(changes: FileEvent[]): Promise<void> {
    const modules = changes.filter(({ uri }) => PYTHON_MODULE.test(uri));
    const settings = modules.length > 0 ? (this.#settingsLeavingOut?.(this.#root) ?? []) : [];
    if (settings.length === 0) return;
    if (modules.some(({ type }) => type !== FileChangeType.Changed)) {
      // The server looks for all modules anew when one of its own files is new, or, which takes longer, when its settings are.
      const { Created, Changed } = FileChangeType;
      const toEvent = (uri: string, type: FileChangeType): FileEvent => ({ uri, type });
      const own = [...this.#texts.keys()].map((uri) => toEvent(uri, Created));
      const named = settings.map((file) => toEvent(pathToFileURL(file).href, Changed));
      await this.#connection.sendNotification(DidChangeWatchedFilesNotification.type, {
        changes: [...own, ...named],
      });
      return;
    }
    for (const { uri } of modules) {
      const file = fileURLToPath(uri);
      const text = await readText(file);
      if (text === null || this.#texts.has(uri)) continue;
      // Only what is typed into a text counts at once for those that import it.
      await this.#open({ file, text: `${text}\n`, line: 0, character: 0 });
      this.#change(uri, text);
      this.#close(uri);
    }
  }

  /** Some build the project only after a save, whichever text it was; what others change has to be built as well. */
  async #tellSaved(changes: FileEvent[]): Promise<void> {
    const options = this.#saveOptions;
    if (!options || !(await this.#sources.areAmong(changes.map(({ uri }) => fileURLToPath(uri))))) return;
    for (const [uri, { text }] of this.#texts) {
      await this.#connection.sendNotification(DidSaveTextDocumentNotification.type, {
        textDocument: { uri },
        ...(options.includeText && { text }),
      });
    }
  }

  async #initialize(root: string, options?: object): Promise<void> {
    // What changes before it hears of anything would be unknown to it for ever.
    await this.#files.ready;
    const uri = pathToFileURL(root).href;
    const { capabilities } = await this.#connection.sendRequest(InitializeRequest.type, {
      processId: process.pid,
      rootUri: uri,
      workspaceFolders: [{ uri, name: root }],
      initializationOptions: options,
      capabilities: {
        workspace: {
          configuration: true,
          workspaceFolders: true,
          workspaceEdit: { documentChanges: true },
          didChangeWatchedFiles: { dynamicRegistration: true, relativePatternSupport: true },
        },
        textDocument: {
          hover: { contentFormat: ["markdown", "plaintext"] },
          definition: { linkSupport: true },
          completion: OFFER_CAPABILITIES,
          signatureHelp: {
            signatureInformation: {
              documentationFormat: ["markdown", "plaintext"],
              parameterInformation: { labelOffsetSupport: true },
              activeParameterSupport: true,
            },
          },
          rangeFormatting: {},
          rename: {},
          diagnostic: {},
          semanticTokens: { ...LOCAL_TOKENS, requests: { full: true }, formats: ["relative"] },
          codeAction: { codeActionLiteralSupport: { codeActionKind: { valueSet: ["quickfix"] } } },
          synchronization: { didSave: true },
          publishDiagnostics: {},
        },
        experimental: { serverStatusNotification: true },
      },
    });
    this.#answersDiagnostics = capabilities.diagnosticProvider !== undefined;
    this.#formatsRanges = Boolean(capabilities.documentRangeFormattingProvider);
    this.#saveOptions = saveOptionsOf(capabilities.textDocumentSync);
    this.#legend = capabilities.semanticTokensProvider?.legend;
    await this.#connection.sendNotification(InitializedNotification.type, {});
  }

  /** Makes the server see the text as the editor has it. */
  async #open({ file, text, line, character }: TextPlace) {
    await this.#ready;
    const uri = pathToFileURL(file).href;
    const known = this.#texts.get(uri);
    const closing = setTimeout(() => this.#close(uri), TEXT_IDLE_MS).unref();
    if (known) {
      clearTimeout(known.closing);
      known.closing = closing;
      this.#change(uri, text);
    } else {
      const opened = { version: ++this.#version, text, closing };
      this.#texts.set(uri, opened);
      if (!existsSync(file)) this.#missing.add(uri);
      this.#tellOpened(uri, opened);
    }
    return { textDocument: { uri }, position: { line, character } };
  }

  /**
   * Answers that lead into other files have to go by what the user sees there, or else by what is on disk, not by a text
   * from a while ago. The files stay open: without a project file the server knows no others.
   */
  async #rereadOthers({ file, unsaved = new Map() }: TextPlace): Promise<void> {
    for (const [other, text] of unsaved) await this.#open({ file: other, text, line: 0, character: 0 });
    const others = [...this.#texts.keys()].filter((uri) => {
      const other = fileURLToPath(uri);
      return other !== file && !unsaved.has(other);
    });
    await Promise.all(
      others.map(async (uri) => {
        const text = await readText(fileURLToPath(uri));
        if (text === null) this.#close(uri);
        else this.#change(uri, text);
      }),
    );
  }

  /** Or the language's own library. Some servers rename there what a class of the project overrides. */
  #changesPackages({ file }: TextPlace, edit: WorkspaceEdit): boolean {
    const changed = new Set(filesIn(edit).map((uri) => fileURLToPath(uri)));
    return [...changed].some((other) => {
      if (other === file) return false;
      // Declarations of a script, most often built with it: under the new name it would have nothing.
      const script = other.replace(/\.d\.([cm]?)ts$/, ".$1js");
      if (script !== other && !changed.has(script) && existsSync(script)) return true;
      return isOfPackage(isInside(this.#root, other) ? path.relative(this.#root, other) : other);
    });
  }

  async #isLocal(place: TextPlace, edit: WorkspaceEdit): Promise<boolean> {
    const edits = editsOf(edit, pathToFileURL(place.file).href);
    if (!this.#legend) return false;
    const { textDocument } = await this.#open(place);
    const tokens = await this.#connection.sendRequest(SemanticTokensRequest.type, { textDocument });
    return tokens !== null && isLocalName(tokenAt(tokens, this.#legend, place), place.text, edits);
  }

  /** Scripts that hold the name, and may mean the one that another script hands on by it. */
  async #findLeft({ file, text, ...place }: TextPlace, edit: WorkspaceEdit): Promise<string[]> {
    const editsIn = (uri: string) => editsOf(edit, uri);
    if (!this.#losesExports || !isHandedOn(text, editsIn(pathToFileURL(file).href))) return [];
    const mentions = await scriptsWith(wordAt(text, place), this.#root);
    return mentions.map((name) => pathToFileURL(name).href).filter((uri) => editsIn(uri).length === 0);
  }

  /** Files that belong to no project, or to another one, would keep the old name. */
  async #openMentions(place: TextPlace, knownFiles: NonNullable<ServerCommand["knownFiles"]>) {
    const opened = new Map<string, NodeJS.Timeout | undefined>();
    const deadline = Date.now() + SEARCH_PATIENCE_MS;
    const isKnown = await knownFiles(this.#connection, place.file);
    for (const file of await scriptsWith(wordAt(place.text, place), this.#root)) {
      const uri = pathToFileURL(file).href;
      if (this.#texts.has(uri) || (await isKnown(file))) continue;
      if (Date.now() > deadline) return { opened, isPartial: true };
      const text = (await readText(file)) ?? "";
      // An answer tells that the server has read what the file belongs to.
      await this.hover({ file, text, line: 0, character: 0 });
      opened.set(uri, this.#texts.get(uri)?.closing);
    }
    return { opened, isPartial: false };
  }

  #change(uri: string, text: string): void {
    const known = this.#texts.get(uri);
    if (!known || known.text === text) return;
    const report = this.#reports.get(uri);
    if (report)
      this.#reports.set(uri, { ...report, diagnostics: movedAlong(report.diagnostics, known.text, text) });
    known.version = ++this.#version;
    known.text = text;
    const textDocument = { uri, version: known.version };
    const change = { textDocument, contentChanges: [{ text }] };
    this.#connection.sendNotification(DidChangeTextDocumentNotification.type, change).catch(hasEnded);
  }

  #close(uri: string): void {
    clearTimeout(this.#texts.get(uri)?.closing);
    this.#texts.delete(uri);
    this.#tellClosed(uri);
  }

  #tellOpened(uri: string, { version, text }: OpenText): void {
    const languageId = languageIdOf(fileURLToPath(uri), this.#language);
    const textDocument = { uri, languageId, version, text };
    this.#connection.sendNotification(DidOpenTextDocumentNotification.type, { textDocument }).catch(hasEnded);
  }

  #tellClosed(uri: string): void {
    const textDocument = { uri, version: ++this.#version };
    const emptied = { textDocument, contentChanges: [{ text: "" }] };
    // Called long after the text was needed: to a server that has ended by then, sending throws at once.
    const tell = async () => {
      const { sendNotification } = this.#connection;
      await Promise.all([
        // Only after a change of the text the file is read anew, whatever others have written there meanwhile.
        this.#overlooksOpenTexts && sendNotification(DidChangeTextDocumentNotification.type, emptied),
        sendNotification(DidCloseTextDocumentNotification.type, { textDocument }),
      ]);
    };
    tell().catch(hasEnded);
  }
}
