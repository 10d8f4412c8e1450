/**
 * Messages that have left their field and aren't with an agent yet: what they mention is gathered, pictures are
 * described, a folder is made. Should the page end before that, they stand in the field again.
 */
import { moveDraftImages, setDraftImages } from "../../../services/draftImages.ts";
import { getDraft, setDraft } from "../../../services/drafts.ts";
import type { ImageAttachment } from "../../../services/images.ts";

export interface Message {
  text: string;
  images: ImageAttachment[];
  /** Paths of files that stand beside the text. */
  attached: string[];
}

interface Underway {
  id: string;
  text: string;
  attached?: string[];
}

/** The draft in which the files beside a text are kept. */
export const filesOf = (draftKey: string) => `${draftKey} files`;

/** Of this page, which still sends them, whatever it shows. */
const sending = new Set<string>();

const keyOf = (draftKey: string) => `${draftKey}, underway`;
const read = (draftKey: string) => getDraft<Underway[]>(keyOf(draftKey)) ?? [];
const write = (draftKey: string, list: Underway[]) =>
  setDraft(keyOf(draftKey), list.length > 0 ? list : undefined);

export async function keepUntilSent<T>(
  draftKey: string,
  message: Message,
  send: () => Promise<T>,
): Promise<T> {
  const { text, images, attached } = message;
  const id = crypto.randomUUID();
  sending.add(id);
  write(draftKey, [...read(draftKey), { id, text, attached }]);
  if (images.length > 0) setDraftImages(id, images);
  try {
    return await send();
  } finally {
    sending.delete(id);
    write(
      draftKey,
      read(draftKey).filter((other) => other.id !== id),
    );
    if (images.length > 0) setDraftImages(id, []);
  }
}

/** Before the field reads its draft. */
export function takeBackUnsent(draftKey: string): void {
  const all = read(draftKey);
  const left = all.filter(({ id }) => !sending.has(id));
  if (left.length === 0) return;
  write(
    draftKey,
    all.filter(({ id }) => sending.has(id)),
  );
  const texts = [...left.map(({ text }) => text), getDraft<string>(draftKey) ?? ""].filter(Boolean);
  setDraft(draftKey, [...new Set(texts)].join("\n\n"));
  const files = [
    ...left.flatMap(({ attached = [] }) => attached),
    ...(getDraft<string[]>(filesOf(draftKey)) ?? []),
  ];
  if (files.length > 0) setDraft(filesOf(draftKey), [...new Set(files)]);
  void moveDraftImages(
    left.map(({ id }) => id),
    draftKey,
  );
}
