/**
 * Small values that live in the page's storage.
 *
 * Nearly every preference, list and mark of the UI is one JSON value under one key, read on first use,
 * replaced whole and watched by views. A missing, unreadable or odd value counts as the default, and a
 * storage that refuses to write never fails the operation: the value then lives as long as the window.
 */
import { createListeners } from "../lib/listeners.ts";
import { dropPromptHistoryImages } from "./storageSpace.ts";

export interface LocalStore<T> {
  get(): T;
  /** Replaces the value and tells every listener. */
  set(next: T | ((current: T) => T)): void;
  /** For what must not end with the window: changes nothing, and answers false, where the storage has no room for it. */
  setSurely(next: T): boolean;
  /** Takes over what other windows have written, for a store that doesn't follow them. */
  refresh(): void;
  subscribe(listener: (value: T) => void): () => void;
}

export interface LocalStoreOptions<T> {
  key: string;
  /** Makes a value of what was stored (already parsed); null stands for nothing stored. */
  read(stored: unknown): T;
  /** Default: JSON. Plain texts such as "1" keep the form that they always had. */
  encode?(value: T): string | null;
  decode?(text: string): unknown;
  /** Dispatched on the window after every change, with the new value as its detail. */
  windowEvent?: string;
  /** Take over what other windows of the application write. Default: true. */
  followOtherWindows?: boolean;
  storage?: () => Storage;
}

export function readStorage(key: string, storage: () => Storage = () => localStorage): string | null {
  try {
    return storage().getItem(key);
  } catch {
    return null;
  }
}

/** Writes, or removes for null. Answers whether it worked. */
export function writeStorage(
  key: string,
  text: string | null,
  storage: () => Storage = () => localStorage,
): boolean {
  const write = () => {
    if (text === null) storage().removeItem(key);
    else storage().setItem(key, text);
    return true;
  };
  try {
    return write();
  } catch {
    try {
      return dropPromptHistoryImages(storage()) && write();
    } catch {
      return false;
    }
  }
}

export function createLocalStore<T>(options: LocalStoreOptions<T>): LocalStore<T> {
  const { key, read, storage, windowEvent } = options;
  const encode = options.encode ?? ((value: T) => JSON.stringify(value));
  const decode = options.decode ?? ((text: string) => JSON.parse(text) as unknown);
  const listeners = createListeners<T>();
  let current: { value: T } | null = null;

  const load = (text: string | null): T => {
    if (text === null) return read(null);
    try {
      return read(decode(text));
    } catch {
      return read(null);
    }
  };
  const notify = (value: T) => {
    listeners.notify(value);
    if (windowEvent && typeof window !== "undefined") {
      window.dispatchEvent(new CustomEvent(windowEvent, { detail: value }));
    }
  };

  if ((options.followOtherWindows ?? true) && typeof window !== "undefined") {
    window.addEventListener("storage", (event) => {
      if (event.key !== key && event.key !== null) return;
      current = { value: load(event.key === null ? null : event.newValue) };
      notify(current.value);
    });
  }

  const get = () => {
    current ??= { value: load(readStorage(key, storage)) };
    return current.value;
  };
  const take = (value: T) => {
    current = { value };
    notify(value);
  };
  return {
    get,
    set(next) {
      const value = typeof next === "function" ? (next as (current: T) => T)(get()) : next;
      writeStorage(key, encode(value), storage);
      take(value);
    },
    setSurely(next) {
      const isStored = writeStorage(key, encode(next), storage);
      if (isStored) take(next);
      return isStored;
    },
    refresh() {
      current = { value: load(readStorage(key, storage)) };
      notify(current.value);
    },
    subscribe: listeners.add,
  };
}
