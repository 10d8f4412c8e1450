import { readFileText } from "../chat-library/fileText.ts";
import { currentVersion } from "../drive/files.ts";
import type { Services } from "../group.ts";
import { findTitle } from "./records.ts";
import { readText } from "./sharedText.ts";

export interface ReadableItem {
  title: string;
  text: string;
}

/** What can be read as text; larger files hold recordings and data. */
const MAX_FILE_BYTES = 20 * 1024 * 1024;
const WITHOUT_TEXT = /^(image|video|audio|font)\//;

/**
 * The text of a document or of a file in Drive, as it stands now. Null when there is none: a folder, a picture, a file
 * that is still being checked or lies in the trash. Whoever asks has to know that the text may be read.
 */
export async function readItemText(services: Services, itemId: string): Promise<ReadableItem | null> {
  const { db, files } = services;
  const title = findTitle(db, itemId);
  if (title !== undefined) return { title, text: readText(db, itemId) };
  const isInTrash = !db.get("SELECT 1 FROM items WHERE id = ?", itemId);
  const file = isInTrash ? undefined : files.find(currentVersion(db, itemId) ?? "");
  if (file?.status !== "clean" || file.sizeBytes > MAX_FILE_BYTES) return null;
  if (WITHOUT_TEXT.test(file.contentType)) return null;
  try {
    // Node's own `buffer` of a stream keeps everybody waiting ten times as long.
    const bytes = Buffer.concat(await files.open(file.id).toArray());
    const text = await readFileText({ name: file.name, bytes });
    return { title: file.name, text };
  } catch {
    return null;
  }
}
