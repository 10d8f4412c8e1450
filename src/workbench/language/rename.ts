import type { editor, IPosition } from "monaco-editor";
import type { CodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import {
  holdDocuments,
  openDocument,
  saveOpenFiles,
  settleDocuments,
} from "../../app/documents/documents.ts";
import { placeOfFile } from "../../app/documents/filePlaces.ts";
import type { FilePlace, TextDocument } from "../../app/documents/textDocument.ts";
import { confirmAction, showToast } from "../../app/notices/notices.ts";
import { plainFailure } from "../../lib/plainFailure.ts";
import {
  findLanguageGap,
  type LspPlace,
  lspRename,
  replaceServer,
  type WaitingError,
} from "../../services/orchestrator/languageServers.ts";
import { isNoText, isRefused } from "../../services/orchestrator/workspace.ts";
import { howToMend, languageName } from "./languageGaps.ts";
import { editorRange, isLibrary, lspPlace } from "./places.ts";
import { letOthersIn } from "./renameBox.ts";
import { changeTogether, type Way } from "./undoTogether.ts";

/** The texts of the last renaming stay open, so that it can be taken back in all of them. */
let letGo = () => {};

const namesOf = (documents: readonly TextDocument[]) => documents.map(({ place }) => place.path).join(", ");

/** Not where the file itself is another one now: what its next step takes back is somebody else's. */
async function mayGoAlone(way: Way, own: TextDocument, others: TextDocument[]): Promise<boolean> {
  const reason = `${namesOf(others)} changed since, or can’t be written.`;
  if (!others.includes(own))
    return confirmAction({
      title: `${way === "undo" ? "Undo" : "Redo"} the renaming only in ${own.place.path}?`,
      message: `It can’t be done in all files: ${reason}`,
      confirmLabel: "Only Here",
    });
  showToast(`The renaming stays as it is: ${reason}`);
  return false;
}

const MAX_NAMED = 10;

/** `left`: files that may mean the same and are known to keep the old name. */
function mayLeaveSome(name: string, left: readonly string[]): Promise<boolean> {
  const more = left.length > MAX_NAMED ? ` and ${left.length - MAX_NAMED} more` : "";
  return confirmAction({
    title: `Rename “${name}” only in part of the files?`,
    message:
      left.length > 0
        ? `These files hold “${name}” as well and keep it: ${left.slice(0, MAX_NAMED).join(", ")}${more}. Correct them where they mean this one.`
        : `Not all files that hold “${name}” can be checked for it. Some may keep the old name.`,
    confirmLabel: "Rename Anyway",
  });
}

async function openToRename(place: FilePlace): Promise<TextDocument> {
  try {
    return await openDocument(place);
  } catch (error) {
    const reason = isNoText(error)
      ? `${place.path} isn’t text.`
      : isRefused(error)
        ? `${place.path} lies outside the open folders.`
        : `${place.path} can’t be opened. ${plainFailure(error)}`;
    throw new Error(`Nothing is renamed: ${reason}`);
  }
}

const JUST_CHANGED = "The files have just changed. Try again in a moment.";
const FIXED_NAME = "This name can’t be changed here.";
/** By then it is known, mostly, whether the server hangs. */
const SLOW_MS = 13_000;
const TELLING_MS = 10_000;

async function whyFixed(model: editor.ITextModel, place: LspPlace): Promise<string> {
  const gap = !isLibrary(model) && (await findLanguageGap(place.language, place));
  // Another compiler than the project's own has answered.
  if (!gap || gap.version !== undefined) return FIXED_NAME;
  const name = languageName(place.language);
  return gap.isUntrusted
    ? `Trust the folder first: click “${name}: not trusted” below the text.`
    : howToMend(gap, name);
}

/** Nobody should wonder later why a text changes. */
async function whileTelling<T>({ language }: LspPlace, renaming: Promise<T>): Promise<T> {
  let endTelling = () => {};
  const tell = () => {
    const text = `${languageName(language)} hasn’t answered yet. The name changes as soon as it has.`;
    endTelling = showToast({ text, duration: 0 });
  };
  const timer = setTimeout(tell, SLOW_MS);
  try {
    return await renaming;
  } finally {
    clearTimeout(timer);
    endTelling();
  }
}

function tellHanging(place: LspPlace): void {
  showToast({
    text: `Nothing is renamed: ${languageName(place.language)} doesn’t answer.`,
    duration: TELLING_MS,
    action: { label: "Start Anew", run: () => void replaceServer(place.language, place) },
  });
}

/** In all languages that have a server; some mark certain names in front. */
const NAME = /^(?:r?#)?[\p{ID_Start}$_][\p{ID_Continue}$]*$/u;
const MARK = /(?:\br)?#$/;

/** With its mark, which the code editor takes for no part of the word. */
export function nameAt(model: editor.ITextModel, position: IPosition): editor.IWordAtPosition | null {
  const found = model.getWordAtPosition(position);
  if (!found) return null;
  const { word, startColumn, endColumn } = found;
  const before = model.getLineContent(position.lineNumber).slice(0, startColumn - 1);
  const mark = MARK.exec(before)?.[0] ?? "";
  return { word: mark + word, startColumn: startColumn - mark.length, endColumn };
}

/** Each goes by the names that the one before has left. */
let last: Promise<unknown> = Promise.resolve();

/** Renames a symbol in every file, and saves them. Throws, before anything is changed, when it can't be done. */
export function rename(
  codeEditor: CodeEditor,
  model: editor.ITextModel,
  askedAt: IPosition,
  newName: string,
): Promise<void> {
  const oldName = nameAt(model, askedAt)?.word;
  const renaming = letOthersIn(model, askedAt, last).then((position) =>
    renameAt(codeEditor, model, position, oldName, newName),
  );
  last = renaming.catch(() => {});
  return renaming;
}

async function renameAt(
  { Uri }: CodeEditor,
  model: editor.ITextModel,
  position: IPosition,
  oldName: string | undefined,
  newName: string,
): Promise<void> {
  if (nameAt(model, position)?.word !== oldName) throw new Error(JUST_CHANGED);
  const asked = model.getVersionId();
  // Servers write down whatever they are given.
  if (!NAME.test(newName)) throw new Error(`“${newName}” can’t be a name.`);
  const place = lspPlace(model, position);
  if (!place) throw new Error(FIXED_NAME);
  // What the user saves by hand goes along with the question.
  await saveOpenFiles(place.root);
  const found = await whileTelling(place, lspRename(place, newName)).catch((error: WaitingError) => error);
  if (found instanceof Error) return tellHanging(place);
  if (found?.isTaken)
    throw new Error(
      `Nothing is renamed: “${newName}” is taken, or can’t be a name here. There would be errors.`,
    );
  if (!found?.files.length) throw new Error(await whyFixed(model, place));
  const { files, isPartial, left, namesFile } = found;
  const placeFor = (uri: string) => placeOfFile(Uri.parse(uri).path, place.root);
  if (namesFile)
    throw new Error(
      `“${oldName}” is also the name of a file or folder. Rename that first, then correct the code.`,
    );
  const named = left.map((uri) => placeFor(uri).path);
  if (isPartial && !(await mayLeaveSome(oldName ?? "", named))) return;

  const places = files.map(({ uri }) => placeFor(uri));
  letGo();
  letGo = holdDocuments(places);
  const documents = await Promise.all(places.map(openToRename));
  await settleDocuments(documents);
  const contested = documents.filter(({ state }) => state.onDisk !== "as-known");
  if (contested.length > 0)
    throw new Error(`Somebody else has changed ${namesOf(contested)}, too. Decide there, then rename again.`);
  const changes = documents.map((document, index) => ({
    document,
    edits: (files[index]?.edits ?? []).map(({ range, newText }) => ({
      range: editorRange(range),
      text: newText,
    })),
  }));
  const holdsOther = ({ document, edits }: (typeof changes)[number]) =>
    edits.some(({ range }) => document.model.getValueInRange(range) !== oldName);
  const own = changes.find(({ document }) => document.model === model);
  // The user was shown a part of the name only, as of "dark-blue".
  if (own && holdsOther(own) && model.getVersionId() === asked) throw new Error(FIXED_NAME);
  if (changes.some(holdsOther)) throw new Error(JUST_CHANGED);

  const unsaved = await changeTogether(
    changes.map(({ document, edits }) => ({
      document,
      apply: () => void document.model.pushEditOperations([], edits, () => null),
    })),
    mayGoAlone,
  );
  if (unsaved.length > 0)
    throw new Error(`Nothing is renamed: ${namesOf(unsaved)} changed meanwhile, or can’t be written.`);
  const number = documents.length === 1 ? "1 file" : `${documents.length} files`;
  showToast({ kind: "ok", text: `Renamed “${oldName}” to “${newName}” in ${number}.` });
}
