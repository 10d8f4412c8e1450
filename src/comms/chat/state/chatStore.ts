/**
 * What the chat screen shows. It outlives the screen: answers go on, and a text that was begun stays, while the
 * user looks at something else.
 */

import { createListeners } from "../../../lib/listeners.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import { getAccount } from "../../../services/account.ts";
import type { LocalModelServer } from "../../../services/localModels/index.ts";
import type { LibraryItem, LibraryKind } from "../library/client.ts";
import type { ChatPane, ChatRecord } from "../records/chatRecord.ts";
import { type ChatStorage, createChatStorage } from "../records/chatStorage.ts";

/** Names what is being written in a chat, or before one is open. */
export const chatDraft = (chatId?: string): string => (chatId ? `message in ${chatId}` : "chat message");

export interface CombinedAnswer {
  model: string;
  text: string;
  busy: boolean;
  error?: string;
}

export interface ChatState {
  /** Newest created first. */
  chats: readonly ChatRecord[];
  selectedId: string | null;
  items: readonly LibraryItem[];
  /** Why the library could not be read. */
  libraryError: string | null;
  /** Tab on which the library stands open. */
  drawer: LibraryKind | null;
  localServers: readonly LocalModelServer[];
  /** Answers under way, as "<pane id>:<node id>". While there are any, the screen is busy. */
  running: ReadonlySet<string>;
  combined: CombinedAnswer | null;
  /** One line about what went wrong. */
  notice: string | null;
}

export interface ChatStore {
  get(): ChatState;
  set(patch: Partial<ChatState>): void;
  subscribe(listener: () => void): () => void;
  /** Changes one chat; one that is gone stays gone. `soon`: others hear of it with the next few changes. */
  updateChat(id: string, change: (chat: ChatRecord) => ChatRecord, soon?: "soon"): void;
  updatePane(chatId: string, paneId: string, change: (pane: ChatPane) => ChatPane, soon?: "soon"): void;
  /** Runs work that Stop ends. */
  run<T>(key: string, work: (signal: AbortSignal) => Promise<T>): Promise<T>;
  stop(): void;
  /** Who signs in next sees nothing of what another person has asked here. */
  followSignIn(): void;
  /** Saves what is not saved yet, and forgets the rest. */
  dispose(): void;
}

const SAVE_DELAY_MS = 400;
/** A long answer never pauses, and must not be lost with the window. */
const LONGEST_UNSAVED_MS = 5000;
/** Four panes bring hundreds of pieces a second; the screen follows 25 times. */
const SOON_MS = 40;

const startState = (chats: readonly ChatRecord[]): ChatState => ({
  chats,
  selectedId: chats[0]?.id ?? null,
  items: [],
  libraryError: null,
  drawer: null,
  localServers: [],
  running: new Set(),
  combined: null,
  notice: null,
});

export function createChatStore(storage: ChatStorage = createChatStorage()): ChatStore {
  const listeners = createListeners();
  let writer = getAccount()?.email;
  /** Of other people who sign in here. */
  let others: readonly ChatRecord[] = [];
  const takeOwn = (all: readonly ChatRecord[]): ChatRecord[] => {
    const isOwn = (chat: ChatRecord) => !chat.writer || chat.writer === writer;
    others = all.filter((chat) => !isOwn(chat));
    return all.filter(isOwn).map((chat) => (chat.writer || !writer ? chat : { ...chat, writer }));
  };
  let state = startState(takeOwn(storage.load()));
  const handles = new Map<string, AbortController>();
  let tellTimer: ReturnType<typeof setTimeout> | undefined;
  let saveTimer: ReturnType<typeof setTimeout> | undefined;
  let unsavedSince = 0;

  function tell(): void {
    clearTimeout(tellTimer);
    tellTimer = undefined;
    listeners.notify();
  }
  function save(): void {
    if (!unsavedSince) return;
    clearTimeout(saveTimer);
    unsavedSince = 0;
    storage.save([...state.chats, ...others]).catch((error: unknown) => {
      const reason = messageOf(error);
      store.set({ notice: `Some chats couldn't be saved. ${reason}` });
    });
  }
  function saveSoon(): void {
    const now = Date.now();
    unsavedSince ||= now;
    clearTimeout(saveTimer);
    saveTimer = setTimeout(save, Math.min(SAVE_DELAY_MS, unsavedSince + LONGEST_UNSAVED_MS - now));
  }
  function change(patch: Partial<ChatState>, soon?: "soon"): void {
    const before = state;
    state = { ...state, ...patch };
    if (state.chats !== before.chats) saveSoon();
    if (soon) tellTimer ??= setTimeout(tell, SOON_MS);
    else tell();
  }
  const showRunning = () => change({ running: new Set(handles.keys()) });

  const store: ChatStore = {
    get: () => state,
    set: (patch) => change(patch),
    subscribe: listeners.add,
    updateChat(id, update, soon) {
      const place = state.chats.findIndex((chat) => chat.id === id);
      const chat = state.chats[place];
      const next = chat && update(chat);
      if (next && next !== chat) {
        change({ chats: state.chats.with(place, { ...next, updatedAt: Date.now() }) }, soon);
      }
    },
    updatePane(chatId, paneId, update, soon) {
      const updateOne = (chat: ChatRecord): ChatRecord => {
        const place = chat.panes.findIndex(({ id }) => id === paneId);
        const pane = chat.panes[place];
        const next = pane && update(pane);
        return next && next !== pane ? { ...chat, panes: chat.panes.with(place, next) } : chat;
      };
      store.updateChat(chatId, updateOne, soon);
    },
    async run(key, work) {
      const handle = new AbortController();
      handles.set(key, handle);
      showRunning();
      try {
        return await work(handle.signal);
      } finally {
        handles.delete(key);
        showRunning();
      }
    },
    stop() {
      for (const handle of [...handles.values()]) handle.abort();
    },
    followSignIn() {
      const now = getAccount()?.email;
      if (now === writer) return;
      store.stop();
      save();
      writer = now;
      state = startState(takeOwn(mergeChats(state.chats, others)));
      // Chats of an earlier version have their writer now.
      saveSoon();
      tell();
    },
    dispose() {
      store.stop();
      save();
      clearTimeout(tellTimer);
      globalThis.removeEventListener?.("pagehide", save);
    },
  };

  globalThis.addEventListener?.("pagehide", save);
  if (state.chats.length > 0) saveSoon();
  storage.loadOthers().then(
    (far) => far.length && change({ chats: takeOwn(mergeChats([...state.chats, ...others], far)) }),
    // A browser without a database: then the chats that found room are all there are.
    () => {},
  );
  return store;
}

/** A chat that was being moved when the window went away lies in both places. */
function mergeChats(near: readonly ChatRecord[], far: readonly ChatRecord[]): ChatRecord[] {
  const chats = new Map(near.map((chat) => [chat.id, chat]));
  for (const chat of far) {
    if ((chats.get(chat.id)?.updatedAt ?? 0) < chat.updatedAt) chats.set(chat.id, chat);
  }
  return [...chats.values()].sort((a, b) => b.createdAt - a.createdAt);
}

export const selectedChat = ({ chats, selectedId }: ChatState): ChatRecord | undefined =>
  chats.find(({ id }) => id === selectedId);
export const isBusy = ({ running }: ChatState): boolean => running.size > 0;
