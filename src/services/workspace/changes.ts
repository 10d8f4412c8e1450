import { createListeners } from "../../lib/listeners.ts";
import { writeStorage } from "../localStore.ts";
import { createLooks } from "../looks.ts";

const CHANGED_KEY = "tarnwick.workspace.changed";
const listeners = createListeners();

/** For a change that the other windows learn of by themselves. */
export const tellChangeHere = (): void => listeners.notify();

/** Tells every view, in this window and the others, that files may have changed. */
export function notifyWorkspaceChanged(): void {
  listeners.notify();
  // Writing storage raises an event in the other windows only.
  writeStorage(CHANGED_KEY, String(Date.now()));
}

/** At once and for each change: for whoever forgets what was true before. To look again, take `lookUponChanges`. */
export const onWorkspaceChanged = (listener: () => void): (() => void) => listeners.add(listener);

/** Looks again whenever files may have changed, until the answered function is called. */
export function lookUponChanges(look: () => Promise<unknown>, gatherMs?: number): () => void {
  const looks = createLooks(look, gatherMs);
  const stopListening = onWorkspaceChanged(looks.soon);
  return () => {
    stopListening();
    looks.stop();
  };
}

export interface FilePlace {
  /** Absolute folder, or a `github://` root. */
  root: string;
  path: string;
}

const ignoredChanges = createListeners<FilePlace>();
/** Something has changed in a folder that git ignores, such as a build's output. Only what shows it need know. */
export const tellIgnoredChange = (folder: FilePlace): void => ignoredChanges.notify(folder);
export const onIgnoredChange = ignoredChanges.add;

const saves = createListeners<FilePlace>();
/** The user has saved a file in the editor. */
export const notifyFileSaved = (file: FilePlace): void => saves.notify(file);
export const onFileSaved = saves.add;

if (typeof window !== "undefined") {
  window.addEventListener("storage", (event) => {
    if (event.key === CHANGED_KEY) listeners.notify();
  });
}
