/** The files that were opened in code editors, each once, with their undo histories. */

import type { editor } from "monaco-editor";
import type { SourceFile } from "../../lib/codeSymbols.ts";
import { isCodeFile } from "../../lib/fileKind.ts";
import { holdsFile } from "../../lib/paths.ts";
import { getDesktopBridge } from "../../services/desktopBridge.ts";
import { readFile } from "../../services/orchestrator/index.ts";
import { isVirtualRoot } from "../../services/orchestrator/virtualFiles.ts";
import { loadEditorSettings, onEditorSettingsChange } from "../../services/settings/editorSettings.ts";
import { absolutePathOf, lookUponChanges } from "../../services/workspace/index.ts";
import { applyIndentation } from "../codeEditor/indentation.ts";
import { knowLanguage } from "../codeEditor/knowTypedLines.ts";
import { loadCodeEditor } from "../codeEditor/loadCodeEditor.ts";
import { onFileMove, placeAfterMove } from "./fileMoves.ts";
import { type FilePlace, TextDocument } from "./textDocument.ts";
import { findUnsavedText, forgetUnsavedText, getUnsavedTexts } from "./unsavedTexts.ts";

const KEPT_DOCUMENTS = 30;

const documents = new Map<string, Promise<TextDocument>>();
const byModel = new WeakMap<editor.ITextModel, TextDocument>();
/** The same file may be reached through two folders of the workspace. */
const keyOf = (place: FilePlace) => absolutePathOf(place, place.root);

/** A file that has moved is opened anew at its next place. */
onFileMove((move) => {
  const isGone = (place: FilePlace) => placeAfterMove(place, move) !== place;
  for (const [key, opening] of documents) {
    if (!isGone({ root: "", path: key })) continue;
    documents.delete(key);
    opening.then((document) => document.leaveFile(placeAfterMove(document.place, move))).catch(() => {});
  }
});

let tabSize = loadEditorSettings().tabSize;
onEditorSettingsChange((settings) => {
  if (settings.tabSize === tabSize) return;
  tabSize = settings.tabSize;
  for (const opening of documents.values())
    opening.then(({ model, place }) => applyIndentation(model, place)).catch(() => {});
});

const CHECK_MS = 1000;

/** Looks at the files behind other tabs, too: whoever turns to one types at once, and must not do so in an old text. */
async function checkAll(): Promise<void> {
  for (const document of await loadedDocuments())
    if (!isVirtualRoot(document.place.root) && !document.model.isAttachedToEditor())
      await document.checkDisk();
}
lookUponChanges(checkAll, CHECK_MS);

async function readDocument(place: FilePlace): Promise<TextDocument> {
  const codeEditor = await loadCodeEditor();
  const document = await TextDocument.open(place, codeEditor);
  byModel.set(document.model, document);
  const indentation = applyIndentation(document.model, place);
  // Who types at once counts on the rules of the language. An empty file has no lines either that show how to indent.
  await Promise.all([knowLanguage(codeEditor, document.model), !document.text && indentation]);
  return document;
}

export function openDocument(place: FilePlace): Promise<TextDocument> {
  const key = keyOf(place);
  const known = documents.get(key);
  const document = known ? known.then((opened) => opened.openFrom(place)) : readDocument(place);
  // The newest stands last.
  documents.delete(key);
  documents.set(key, document);
  document.then(closeOldDocuments, () => documents.delete(key));
  return document;
}

async function loadedDocuments(): Promise<TextDocument[]> {
  const open = await Promise.allSettled(documents.values());
  return open.flatMap((result) => (result.status === "fulfilled" ? [result.value] : []));
}

/** What would be saved by itself in a moment. No text waits for one that is still being opened. */
export async function saveSooner(): Promise<void> {
  if (loadEditorSettings().autoSave === "off") return;
  await Promise.allSettled([...documents.values()].map(async (opening) => (await opening).save()));
}

