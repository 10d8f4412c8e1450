/**
 * Texts that the user has changed and not saved. They outlive the file being closed, the window and a crash; the
 * next time the file is opened they are back.
 */
import { joinPath } from "../../lib/paths.ts";
import { createLocalStore } from "../../services/localStore.ts";

export interface UnsavedText {
  root: string;
  path: string;
  text: string;
  /** The file as it was when the user began; another text on disk means that somebody else changed it. */
  saved: string;
}

const isUnsavedText = (value: unknown): value is UnsavedText =>
  ["root", "path", "text", "saved"].every(
    (key) => typeof (value as Record<string, unknown> | null)?.[key] === "string",
  );

const store = createLocalStore<readonly UnsavedText[]>({
  key: "tarnwick.editor.unsaved",
  read: (stored) => (Array.isArray(stored) ? stored.filter(isUnsavedText) : []),
  followOtherWindows: false,
});

type Place = Pick<UnsavedText, "root" | "path">;
const addressOf = ({ root, path }: Place) => joinPath(root, path);
/** The same file may be reached through two folders. */
const isAt = (place: Place) => (other: UnsavedText) => addressOf(other) === addressOf(place);

export const getUnsavedTexts = store.get;
export const onUnsavedTextsChange = store.subscribe;
export const findUnsavedText = (place: Place): UnsavedText | undefined => store.get().find(isAt(place));

export function keepUnsavedText(entry: UnsavedText): void {
  const at = isAt(entry);
  store.set((all) => (all.some(at) ? all.map((other) => (at(other) ? entry : other)) : [...all, entry]));
}

export function forgetUnsavedText(place: Place): void {
  if (findUnsavedText(place)) store.set((all) => all.filter((other) => !isAt(place)(other)));
}
