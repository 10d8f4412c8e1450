/** The prompts that the user sent, for the arrow keys to recall: one list for each composer and workspace. */
import { getAccount } from "./account.ts";
import { type ImageAttachment, isImageAttachment } from "./images.ts";
import { readStorage, writeStorage } from "./localStore.ts";
import { PROMPT_HISTORY_PREFIX } from "./storageSpace.ts";
import { workspaceScopeKey } from "./workspace/viewState.ts";

export type PromptHistoryKind = "composer" | "followup";
export interface PromptHistoryEntry {
  text: string;
  images?: ImageAttachment[];
}

const MAX_ENTRIES = 50;
/** Earlier versions kept one list for all workspaces. */
const OLDER_KEYS = ["tw.composer.history", "tw.followup.history"];
let olderRemoved = false;

const sharedKey = (kind: PromptHistoryKind) => `${PROMPT_HISTORY_PREFIX}${kind}:${workspaceScopeKey()}`;

/** Each who signs in here has their own. What an earlier version kept for all goes to whoever is first to ask for it. */
function keyOf(kind: PromptHistoryKind): string {
  const shared = sharedKey(kind);
  const writer = getAccount()?.email;
  if (!writer) return shared;
  const own = `${shared} ${writer}`;
  const earlier = readStorage(shared);
  if (earlier !== null) {
    writeStorage(shared, null);
    if (readStorage(own) === null) writeStorage(own, earlier);
  }
  return own;
}

/** Oldest first. */
export function loadPromptHistory(kind: PromptHistoryKind): PromptHistoryEntry[] {
  if (!olderRemoved) for (const key of OLDER_KEYS) writeStorage(key, null);
  olderRemoved = true;
  try {
    return parsePromptHistory(JSON.parse(readStorage(keyOf(kind)) ?? "[]"));
  } catch {
    return [];
  }
}

export const savePromptHistory = (kind: PromptHistoryKind, entries: PromptHistoryEntry[]): void =>
  storePromptHistory(keyOf(kind), entries.slice(-MAX_ENTRIES));

/** Answers the new list; a prompt sent twice in a row counts once. */
export function pushPromptHistory(
  kind: PromptHistoryKind,
  entries: PromptHistoryEntry[],
  entry: PromptHistoryEntry,
): PromptHistoryEntry[] {
  const last = entries.at(-1);
  const repeated = last?.text === entry.text && (last.images?.length ?? 0) === (entry.images?.length ?? 0);
  const next = (repeated ? entries : [...entries, entry]).slice(-MAX_ENTRIES);
  savePromptHistory(kind, next);
  return next;
}

/** Without the images when there is no room for them. */
export function storePromptHistory(key: string, entries: PromptHistoryEntry[]): void {
  try {
    localStorage.setItem(key, JSON.stringify(entries));
  } catch {
    writeStorage(key, JSON.stringify(entries.map(({ text }) => ({ text }))));
  }
}

export function parsePromptHistory(value: unknown): PromptHistoryEntry[] {
  if (!Array.isArray(value)) return [];
  return value.flatMap((item: unknown) => {
    if (typeof item === "string") return { text: item };
    const { text, images } = (item ?? {}) as { text?: unknown; images?: unknown };
    if (typeof text !== "string") return [];
    const kept = Array.isArray(images) ? images.filter(isImageAttachment) : [];
    return kept.length ? { text, images: kept } : { text };
  });
}
