/**
 * Where chats lie between two starts.
 *
 * The page's storage is small, and settings, the account and drafts live in it too. It holds the newest chats
 * up to a limit; the others lie in the browser's database, so that none is lost to the number of later ones.
 */
import { createStore, delMany, setMany, type UseStore, values } from "idb-keyval";
import { readStorage, writeStorage } from "../../../services/localStore.ts";
import type { ChatRecord } from "./chatRecord.ts";
import { readChat } from "./readChat.ts";

const KEY = "tarnwick.chats.v1";
/** Text that can't be read, for whoever can mend it. */
const DAMAGED_KEY = `${KEY}.damaged`;
const MAX_STORED_CHATS = 300;
/** Characters for all of them; tried with less when others have filled the storage. */
const ROOMS = [2_000_000, 400_000, 0];

export interface ChatStorage {
  /** What is there at once. */
  load(): ChatRecord[];
  /** The chats that found no room there. */
  loadOthers(): Promise<ChatRecord[]>;
  /** Rejects when some of them could not be kept. */
  save(chats: readonly ChatRecord[]): Promise<void>;
}

export function createChatStorage(): ChatStorage {
  let database: UseStore | undefined;
  const others = () => {
    database ??= createStore("tarnwick.chats", "chats");
    return database;
  };
  /** The records as they lie in the database. */
  const kept = new Map<string, ChatRecord>();
  let waiting: readonly ChatRecord[] | null = null;
  let saving: Promise<void> | null = null;

  const isMoved = (chat: ChatRecord) => kept.get(chat.id) === chat;

  async function keepOthers(chats: readonly ChatRecord[]): Promise<void> {
    const changed = chats.filter((chat) => !isMoved(chat));
    await setMany(
      changed.map((chat) => [chat.id, chat]),
      others(),
    );
    for (const chat of changed) kept.set(chat.id, chat);
  }

  async function dropOthersExcept(chats: readonly ChatRecord[]): Promise<void> {
    const ids = new Set(chats.map(({ id }) => id));
    const gone = [...kept.keys()].filter((id) => !ids.has(id));
    if (gone.length === 0) return;
    await delMany(gone, others());
    for (const id of gone) kept.delete(id);
  }

  async function saveAll(chats: readonly ChatRecord[]): Promise<void> {
    for (const room of ROOMS) {
      const { near, far } = divide(chats, room);
      let problem: unknown;
      // First where it goes to, then away from where it was: what fails in between leaves it twice, not never.
      // Most saves move nothing and are done at once, also while the window closes.
      if (!far.every(isMoved)) {
        await keepOthers(far).catch((error: unknown) => {
          problem = error;
        });
      }
      if (!writeStorage(KEY, `[${near.map(jsonOf).join(",")}]`)) continue;
      if (problem) throw problem;
      return dropOthersExcept(far);
    }
    throw new Error("This computer has no room for them.");
  }

  async function saveWaiting(): Promise<void> {
    while (waiting) {
      const chats = waiting;
      waiting = null;
      await saveAll(chats);
    }
  }

  return {
    load: loadChats,
    async loadOthers() {
      const stored = await values<unknown>(others());
      const chats = stored.map(readChat).filter((chat) => chat !== null);
      for (const chat of chats) kept.set(chat.id, chat);
      return chats;
    },
    save(chats) {
      waiting = chats;
      saving ??= saveWaiting().finally(() => {
        saving = null;
      });
      return saving;
    },
  };
}

export function loadChats(): ChatRecord[] {
  const text = readStorage(KEY);
  if (!text) return [];
  try {
    const stored = JSON.parse(text) as unknown[];
    return stored.map(readChat).filter((chat) => chat !== null);
  } catch {
    // The next save would write over it. There may be no room for it twice.
    writeStorage(KEY, null);
    writeStorage(DAMAGED_KEY, text);
    return [];
  }
}

/** Only the chat that changed is written anew, not all of them with every pause of an answer. */
const texts = new WeakMap<ChatRecord, string>();
function jsonOf(chat: ChatRecord): string {
  const text = texts.get(chat) ?? JSON.stringify(chat);
  texts.set(chat, text);
  return text;
}

function divide(chats: readonly ChatRecord[], room: number) {
  let left = room;
  const near: ChatRecord[] = [];
  const far: ChatRecord[] = [];
  for (const chat of chats) {
    const { length } = jsonOf(chat);
    const fits = near.length < MAX_STORED_CHATS && length <= left;
    if (fits) left -= length;
    (fits ? near : far).push(chat);
  }
  return { near, far };
}
