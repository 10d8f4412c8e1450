/*
 * Makes Ctrl+M a push-to-talk key for a given dictation and shows how long it has lasted. `start`
 * is both the sign that the key is held and the origin of the clock. `takeKeyDown` sets it;
 * letting go or calling `end` stops the dictation, while Escape cancels it.
 */
import { type KeyboardEvent, useEffect, useState } from "react";
import type { Dictation } from "../input/useDictation.ts";

const CLOCK_MS = 250;

export interface PushToTalk {
  /** "1:05"; null while nobody speaks. */
  time: string | null;
  /** Both answer whether the key was for it. */
  takeKeyDown(event: KeyboardEvent): boolean;
  takeKeyUp(event: KeyboardEvent): boolean;
  end(): void;
}

/** Listens for as long as Ctrl+M is held. */
export function usePushToTalk(dictation: Dictation): PushToTalk {
  const [start, setStart] = useState<number | null>(null);
  const [now, setNow] = useState(0);
  useEffect(() => {
    if (start === null) return;
    const clock = setInterval(() => setNow(Date.now()), CLOCK_MS);
    return () => clearInterval(clock);
  }, [start]);

  const end = () => {
    // Lets callers end at any time: a dictation that wasn't started by the key is not stopped from
    // here.
    if (start === null) return;
    setStart(null);
    dictation.stop();
  };
  // 65_400 ms become 65 seconds, shown as "1:05".
  const seconds = start === null ? 0 : Math.max(0, Math.floor((now - start) / 1000));
  return {
    time: start === null ? null : `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`,
    end,
    takeKeyDown: (event) => {
      if (event.ctrlKey && !event.metaKey && event.key.toLowerCase() === "m") {
        event.preventDefault();
        // A held key repeats. Those events are claimed but start nothing, nor does the key take
        // over a dictation that already listens.
        if (event.repeat || start !== null || dictation.listening || !dictation.supported) return true;
        setStart(Date.now());
        setNow(Date.now());
        dictation.start();
        return true;
      }
      if (event.key !== "Escape" || start === null) return false;
      event.preventDefault();
      setStart(null);
      dictation.cancel();
      return true;
    },
    takeKeyUp: (event) => {
      // Either key of the two ends it, whichever is let go first.
      if (start === null || (event.key !== "Control" && event.key.toLowerCase() !== "m")) return false;
      end();
      return true;
    },
  };
}
