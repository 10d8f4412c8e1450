import { useSyncExternalStore } from "react";
import { messageOf } from "../../../lib/messageOf.ts";
import { detectLocalModels } from "../../../services/localModels/index.ts";
import { type LibraryKind, listLibraryItems } from "../library/client.ts";
import { type ChatState, type ChatStore, createChatStore } from "./chatStore.ts";

let store: ChatStore | undefined;

/** The window's one store; the chats are read when somebody first asks for them. */
export function chatStore(): ChatStore {
  store ??= createChatStore();
  store.followSignIn();
  return store;
}

/** A part of the state, followed while the component lives. It must be the same value while nothing changes. */
export function useChat<T>(select: (state: ChatState) => T): T {
  const { subscribe, get } = chatStore();
  return useSyncExternalStore(subscribe, () => select(get()));
}

export async function loadLibrary(): Promise<void> {
  const { set } = chatStore();
  try {
    set({ items: await listLibraryItems(), libraryError: null });
  } catch (error) {
    set({ libraryError: messageOf(error) });
  }
}

export async function findLocalServers(): Promise<void> {
  chatStore().set({ localServers: await detectLocalModels() });
}

export const openLibrary = (drawer: LibraryKind): void => chatStore().set({ drawer });
export const closeLibrary = (): void => chatStore().set({ drawer: null });
