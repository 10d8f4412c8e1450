import { writeStorage } from "../localStore.ts";

const CHANGED_KEY = "tarnwick.workspace.changed";
const listeners = new Set<() => void>();

/** Tells every view, in this window and the others, that files may have changed. */
export function notifyWorkspaceChanged(): void {
  for (const listener of [...listeners]) {
    try {
      listener();
    } catch {
      // The other views still want to know.
    }
  }
  // Writing storage raises an event in the other windows only.
  writeStorage(CHANGED_KEY, String(Date.now()));
}

export function onWorkspaceChanged(listener: () => void): () => void {
  const onStorage = (event: StorageEvent) => {
    if (event.key === CHANGED_KEY) listener();
  };
  // A set of wrappers, so that one function can subscribe twice and leave once.
  const call = () => listener();
  listeners.add(call);
  if (typeof window !== "undefined") window.addEventListener("storage", onStorage);
  return () => {
    listeners.delete(call);
    if (typeof window !== "undefined") window.removeEventListener("storage", onStorage);
  };
}
