/**
 * The page's storage is small, and images in the prompt histories are what fills it. When it is full they
 * make room, so that settings, accounts and drafts are never lost to a picture.
 */
export const PROMPT_HISTORY_PREFIX = "tw.history.";

/** Reduces every stored prompt to its text. Answers whether that freed anything. */
export function dropPromptHistoryImages(storage: Storage): boolean {
  let freed = false;
  for (const key of Object.keys(storage)) {
    if (!key.startsWith(PROMPT_HISTORY_PREFIX)) continue;
    const stored = storage.getItem(key) ?? "";
    const texts = withoutImages(stored);
    if (texts.length >= stored.length) continue;
    storage.setItem(key, texts);
    freed = true;
  }
  return freed;
}

function withoutImages(stored: string): string {
  try {
    return JSON.stringify(JSON.parse(stored), (key, value) => (key === "images" ? undefined : value));
  } catch {
    return stored;
  }
}
