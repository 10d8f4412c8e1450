/**
 * What was written into a document and couldn't be sent, on this computer until its next opening. Each open document
 * keeps its own, so that two windows don't replace each other's.
 */
import { decodeBase64, encodeBase64 } from "../../../lib/base64.ts";
import { getAccount } from "../../../services/account.ts";
import { readStorage, writeStorage } from "../../../services/localStore.ts";

export interface KeptChanges {
  /** What earlier windows have left. From now on it is kept by this one. */
  take(): Uint8Array[];
  /** Null: everything has arrived. */
  replace(update: Uint8Array | null): void;
}

export function keepChanges(docId: string): KeptChanges {
  const prefix = `tarnwick.doc.unsent.${getAccount()?.email ?? ""}.${docId}.`;
  const ownKey = prefix + crypto.randomUUID();
  let taken: string[] = [];
  const clear = (keys: string[]) => {
    for (const key of keys) writeStorage(key, null);
    taken = [];
  };
  return {
    take() {
      taken = Object.keys(localStorage).filter((key) => key.startsWith(prefix) && key !== ownKey);
      return taken.flatMap((key) => {
        const stored = readStorage(key);
        return stored ? [decodeBase64(stored)] : [];
      });
    },
    replace(update) {
      if (!update) clear([ownKey, ...taken]);
      else if (writeStorage(ownKey, encodeBase64(update))) clear(taken);
    },
  };
}
