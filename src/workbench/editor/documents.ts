/** The files that were opened in code editors, each once, with their undo histories. */
import { loadCodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import { absolutePathOf } from "../../services/workspace/index.ts";
import { type FilePlace, TextDocument } from "./textDocument.ts";

/**
 * Not a hard limit: older documents that are dirty or still in an editor stay beyond it.
 */
const KEPT_DOCUMENTS = 30;

/**
 * Holds promises, so a second call during loading shares the same document. The order of the
 * entries is the order of the last opening.
 */
const documents = new Map<string, Promise<TextDocument>>();
/** The same file may be reached through two folders of the workspace. */
const keyOf = (place: FilePlace) => absolutePathOf(place, place.root);

export function openDocument(place: FilePlace): Promise<TextDocument> {
  const key = keyOf(place);
  const document = documents.get(key) ?? loadCodeEditor().then((editor) => TextDocument.open(place, editor));
  // The newest stands last.
  documents.delete(key);
  // Setting a key that is still there would keep its old position, hence the deletion first.
  documents.set(key, document);
  // A failed opening is forgotten, so that the next call tries again.
  document.then(closeOldDocuments, () => documents.delete(key));
  return document;
}

async function loadedDocuments(): Promise<TextDocument[]> {
  const open = await Promise.allSettled(documents.values());
  return open.flatMap((result) => (result.status === "fulfilled" ? [result.value] : []));
}

/**
 * Waits for documents that are still loading and passes over those that failed to open. One failed
 * save rejects the whole.
 */
export async function saveAllDocuments(): Promise<void> {
  await Promise.all((await loadedDocuments()).map((document) => document.save()));
}

export const findDocumentOfModel = async (uri: string): Promise<TextDocument | undefined> =>
  (await loadedDocuments()).find(({ model }) => model.uri.toString() === uri);

async function closeOldDocuments(): Promise<void> {
  // With 32 entries this takes the two that were opened longest ago.
  for (const [key, opening] of [...documents].slice(0, -KEPT_DOCUMENTS)) {
    const document = await opening.catch(() => null);
    if (!document || document.state.dirty || document.model.isAttachedToEditor()) continue;
    documents.delete(key);
    document.dispose();
  }
}
