/*
 * Builds the local stores for plain texts and for lists, whose readers turn a value of the wrong
 * shape into null or an empty list and drop list items that fail the check.
 */
import { createLocalStore, type LocalStore } from "../localStore.ts";

/** A text stored as it is, not as JSON. */
export const createTextStore = (key: string): LocalStore<string | null> =>
  createLocalStore({
    key,
    read: (stored) => (typeof stored === "string" ? stored : null),
    encode: (text) => text,
    decode: (text) => text,
  });

export const createListStore = <T>(key: string, isItem: (value: unknown) => value is T): LocalStore<T[]> =>
  createLocalStore({ key, read: (stored) => (Array.isArray(stored) ? stored.filter(isItem) : []) });
