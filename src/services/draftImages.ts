/** Images that were added to a message and not sent: they stay with its draft, as its text does. */
import { createStore, del, get, set, type UseStore } from "idb-keyval";
import { createListeners } from "../lib/listeners.ts";
import { getAccount } from "./account.ts";
import type { ImageAttachment } from "./images.ts";

type Images = readonly ImageAttachment[];

const NONE: Images = [];
const known = new Map<string, Images>();
const listeners = createListeners<void>();
export const onDraftImagesChange = listeners.add;

// Images are too large for the storage in which the drafts' texts lie.
let store: UseStore | null = null;
const openStore = () => {
  store ??= createStore("tarnwick-draft-images", "images");
  return store;
};
const ownKey = (of: string) => `${getAccount()?.email ?? ""} ${of}`;

/** `of`: the draft's key. */
export function getDraftImages(of: string): Images {
  const key = ownKey(of);
  const images = known.get(key);
  if (images) return images;
  known.set(key, NONE);
  void readStored(key);
  return NONE;
}

async function readStored(key: string): Promise<void> {
  try {
    const stored = await get<Images>(key, openStore());
    // Unless others were added meanwhile.
    if (!stored || known.get(key) !== NONE) return;
    known.set(key, stored);
    listeners.notify();
  } catch {
    // Without a storage the images last as long as the window.
  }
}

export function setDraftImages(of: string, images: Images): void {
  const key = ownKey(of);
  // Not the list that stands for "not read yet".
  known.set(key, [...images]);
  listeners.notify();
  const stored = async () => (images.length > 0 ? set(key, images, openStore()) : del(key, openStore()));
  stored().catch(() => {});
}

/** The images that an earlier page has left; none without a storage. */
export const readDraftImages = async (of: string): Promise<ImageAttachment[]> => {
  try {
    return [...((await get<Images>(ownKey(of), openStore())) ?? [])];
  } catch {
    return [];
  }
};

/** Puts the images of these drafts, as an earlier page has left them, before those of another. */
export async function moveDraftImages(from: readonly string[], to: string): Promise<void> {
  const moved = (await Promise.all(from.map(readDraftImages))).flat();
  if (moved.length === 0) return;
  const stored = await readDraftImages(to);
  const present = getDraftImages(to);
  setDraftImages(to, [...moved, ...(present.length > 0 ? present : stored)]);
  for (const of of from) setDraftImages(of, []);
}
