import { useEffect, useState, useSyncExternalStore } from "react";
import { isInFolder } from "../../lib/paths.ts";
import { createLooks } from "../../services/looks.ts";
import { isNoText } from "../../services/orchestrator/index.ts";
import { isVirtualRoot, VIRTUAL_RETRY_MS } from "../../services/orchestrator/virtualFiles.ts";
import { onIgnoredChange, onWorkspaceChanged } from "../../services/workspace/index.ts";
import { followIndentation } from "../codeEditor/indentation.ts";
import { holdDocuments, openDocument } from "./documents.ts";
import { AS_SAVED, type DocumentState, type FilePlace, type TextDocument } from "./textDocument.ts";

const RETRY_MS = 3000;
/** Whoever types must not do so in an old text for long. */
const CHECK_MS = 50;

interface DocumentLoad {
  /** Still the last one while the next is read. */
  document?: TextDocument;
  error?: unknown;
  isReading: boolean;
}

export function useDocument({ path, root }: FilePlace): DocumentLoad {
  const key = `${root}\0${path}`;
  const [load, setLoad] = useState<{ key: string; document?: TextDocument; error?: unknown }>({ key: "" });
  useEffect(() => {
    let left = false;
    let timer: ReturnType<typeof setTimeout>;
    // Many others may be opened before the text is in its widget.
    const letGo = holdDocuments([{ path, root }]);
    const open = async () => {
      try {
        const document = await openDocument({ path, root });
        if (!left) setLoad({ key, document });
      } catch (error) {
        if (left) return;
        setLoad({ key, error });
        // The file's drive may come back.
        if (!isNoText(error)) timer = setTimeout(open, isVirtualRoot(root) ? VIRTUAL_RETRY_MS : RETRY_MS);
      }
    };
    void open();
    return () => {
      left = true;
      letGo();
      clearTimeout(timer);
    };
  }, [key, path, root]);
  return { ...load, isReading: load.key !== key };
}

const subscribeToNothing = () => () => {};

export function useDocumentState(document: TextDocument | undefined): DocumentState {
  return useSyncExternalStore(
    document?.subscribe ?? subscribeToNothing,
    document?.getState ?? (() => AS_SAVED),
  );
}

/** Looks at the file, and the settings for it, whenever somebody else may have written them, as long as the document is in view. */
export function useDiskChecks(document: TextDocument | undefined, shown: boolean): void {
  useEffect(() => {
    if (!document || !shown) return;
    const text = createLooks(() => document.checkDisk(), CHECK_MS);
    // What formats the file may take seconds to tell how: the text doesn't wait for it.
    const style = createLooks(() => followIndentation(document.model, document.place));
    const check = () => {
      text.soon();
      style.soon();
    };
    void text.now();
    style.soon();
    window.addEventListener("focus", check);
    const stops = [
      text.stop,
      style.stop,
      onWorkspaceChanged(check),
      onIgnoredChange(({ root, path }) => {
        if (document.place.root === root && isInFolder(document.place.path, path)) check();
      }),
    ];
    return () => {
      window.removeEventListener("focus", check);
      for (const stop of stops) stop();
    };
  }, [document, shown]);
}
