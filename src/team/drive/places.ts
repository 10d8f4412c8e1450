/*
 * Creates the drive's place, which starts in the "mine" view outside any folder, and a separate
 * document place that starts at null.
 */
import { createPlace } from "../../services/places.ts";

export const drivePlace = createPlace<{ view: "mine" | "workspace" | "shared"; folderId: string | null }>({
  view: "mine",
  folderId: null,
});
export const documentPlace = createPlace<string | null>(null);
