/** Unsent composer texts, by draft key (a session's is its fleet id). */
import { createLocalStore } from "../../services/localStore.ts";

const drafts = createLocalStore<Record<string, string>>({
  key: "tarnwick.drafts",
  // Anything that isn't a plain record gives no drafts, and single values that aren't texts are
  // dropped.
  read: (stored) => {
    if (typeof stored !== "object" || stored === null || Array.isArray(stored)) return {};
    return Object.fromEntries(
      Object.entries(stored).filter((entry): entry is [string, string] => typeof entry[1] === "string"),
    );
  },
});

export const getDraft = (key: string): string => (key && drafts.get()[key]) || "";

export function setDraft(key: string, text: string): void {
  // An unchanged text isn't stored again, nor is one without a key.
  if (!key || getDraft(key) === text) return;
  // An empty text removes the entry, so cleared drafts leave no keys behind.
  drafts.set(({ [key]: _, ...rest }) => (text ? { ...rest, [key]: text } : rest));
}

export const clearDraft = (key: string): void => setDraft(key, "");
