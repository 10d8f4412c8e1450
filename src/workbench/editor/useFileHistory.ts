/*
 * Keeps the opened files as a list with an index into it, like the pages of a browser. Each change
 * makes a new history from the current one, so several in a row build on each other. Files that
 * move are followed in the list.
 */
import { useEffect, useState } from "react";
import { onFileMove, placesAfterMove } from "../../app/documents/fileMoves.ts";
import type { FilePlace } from "../../app/documents/textDocument.ts";
import type { LineReveal } from "./lineReveal.ts";

export interface OpenedFile extends FilePlace {
  reveal?: LineReveal | undefined;
}
interface FileHistory {
  files: readonly OpenedFile[];
  /** -1: no file is open. */
  index: number;
}

const KEPT_FILES = 50;
/**
 * Compares the place alone: a file opened again at another line is still the same one.
 */
const isSame = (a: FilePlace | undefined, b: FilePlace) => a?.path === b.path && a.root === b.root;

/** Opening a file forgets those that one had gone back from. */
export function openInHistory({ files, index }: FileHistory, file: OpenedFile): FileHistory {
  // With a, b, c and index 1, opening d gives a, b, d. Index -1 gives an empty slice.
  const before = files.slice(0, index + 1);
  // The same file again replaces its entry instead of adding one, so that its new `reveal` counts.
  const kept = isSame(before.at(-1), file) ? before.slice(0, -1) : before;
  const next = [...kept, file].slice(-KEPT_FILES);
  return { files: next, index: next.length - 1 };
}

/** The files that were opened one after the other, and the one that is shown. */
export function useFileHistory() {
  const [history, setHistory] = useState<FileHistory>({ files: [], index: -1 });
  const { files, index } = history;
  useEffect(
    () =>
      onFileMove((move) =>
        setHistory((now) => {
          const files = placesAfterMove(now.files, move);
          // The part up to the shown file is moved separately, and its length tells the new index
          // even if the list gets shorter. If no file remains, the smaller of 0 and -1 gives -1.
          const before = placesAfterMove(now.files.slice(0, now.index + 1), move);
          return { files, index: Math.min(Math.max(before.length - 1, 0), files.length - 1) };
        }),
      ),
    [],
  );
  const go = (step: -1 | 1) => () => setHistory((now) => ({ ...now, index: now.index + step }));
  return {
    file: files[index],
    open: (file: OpenedFile) => setHistory((now) => openInHistory(now, file)),
    close: () => setHistory({ files: [], index: -1 }),
    back: index > 0 ? go(-1) : undefined,
    forward: index < files.length - 1 ? go(1) : undefined,
  };
}
