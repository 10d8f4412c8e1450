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

/**
 * A stored record that is written anew as a whole. As long as nothing is changed here, it shows what others save.
 */
export function useRecordDraft<T extends object>(of: string, stored: T): RecordDraft<T> {
  // What was saved here stands until the record is loaded again.
  const [saved, setSaved] = useState<{ over: T; fields: T }>();
  const now = saved && sameValue(saved.over, stored) ? saved.fields : stored;
  const start: Written<T> = { fields: now, read: now };
  const [draft, write] = useDraft(of, start);
  return {
    fields: draft.fields,
    theirs: draft.theirs,
    change: (fields) =>
      write((written) => {
        const next = { ...written, fields: { ...written.fields, ...fields } };
        return sameValue(next.fields, next.read) ? start : next;
      }),
    async save(send) {
      try {
        const result = await send(draft.fields, draft.read);
        setSaved({ over: stored, fields: draft.fields });
        // Whoever writes on while it is being saved has begun the next change.
        const { fields } = getDraft<Written<T>>(of) ?? draft;
        const isSame = sameValue(fields, draft.fields);
        setDraft(of, isSame ? undefined : { fields, read: draft.fields });
        return result;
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
