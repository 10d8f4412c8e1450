/**
 * Texts that the user has changed and not saved. They outlive the file being closed, the window and a crash; the
 * next time the file is opened they are back.
 */

import type { SourceFile } from "../../lib/codeSymbols.ts";
import { createState } from "../../lib/createState.ts";
import { holdsFile, joinPath, pathWithin } from "../../lib/paths.ts";
import { readStorage, writeStorage } from "../../services/localStore.ts";
import { onFileMove, placeAfterMove } from "./fileMoves.ts";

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

type Place = Pick<UnsavedText, "root" | "path">;
const addressOf = ({ root, path }: Place) => joinPath(root, path);
/** The same file may be reached through two folders. */
const isAt = (place: Place) => (other: UnsavedText) => addressOf(other) === addressOf(place);

/** Once, all of them lay under this name. */
const KEY = "tarnwick.editor.unsaved";
/** Each has its own: a renaming changes a hundred at once, and other windows keep theirs. */
const keyOf = (place: Place) => `${KEY}:${addressOf(place)}`;

function parse(stored: string | null): UnsavedText[] {
  try {
    return [JSON.parse(stored ?? "[]")].flat().filter(isUnsavedText);
  } catch {
    return [];
  }
}

/** Characters for one text: drafts, settings and other texts need room in the page's storage as well. */
const MOST_KEPT = 4_000_000;
const sizeOf = ({ text, saved, written = "" }: UnsavedText) => text.length + saved.length + written.length;
const write = (entry: UnsavedText) =>
  sizeOf(entry) <= MOST_KEPT && writeStorage(keyOf(entry), JSON.stringify(entry));

function read(): readonly UnsavedText[] {
  const together = parse(readStorage(KEY));
  writeStorage(KEY, null);
  together.forEach(write);
  const keys = globalThis.localStorage ? Object.keys(localStorage) : [];
  return keys.filter((key) => key.startsWith(`${KEY}:`)).flatMap((key) => parse(readStorage(key)));
}

interface Texts {
  texts: readonly UnsavedText[];
  /** The texts for which there is no room in the storage: they live only as long as the window. */
  unkept: readonly UnsavedText[];
}
const store = createState<Texts>({ texts: read(), unkept: [] });

onFileMove((move) => {
  for (const entry of getUnsavedTexts()) {
    const next = placeAfterMove(entry, move);
    if (next === entry) continue;
    forgetUnsavedText(entry);
    if (next) keepUnsavedText({ ...entry, ...next });
  }
});

export const getUnsavedTexts = (): readonly UnsavedText[] => store.get().texts;
/** Their paths relative to the folder. */
export const unsavedTextsIn = (root: string): SourceFile[] =>
  getUnsavedTexts().flatMap((entry) => {
    const address = addressOf(entry);
    const path = holdsFile(root, address) ? pathWithin(root, address) : null;
    return path ? [{ path, content: entry.text }] : [];
  });
export const countUnkeptTexts = (): number => store.get().unkept.length;
export const onUnsavedTextsChange = store.subscribe;
export const findUnsavedText = (place: Place): UnsavedText | undefined => getUnsavedTexts().find(isAt(place));

/** Answers false when the text is too large: it then lives only as long as the window. */
export function keepUnsavedText(entry: UnsavedText): boolean {
  const at = isAt(entry);
  const all = getUnsavedTexts();
  const isKept = write(entry);
  const unkept = store.get().unkept.filter((other) => !at(other));
  store.set({
    texts: all.some(at) ? all.map((other) => (at(other) ? entry : other)) : [...all, entry],
    unkept: isKept ? unkept : [...unkept, entry],
  });
  return isKept;
}

export function forgetUnsavedText(place: Place): void {
  if (!findUnsavedText(place)) return;
  const at = isAt(place);
  const others = (texts: readonly UnsavedText[]) => texts.filter((other) => !at(other));
  store.set(({ texts, unkept }) => ({ texts: others(texts), unkept: others(unkept) }));
  writeStorage(keyOf(place), null);
}
