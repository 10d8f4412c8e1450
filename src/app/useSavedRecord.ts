import { useEffect, useRef, useState } from "react";
import { getAccount } from "../services/account.ts";
import { CloudError, conflictIn } from "../services/controlPlane/client.ts";
import { getDraft, setDraft } from "../services/drafts.ts";
import { useFailure } from "./useAction.ts";
import type { CloudQuery } from "./useCloudQuery.ts";
import { useDraft } from "./useDraft.ts";

export interface SavedRecord<T> {
  /** With all changes, also those that aren't saved yet. */
  record: T | undefined;
  /** Why the last save failed; the changes stay. */
  error: string | null;
  /** `began` puts back what a field said when the user began to type in it, for others may have saved since. */
  change(update: (record: T) => T, began?: (record: T) => T): void;
}

interface Unsaved<T> {
  record: T;
  /** What the changes began with, so that they can be joined with those of others. */
  read: T;
}

/** The record is gone, or isn't the user's to change: keeping the changes would only hide what it says. */
const isLost = (reason: unknown) => reason instanceof CloudError && [403, 404].includes(reason.status);

/**
 * A record that is saved whole while several of its fields are being changed. Saves go out one after another and
 * hold all changes until then, so that none takes back another one. What couldn't be saved is there again, and tried
 * again, when the page is. `of` names the record by an id that stays.
 */
export function useSavedRecord<T>(
  of: string,
  { data: loaded, put }: Pick<CloudQuery<T>, "data" | "put">,
  save: (record: T, read: T) => Promise<T>,
): SavedRecord<T> {
  const writer = getAccount()?.email;
  const [shown] = useDraft<Unsaved<T> | null>(of, null);
  const [error, setError] = useState<string | null>(null);
  const fail = useFailure(setError);
  const isSaving = useRef(false);
  const unsaved = () => getDraft<Unsaved<T>>(of, writer);
  const keep = (next?: Unsaved<T>) => setDraft(of, next, writer);

  const saveAll = async () => {
    if (isSaving.current) return;
    isSaving.current = true;
    let sent: T | undefined;
    for (let now = unsaved(); now && now.record !== sent; now = unsaved()) {
      sent = now.record;
      try {
        const saved = await save(sent, now.read);
        setError(null);
        const later = unsaved()?.record;
        if (later === undefined || later === sent) {
          put(saved);
          keep();
        } else {
          // What waits was begun before the answer, and knows nothing of what others did.
          keep({ record: later, read: sent });
        }
      } catch (reason) {
        fail(reason);
        if (isLost(reason)) keep();
        const conflict = conflictIn<Partial<T>>(reason);
        if (!conflict || unsaved()?.record !== sent) continue;
        const read = { ...sent, ...conflict.now };
        sent = { ...sent, ...conflict.yours };
        keep({ record: sent, read });
      }
    }
    isSaving.current = false;
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: only what was left behind, not what is changed from here
  useEffect(() => void saveAll(), [of, writer]);
  const change = (update: (record: T) => T, began = (record: T) => record) => {
    const now = unsaved() ?? (loaded !== undefined && { record: loaded, read: began(loaded) });
    if (!now) return;
    keep({ record: update(now.record), read: now.read });
    void saveAll();
  };
  return { record: shown?.record ?? loaded, error, change };
}
