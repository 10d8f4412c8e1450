/**
 * What the user has begun to write and not sent: it survives other pages, a reload and a crash, and isn't shown to
 * whoever signs in next.
 */
import { getAccount } from "./account.ts";
import { createLocalStore } from "./localStore.ts";

/** What nobody came back to makes room. */
const MOST_KEPT = 300;

const drafts = createLocalStore<Readonly<Record<string, unknown>>>({
  key: "tarnwick.drafts",
  read: (stored) => (typeof stored === "object" && !Array.isArray(stored) ? { ...stored } : {}),
});

export const onDraftsChange = drafts.subscribe;

const ownKey = (of: string, writer = getAccount()?.email) => `${writer ?? ""} ${of}`;

/** `of` names what it belongs to by an id that stays: "issue it_5f0". */
export function getDraft<T>(of: string, writer?: string): T | undefined {
  const kept = drafts.get();
  // Earlier versions kept one text for all who sign in.
  return (kept[ownKey(of, writer)] ?? kept[of]) as T | undefined;
}

/** Undefined ends it. */
export function setDraft(of: string, value: unknown, writer?: string): void {
  const key = ownKey(of, writer);
  if (getDraft(of, writer) === value) return;
  drafts.set(({ [key]: _, [of]: __, ...others }) => {
    if (value === undefined) return others;
    return Object.fromEntries([...Object.entries(others).slice(1 - MOST_KEPT), [key, value]]);
  });
}
