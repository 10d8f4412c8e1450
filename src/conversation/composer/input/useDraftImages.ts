import { type Dispatch, type SetStateAction, useCallback, useSyncExternalStore } from "react";
import { getDraftImages, onDraftImagesChange, setDraftImages } from "../../../services/draftImages.ts";
import type { ImageAttachment } from "../../../services/images.ts";

/** The images of a message that isn't sent yet, by the key of its draft. */
export function useDraftImages(of: string): [ImageAttachment[], Dispatch<SetStateAction<ImageAttachment[]>>] {
  const read = () => getDraftImages(of) as ImageAttachment[];
  const write = useCallback(
    (next: SetStateAction<ImageAttachment[]>) => {
      const now = getDraftImages(of) as ImageAttachment[];
      setDraftImages(of, typeof next === "function" ? next(now) : next);
    },
    [of],
  );
  return [useSyncExternalStore(onDraftImagesChange, read), write];
}
