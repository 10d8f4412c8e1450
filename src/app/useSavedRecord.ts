import { useRef, useState } from "react";
import { conflictIn } from "../services/controlPlane/client.ts";
import { useFailure } from "./useAction.ts";
import type { CloudQuery } from "./useCloudQuery.ts";

export interface SavedRecord<T> {
  /** With all changes, also those that aren't saved yet. */
  record: T | undefined;
  /** Why the last save failed; the changes stay. */
  error: string | null;
  /** `began` puts back what a field said when the user began to type in it, for others may have saved since. */
  change(update: (record: T) => T, began?: (record: T) => T): void;
}

/**
 * A record that is saved whole while several of its fields are being changed. Saves go out one after another and
 * hold all changes until then, so that none takes back another one.
 */
export function useSavedRecord<T>(
  { data: loaded, put }: Pick<CloudQuery<T>, "data" | "put">,
  /** `read`: what the changes began with, so that they can be joined with those of others. */
  save: (record: T, read: T) => Promise<T>,
): SavedRecord<T> {
  /** Undefined when all is saved. */
  const [changed, setChanged] = useState<T>();
  const [error, setError] = useState<string | null>(null);
  const fail = useFailure(setError);
  const latest = useRef<T>(undefined);
  const read = useRef<T>(undefined);
  const isSaving = useRef(false);
  const show = (record: T | undefined) => {
    latest.current = record;
    setChanged(record);
  };

  const saveAll = async () => {
    if (isSaving.current) return;
    isSaving.current = true;
    let sent: T | undefined;
    while (latest.current !== undefined && latest.current !== sent) {
      sent = latest.current;
      try {
        const saved = await save(sent, read.current ?? sent);
        setError(null);
        // What waits was begun before the answer, and knows nothing of what others did.
        read.current = sent;
        if (latest.current !== sent) continue;
        read.current = undefined;
        put(saved);
        show(undefined);
      } catch (reason) {
        fail(reason);
        const conflict = conflictIn<Partial<T>>(reason);
        if (!conflict || latest.current !== sent) continue;
        read.current = { ...sent, ...conflict.now };
        sent = { ...sent, ...conflict.yours };
        show(sent);
      }
    }
    isSaving.current = false;
  };
  const change = (update: (record: T) => T, began = (record: T) => record) => {
    const now = latest.current ?? loaded;
    if (now === undefined) return;
    read.current ??= loaded && began(loaded);
    show(update(now));
    void saveAll();
  };
  return { record: changed ?? loaded, error, change };
}
