import { type SetStateAction, useCallback, useState, useSyncExternalStore } from "react";
import { sameValue } from "../lib/sameValue.ts";
import { conflictIn } from "../services/controlPlane/client.ts";
import { getDraft, onDraftsChange, setDraft } from "../services/drafts.ts";

/**
 * What somebody has begun to write: it stays until it is sent or set back to `initial`. `of` names what it belongs to
 * by an id that stays: "issue it_5f0".
 */
export function useDraft<T>(of: string, initial: T): [T, (next: SetStateAction<T>) => void] {
  const written = useSyncExternalStore(
    onDraftsChange,
    useCallback(() => getDraft<T>(of), [of]),
  );
  const write = (next: SetStateAction<T>) => {
    const now = getDraft<T>(of) ?? initial;
    const value = typeof next === "function" ? (next as (now: T) => T)(now) : next;
    setDraft(of, sameValue(value, initial) ? undefined : value);
  };
  return [written ?? initial, write];
}

export interface RecordDraft<T> {
  /** As written so far, else as stored. */
  fields: T;
  /** What somebody else has saved while the same was being changed here. */
  theirs: Partial<T> | undefined;
  change(fields: Partial<T>): void;
  /**
   * Sends the fields with what they were based on, so that they can be joined with what others did meanwhile. Whoever
   * has changed the same gets to see the other's work with their own in it, and why nothing was saved.
   */
  save<Saved>(send: (fields: T, read: T) => Promise<Saved>): Promise<Saved>;
  /** Forgets what was written. */
  end(): void;
}

interface Written<T> {
  fields: T;
  read: T;
  theirs?: Partial<T>;
}

/** A stored record that is written anew as a whole. */
export function useRecordDraft<T extends object>(of: string, stored: T): RecordDraft<T> {
  // Somebody else may save while the form is open: the changes are based on what was shown.
  const [start] = useState<Written<T>>({ fields: stored, read: stored });
  const [draft, write] = useDraft(of, start);
  return {
    fields: draft.fields,
    theirs: draft.theirs,
    change: (fields) => write((now) => ({ ...now, fields: { ...now.fields, ...fields } })),
    async save(send) {
      try {
        const saved = await send(draft.fields, draft.read);
        setDraft(of, undefined);
        return saved;
      } catch (error) {
        const conflict = conflictIn<Partial<T>>(error);
        if (conflict)
          write(({ fields, read }) => ({
            fields: { ...fields, ...conflict.yours },
            read: { ...read, ...conflict.now },
            theirs: conflict.now,
          }));
        throw error;
      }
    },
    end: () => setDraft(of, undefined),
  };
}
