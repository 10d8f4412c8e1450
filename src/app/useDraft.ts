import { type SetStateAction, useReducer } from "react";
import { getAccount } from "../services/account.ts";

const drafts = new Map<string, unknown>();

/**
 * What somebody has begun to write: it stays as long as the window lives, whatever is looked at meanwhile. Setting it
 * back to `initial` ends it. `of` names what it belongs to: "issue OPS-12".
 */
export function useDraft<T>(of: string, initial: T): [T, (next: SetStateAction<T>) => void] {
  const key = `${getAccount()?.email} ${of}`;
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  const read = () => (drafts.has(key) ? (drafts.get(key) as T) : initial);
  const write = (next: SetStateAction<T>) => {
    const value = typeof next === "function" ? (next as (now: T) => T)(read()) : next;
    if (value === initial) drafts.delete(key);
    else drafts.set(key, value);
    redraw();
  };
  return [read(), write];
}
