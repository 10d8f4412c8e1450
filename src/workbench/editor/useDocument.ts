/*
 * Ties a React component to a text document. A place is turned into a document or an error; the
 * document then goes to the two other hooks, which follow its state and compare it with the disk.
 * Both accept undefined, so they can be called while it still loads.
 */
import { useEffect, useState, useSyncExternalStore } from "react";
import { onWorkspaceChanged } from "../../services/workspace/index.ts";
import { openDocument } from "./documents.ts";
import type { DocumentState, FilePlace, TextDocument } from "./textDocument.ts";

export type DocumentLoad = { document: TextDocument } | { error: string } | null;

/** null while it loads. */
export function useDocument(place: FilePlace | undefined): DocumentLoad {
  const [load, setLoad] = useState<DocumentLoad>(null);
  // Taken apart so that the effect depends on the two strings: a new place object with the same
  // values doesn't open the document again.
  const { path, root } = place ?? {};
  useEffect(() => {
    setLoad(null);
    if (path === undefined || root === undefined) return;
    // An answer that comes after the place has changed or the component has gone is dropped, or a
    // slow file could replace a newer one.
    let left = false;
    openDocument({ path, root }).then(
      (document) => !left && setLoad({ document }),
      (error: Error) => !left && setLoad({ error: error.message }),
    );
    return () => {
      left = true;
    };
  }, [path, root]);
  return load;
}

/**
 * One object for all calls, since React compares snapshots by identity and would render again and
 * again if each were new.
 */
const NONE: DocumentState = { dirty: false, saving: false, error: null, onDisk: "as-known" };
const subscribeToNothing = () => () => {};

export function useDocumentState(document: TextDocument | undefined): DocumentState {
  return useSyncExternalStore(document?.subscribe ?? subscribeToNothing, document?.getState ?? (() => NONE));
}

/** Looks at the file whenever somebody else may have written it, as long as the document is in view. */
export function useDiskChecks(document: TextDocument | undefined, shown: boolean): void {
  useEffect(() => {
    if (!document || !shown) return;
    const check = () => void document.checkDisk();
    check();
    window.addEventListener("focus", check);
    const stop = onWorkspaceChanged(check);
    return () => {
      window.removeEventListener("focus", check);
      stop();
    };
  }, [document, shown]);
}
