import { useCallback, useEffect, useState } from "react";
import { messageOf } from "../../lib/messageOf.ts";
import { getWorkspaceRoot } from "../../services/workspace/index.ts";

export interface Analysis<T> {
  /** Undefined while a run goes on, and after one that failed. */
  model?: T;
  error?: string;
  again(): void;
}

/** What an analysis of the open folder has found, and a way to run it again. It must be the same function at each draw. */
export function useAnalysis<T>(analyze: (root: string) => Promise<T>, failure: string): Analysis<T> {
  const [result, setResult] = useState<Omit<Analysis<T>, "again">>({});
  const [run, setRun] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new run is asked for by its number
  useEffect(() => {
    let left = false;
    const finish = (next: Omit<Analysis<T>, "again">) => !left && setResult(next);
    setResult({});
    analyze(getWorkspaceRoot()).then(
      (model) => finish({ model }),
      (error: unknown) => finish({ error: messageOf(error) || failure }),
    );
    return () => {
      left = true;
    };
  }, [analyze, failure, run]);
  const again = useCallback(() => setRun((count) => count + 1), []);
  return { ...result, again };
}
