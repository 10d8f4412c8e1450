import { useCallback, useRef, useState } from "react";
import { messageOf } from "../lib/messageOf.ts";

export interface Action {
  busy: boolean;
  /** The name of what is being done, if it was given one. */
  doing: string | null;
  /** Why the last one failed. */
  error: string | null;
  /** Does nothing while another one runs. Answers whether it worked. */
  run(work: () => Promise<unknown>, name?: string): Promise<boolean>;
  /** The user has seen what went wrong. */
  forget(): void;
}

/** For forms and buttons that change something: one change at a time, and what went wrong. */
export function useAction(): Action {
  const [doing, setDoing] = useState<string | null>(null);
  const [error, setError] = useState<string | null>(null);
  const running = useRef(false);
  const run = useCallback(async (work: () => Promise<unknown>, name = "") => {
    if (running.current) return false;
    running.current = true;
    setDoing(name);
    setError(null);
    try {
      await work();
      return true;
    } catch (reason) {
      setError(messageOf(reason));
      return false;
    } finally {
      running.current = false;
      setDoing(null);
    }
  }, []);
  return { busy: doing !== null, doing, error, run, forget: () => setError(null) };
}