/** Texts that the user has asked to save, which may have to be formatted before. */
const asked = new Map<TextDocument, Promise<void>>();

export function noteSaving(document: TextDocument, saving: Promise<void>): void {
  const end = () => asked.get(document) === saving && asked.delete(document);
  asked.set(document, saving);
  saving.then(end, end);
}

/** Whoever leaves finds in the files what was saved last or, where texts are saved by themselves, typed last. */
export function saveBeforeLeaving(): void {
  const shell = getDesktopBridge()?.window;
  const save = () =>
    Promise.allSettled([saveSooner(), ...[...asked.keys()].map((document) => document.save())]);
  shell?.onSaveTexts(() => void save().then(shell.textsSaved));
}

export const hasUnsavedTexts = async (): Promise<boolean> =>
  (await loadedDocuments()).some(({ state }) => state.dirty);

/** Before somebody else works with a file, or with those of a folder. Answers those that the user saves by hand. */
export async function saveOpenFiles(address: string): Promise<TextDocument[]> {
  const dirty = (await loadedDocuments()).filter(
    ({ state, place }) => state.dirty && (keyOf(place) === address || holdsFile(address, keyOf(place))),
  );
  if (loadEditorSettings().autoSave === "off") return dirty;
  await Promise.all(dirty.map((document) => document.save()));
  return [];
}

/** Texts that the last window left unsaved. Where files are saved by themselves, nobody need open them first. */
export function saveWaitingTexts(): void {
  if (loadEditorSettings().autoSave === "off") return;
  for (const { root, path } of getUnsavedTexts())
    if (!documents.has(keyOf({ root, path }))) openDocument({ root, path }).catch(() => {});
}

/** undefined for a text that is no file. */
export const documentOfModel = (model: editor.ITextModel): TextDocument | undefined => byModel.get(model);

/**
 * Before several texts are changed at once: takes over what others have written to them, and answers when no question
 * about any of them is open.
 */
export async function settleDocuments(settling: readonly TextDocument[]): Promise<void> {
  do {
    await Promise.all(settling.map((document) => document.untilFree()));
    // Documents that are open but not in view may have changed on disk.
    await Promise.all(settling.map((document) => document.checkDisk()));
  } while (settling.some(({ isHeld }) => isHeld));
}

/** The texts as the user sees them, saved or not. Files without a text are left out. */
export async function textsOf<T extends FilePlace>(files: readonly T[]): Promise<(T & SourceFile)[]> {
  const read = async (file: T) => {
    const open = await documents.get(keyOf(file))?.catch(() => undefined);
    // A file that isn't in view may have changed since it was.
    await open?.checkDisk();
    const content =
      open?.text ?? findUnsavedText(file)?.text ?? (await readFile(file.path, file.root)).content;
    return { ...file, content };
  };
  const texts = await Promise.allSettled(files.filter(({ path }) => isCodeFile(path)).map(read));
  return texts.flatMap((text) => (text.status === "fulfilled" ? text.value : []));
}

/** Gives up what the user has changed in a file and not saved. */
export async function discardChanges(file: FilePlace): Promise<void> {
  const open = await documents.get(keyOf(file))?.catch(() => undefined);
  if (open) await open.reload();
  else forgetUnsavedText(file);
}

const held: ReadonlySet<string>[] = [];

/** Keeps these documents open however many others are opened, until the answered function is called. */
export function holdDocuments(places: readonly FilePlace[]): () => void {
  const keys = new Set(places.map(keyOf));
  held.push(keys);
  return () => void held.splice(held.indexOf(keys) >>> 0, 1);
}

async function closeOldDocuments(): Promise<void> {
  for (const [key, opening] of [...documents].slice(0, -KEPT_DOCUMENTS)) {
    const document = await opening.catch(() => null);
    if (held.some((keys) => keys.has(key))) continue;
    if (!document || document.state.dirty || document.model.isAttachedToEditor()) continue;
    documents.delete(key);
    document.dispose();
  }
}
