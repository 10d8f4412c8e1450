import { useCallback, useEffect, useRef, useState } from "react";
import { messageOf } from "../lib/messageOf.ts";
import { showError } from "./notices/notices.ts";
import { useLatest } from "./popup/dismiss.ts";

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

/** Shows why something failed: in its view, or, when the user has left that, above all others. */
export function useFailure(show: (text: string) => void): (reason: unknown) => void {
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);
  const latest = useLatest(show);
  return useCallback(
    (reason) => (isShown.current ? latest.current(messageOf(reason)) : showError(reason)),
    [latest],
  );
}

/** For forms and buttons that change something: one change at a time, and what went wrong. */
export function useAction(): Action {
  const [doing, setDoing] = useState<string | null>(null);
  const [error, setError] = useState<string | null>(null);
  const running = useRef(false);
  const fail = useFailure(setError);
  const run = useCallback(
    async (work: () => Promise<unknown>, name = "") => {
      if (running.current) return false;
      running.current = true;
      setDoing(name);
      setError(null);
      try {
        await work();
        return true;
      } catch (reason) {
        fail(reason);
        return false;
      } finally {
        running.current = false;
        setDoing(null);
      }
    },
    [fail],
  );
  return { busy: doing !== null, doing, error, run, forget: () => setError(null) };
}
