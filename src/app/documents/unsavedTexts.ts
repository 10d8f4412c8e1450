/**
 * Texts that the user has changed and not saved. They outlive the file being closed, the window and a crash; the
 * next time the file is opened they are back.
 */

import type { SourceFile } from "../../lib/codeSymbols.ts";
import { createState } from "../../lib/createState.ts";
import { holdsFile, joinPath, pathWithin } from "../../lib/paths.ts";
import { readStorage, writeStorage } from "../../services/localStore.ts";
import { onFileMove, placesAfterMove } from "./fileMoves.ts";

interface UnsavedText {
  root: string;
  path: string;
  text: string;
  /** The file as it was when the user began; another text on disk means that somebody else changed it. */
  saved: string;
  /** A text that may have come into the file since, without an answer. */
  written?: string | undefined;
}

const isUnsavedText = (value: unknown): value is UnsavedText =>
  ["root", "path", "text", "saved"].every(
    (key) => typeof (value as Record<string, unknown> | null)?.[key] === "string",
  );

const KEY = "tarnwick.editor.unsaved";

function read(): readonly UnsavedText[] {
  try {
    const stored: unknown = JSON.parse(readStorage(KEY) ?? "[]");
    return Array.isArray(stored) ? stored.filter(isUnsavedText) : [];
  } catch {
    return [];
  }
}

const store = createState({ texts: read() });

/** Answers whether there was room for all of them. */
function write(texts: readonly UnsavedText[]): boolean {
  store.set({ texts });
  return writeStorage(KEY, texts.length > 0 ? JSON.stringify(texts) : null);
}

type Place = Pick<UnsavedText, "root" | "path">;
const addressOf = ({ root, path }: Place) => joinPath(root, path);
/** The same file may be reached through two folders. */
const isAt = (place: Place) => (other: UnsavedText) => addressOf(other) === addressOf(place);

onFileMove((move) => {
  const moved = placesAfterMove(getUnsavedTexts(), move);
  if (JSON.stringify(moved.map(addressOf)) !== JSON.stringify(getUnsavedTexts().map(addressOf))) write(moved);
});

export const getUnsavedTexts = (): readonly UnsavedText[] => store.get().texts;
/** Their paths relative to the folder. */
export const unsavedTextsIn = (root: string): SourceFile[] =>
  getUnsavedTexts().flatMap((entry) => {
    const address = addressOf(entry);
    const path = holdsFile(root, address) ? pathWithin(root, address) : null;
    return path ? [{ path, content: entry.text }] : [];
  });
export const onUnsavedTextsChange = store.subscribe;
export const findUnsavedText = (place: Place): UnsavedText | undefined => getUnsavedTexts().find(isAt(place));

/** Answers false when the text is too large: it then lives only as long as the window. */
export function keepUnsavedText(entry: UnsavedText): boolean {
  const at = isAt(entry);
  const all = getUnsavedTexts();
  return write(all.some(at) ? all.map((other) => (at(other) ? entry : other)) : [...all, entry]);
}

export function forgetUnsavedText(place: Place): void {
  if (findUnsavedText(place)) write(getUnsavedTexts().filter((other) => !isAt(place)(other)));
}
