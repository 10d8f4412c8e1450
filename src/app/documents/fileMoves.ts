/** Files that the user renames, moves or deletes in a file tree: whoever has them open goes along. */
import { createListeners } from "../../lib/listeners.ts";
import { joinPath, pathWithin } from "../../lib/paths.ts";
import { absolutePathOf } from "../../services/workspace/index.ts";
import { placeOfFile } from "./filePlaces.ts";
import type { FilePlace } from "./textDocument.ts";

interface FileMove {
  /** Absolute path of a file or folder. */
  from: string;
  /** null: it was deleted. */
  to: string | null;
}

const moves = createListeners<FileMove>();
export const tellFileMove = moves.notify;
export const onFileMove = moves.add;

/** Where an open file is afterwards; null when it is gone. */
export function placeAfterMove(place: FilePlace, { from, to }: FileMove): FilePlace | null {
  const path = absolutePathOf(place, place.root);
  const below = pathWithin(from, path);
  if (path !== from && !below) return place;
  return to === null ? null : placeOfFile(below ? joinPath(to, below) : to, place.root);
}

export const placesAfterMove = <T extends FilePlace>(places: readonly T[], move: FileMove): T[] =>
  places.flatMap((place) => {
    const next = placeAfterMove(place, move);
    return next ? { ...place, ...next } : [];
  });
