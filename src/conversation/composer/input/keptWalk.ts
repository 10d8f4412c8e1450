/** A field's walk through the history stays with its draft: it survives other pages and a reload. */
import { getDraftImages, setDraftImages } from "../../../services/draftImages.ts";
import { getDraft, setDraft } from "../../../services/drafts.ts";
import type { ImageAttachment } from "../../../services/images.ts";
import { type HistoryWalk, NO_WALK } from "./historyWalk.ts";

/**
 * Texts share one draft, while the images of each place are stored under a key of their own.
 */
interface KeptWalk extends Pick<HistoryWalk, "place" | "left"> {
  texts: Record<number, string>;
}

const walkOf = (draftKey: string) => `${draftKey}, walk`;
/**
 * For draft "a" and place "2" this is "a, 2 back".
 */
const imagesOf = (draftKey: string, place: string) => `${draftKey}, ${place} back`;

export function readWalk(draftKey: string): HistoryWalk {
  const kept = getDraft<KeptWalk>(walkOf(draftKey));
  if (!kept) return NO_WALK;
  const written = Object.entries(kept.texts).map(([place, text]) => {
    const images = getDraftImages(imagesOf(draftKey, place)) as ImageAttachment[];
    return [place, { text, images }];
  });
  return { place: kept.place, left: kept.left, written: Object.fromEntries(written) };
}

export function keepWalk(draftKey: string, walk: HistoryWalk): void {
  // Places written before but no longer must be visited too, or their images would stay behind.
  const before = readWalk(draftKey).written;
  const { place, left, written } = walk;
  for (const [other, { images = [] }] of Object.entries({ ...before, ...written })) {
    const next = written[Number(other)] ? images : [];
    const known = getDraftImages(imagesOf(draftKey, other));
    // Compared by identity: the very list that is stored needs no writing, nor does an empty one
    // over an empty one.
    if (next !== known && next.length + known.length > 0) setDraftImages(imagesOf(draftKey, other), next);
  }
  const texts = Object.entries(written).map(([other, { text }]) => [other, text]);
  const kept: KeptWalk = { place, left, texts: Object.fromEntries(texts) };
  // Also by identity: only `NO_WALK` itself removes the draft, which `readWalk` then answers with
  // `NO_WALK` again.
  setDraft(walkOf(draftKey), walk === NO_WALK ? undefined : kept);
}
