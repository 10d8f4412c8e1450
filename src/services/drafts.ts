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

const withNewest = (kept: Readonly<Record<string, unknown>>, key: string, value: unknown) =>
  Object.fromEntries([...Object.entries(kept).slice(1 - MOST_KEPT), [key, value]]);

/** Undefined ends it. */
export function setDraft(of: string, value: unknown, writer?: string): void {
  const key = ownKey(of, writer);
  const sent = sentKey(key);
  if (getDraft(of, writer) === value && !(sent in drafts.get())) return;
  drafts.set(({ [key]: _, [of]: __, [sent]: ___, ...others }) =>
    value === undefined ? others : withNewest(others, key, value),
  );
}

interface SentDraft {
  name: string;
  content: string;
}
const sentKey = (key: string) => `${key}, sent`;

/**
 * Under which a draft is sent. As long as it stands there unchanged, nobody knows whether it has arrived: so it keeps
 * its name.
 */
export function nameSentDraft(of: string, content: string): string {
  const key = sentKey(ownKey(of));
  const known = drafts.get()[key] as SentDraft | undefined;
  if (known?.content === content) return known.name;
  const name = crypto.randomUUID();
  drafts.set(({ [key]: _, ...others }) => withNewest(others, key, { name, content } satisfies SentDraft));
  return name;
}
