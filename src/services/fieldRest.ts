/** Entries that couldn't be sent come back into their field, but not under the hands of whoever writes on. */
const writtenAt = new Map<string, number>();
/** Longer than most pause between two messages. */
const RESTS_MS = 3000;

export const noteWriting = (field: string): void => void writtenAt.set(field, Date.now());

/** Waits until nobody writes in the field; not at all when nobody has since that moment. */
export async function fieldRest(field: string, since = 0): Promise<void> {
  for (;;) {
    const at = writtenAt.get(field) ?? 0;
    const pause = at > since ? at + RESTS_MS - Date.now() : 0;
    if (pause <= 0) return;
    await new Promise((resolve) => setTimeout(resolve, pause));
  }
}
