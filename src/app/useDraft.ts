import { type SetStateAction, useCallback, useState, useSyncExternalStore } from "react";
import { sameValue } from "../lib/sameValue.ts";
import { askUnderName, conflictIn } from "../services/controlPlane/client.ts";
import { getDraft, nameSentDraft, onDraftsChange, setDraft } from "../services/drafts.ts";

/**
 * Runs what sends a draft, and asks for its change before it waits. What is sent again as it was, because a reload or an
 * outage hid the answer, arrives once. `work` ends the draft when it has arrived.
 */
export type SendDraft = <Result>(work: () => Result) => Result;

/**
 * What somebody has begun to write: it stays until it is sent or set back to `initial`. `of` names what it belongs to
 * by an id that stays: "issue it_5f0".
 */
export function useDraft<T>(of: string, initial: T): [T, (next: SetStateAction<T>) => void, SendDraft] {
  const written = useSyncExternalStore(
    onDraftsChange,
    useCallback(() => getDraft<T>(of), [of]),
  );
  const write = (next: SetStateAction<T>) => {
    const now = getDraft<T>(of) ?? initial;
    const value = typeof next === "function" ? (next as (now: T) => T)(now) : next;
    const isEnd = sameValue(value, initial);
    // A form ends its draft when it has arrived. What was written meanwhile is the next one.
    if (isEnd && typeof next !== "function" && !sameValue(now, written ?? initial)) return;
    setDraft(of, isEnd ? undefined : value);
  };
  const sendOnce: SendDraft = (work) => askUnderName((content) => nameSentDraft(of, content), work);
  return [written ?? initial, write, sendOnce];
}

export interface RecordDraft<T, Fields = T> {
  /** The fields as written so far, else as stored. */
  fields: Fields;
  /** What somebody else has saved while the same was being changed here. */
  theirs: Partial<T> | undefined;
  change(fields: Partial<Fields>): void;
  /**
   * Sends the record with what it was based on, so that it can be joined with what others did meanwhile. Whoever has
   * changed the same gets to see the other's work with their own in it, and why nothing was saved.
   */
  save<Saved>(send: (record: T, read: T) => Promise<Saved>): Promise<Saved>;
  /** Forgets what was written. */
  end(): void;
}

interface Written<T, Fields> {
  fields: Fields;
  read: T;
  theirs?: Partial<T>;
}

/** How a record stands in its form: a number as the text that is typed. */
export interface Typing<T, Fields> {
  write(record: T): Fields;
  /** Throws with what is wrong. */
  read(fields: Fields): T;
}
const AS_IT_IS: Typing<never, never> = { write: (record) => record, read: (fields) => fields };

/**
 * A stored record that is written anew as a whole. As long as nothing is changed here, it shows what others save.
 */
export function useRecordDraft<T extends object>(of: string, stored: T): RecordDraft<T>;
export function useRecordDraft<T extends object, Fields extends object>(
  of: string,
  stored: T,
  typing: Typing<T, Fields>,
): RecordDraft<T, Fields>;
export function useRecordDraft<T extends object, Fields extends object>(
  of: string,
  stored: T,
  typing: Typing<T, Fields> = AS_IT_IS as unknown as Typing<T, Fields>,
): RecordDraft<T, Fields> {
  // What was saved here stands until the record is loaded again.
  const [saved, setSaved] = useState<{ over: T; record: T }>();
  const isLoaded = saved && !sameValue(saved.over, stored);
  if (isLoaded) setSaved(undefined);
  const now = saved && !isLoaded ? saved.record : stored;
  const start: Written<T, Fields> = { fields: typing.write(now), read: now };
  const [draft, write, sendOnce] = useDraft(of, start);
  return {
    fields: draft.fields,
    theirs: draft.theirs,
    change: (fields) =>
      write((written) => {
        const next = { ...written, fields: { ...written.fields, ...fields } };
        return sameValue(next.fields, typing.write(next.read)) ? start : next;
      }),
    async save(send) {
      const record = typing.read(draft.fields);
      try {
        const result = await sendOnce(() => send(record, draft.read));
        setSaved({ over: stored, record });
        // Whoever writes on while it is being saved has begun the next change.
        const { fields } = getDraft<Written<T, Fields>>(of) ?? draft;
        setDraft(of, sameValue(fields, draft.fields) ? undefined : { fields, read: record });
        return result;
      } catch (error) {
        const conflict = conflictIn<Partial<T>>(error);
        if (conflict)
          write(({ read }) => ({
            fields: typing.write({ ...record, ...conflict.yours }),
            read: { ...read, ...conflict.now },
            theirs: conflict.now,
          }));
        throw error;
      }
    },
    end: () => setDraft(of, undefined),
  };
}
