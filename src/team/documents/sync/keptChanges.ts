/**
 * What was written into a document and couldn't be sent, on this computer until its next opening. Each open document
 * keeps its own, so that two windows don't replace each other's.
 */
import { createStore, del, delMany, getMany, keys, set, type UseStore } from "idb-keyval";
import { decodeBase64, encodeBase64 } from "../../../lib/base64.ts";
import { getAccount } from "../../../services/account.ts";
import { readStorage, writeStorage } from "../../../services/localStore.ts";
import { UNSENT_DOCS } from "./unsentDocs.ts";

export interface KeptChanges {
  /** What earlier windows have left. From now on it is kept by this one. */
  take(): Promise<Uint8Array[]>;
  /** Null: everything has arrived. */
  replace(update: Uint8Array | null): void;
}

let database: UseStore | undefined;
/** The page's storage is written at once, also while the window closes, but has no room for a pasted book. */
function roomy(): UseStore {
  database ??= createStore("tarnwick.documents", "unsent");
  return database;
}

const ownPrefix = () => `${UNSENT_DOCS}${getAccount()?.email ?? ""}.`;

/** Of whoever is signed in. */
export async function docsWithKeptChanges(): Promise<string[]> {
  const prefix = ownPrefix();
  const large = await keys(roomy()).catch(() => []);
  const kept = [...Object.keys(localStorage), ...large.map(String)].filter((key) => key.startsWith(prefix));
  return [...new Set(kept.map((key) => key.slice(prefix.length, key.lastIndexOf("."))))];
}

export function keepChanges(docId: string): KeptChanges {
  const prefix = `${ownPrefix()}${docId}.`;
  const ownKey = prefix + crypto.randomUUID();
  const isLeft = (key: IDBValidKey): key is string =>
    typeof key === "string" && key.startsWith(prefix) && key !== ownKey;
  let taken: string[] = [];
  let takenLarge: string[] = [];
  let isLarge = false;

  function forgetTaken(): void {
    for (const key of taken) writeStorage(key, null);
    if (takenLarge.length > 0) delMany(takenLarge, roomy()).catch(() => {});
    taken = [];
    takenLarge = [];
  }
  function forgetLarge(): void {
    if (isLarge) del(ownKey, roomy()).catch(() => {});
    isLarge = false;
  }

  return {
    async take() {
      taken = Object.keys(localStorage).filter(isLeft);
      const small = taken.flatMap((key) => readStorage(key) ?? []).map(decodeBase64);
      try {
        takenLarge = (await keys(roomy())).filter(isLeft);
        const large = await getMany<Uint8Array | undefined>(takenLarge, roomy());
        return [...small, ...large.filter((update) => update !== undefined)];
      } catch {
        return small;
      }
    },
    replace(update) {
      if (!update) {
        writeStorage(ownKey, null);
        forgetLarge();
        forgetTaken();
      } else if (writeStorage(ownKey, encodeBase64(update))) {
        forgetLarge();
        forgetTaken();
      } else {
        isLarge = true;
        // What was kept before is part of this.
        set(ownKey, update, roomy()).then(
          () => {
            writeStorage(ownKey, null);
            forgetTaken();
          },
          () => {},
        );
      }
    },
  };
}
