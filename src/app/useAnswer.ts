import { useEffect, useRef, useState } from "react";
import { createLooks, type Looks } from "../services/looks.ts";
import { useLatest } from "./popup/dismiss.ts";

/**
 * The last answer to a question about something that may change at any time; undefined before the first one. Another
 * question is asked at once. The same one is asked again with other `news`: once at a time, and once more for all that
 * come meanwhile. What fails leaves the answer as it is.
 */
export function useAnswer<T>(
  question: readonly unknown[],
  news: readonly unknown[],
  ask: () => Promise<T>,
): T | undefined {
  const [answer, setAnswer] = useState<T>();
  const latest = useLatest(ask);
  const looks = useRef<Looks>(null);
  // Stands first: another question is asked once, though the news may be other ones too.
  useEffect(() => looks.current?.soon(), [...news]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the parts of the question are what `ask` uses
  useEffect(() => {
    let left = false;
    const current = createLooks(async () => {
      const found = await latest.current();
      if (!left) setAnswer(() => found);
    }, 0);
    looks.current = current;
    current.now().catch(() => {});
    return () => {
      left = true;
      current.stop();
    };
  }, [...question]);
  return answer;
}
