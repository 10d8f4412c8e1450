import { useRef, useState } from "react";
import { messageOf } from "../lib/messageOf.ts";

export interface Action {
  busy: boolean;
  /** Why the last one failed. */
  error: string | null;
  /** Does nothing while another one runs. Answers whether it worked. */
  run(work: () => Promise<unknown>): Promise<boolean>;
  /** The user has seen what went wrong. */
  forget(): void;
}

/** For forms and buttons that change something: one change at a time, and what went wrong. */
export function useAction(): Action {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const running = useRef(false);
  const run = async (work: () => Promise<unknown>) => {
    if (running.current) return false;
    running.current = true;
    setBusy(true);
    setError(null);
    try {
      await work();
      return true;
    } catch (reason) {
      setError(messageOf(reason));
      return false;
    } finally {
      running.current = false;
      setBusy(false);
    }
  };
  return { busy, error, run, forget: () => setError(null) };
}
