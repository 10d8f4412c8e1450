import { useEffect, useRef, useState } from "react";
import { plainFailure } from "../../lib/plainFailure.ts";
import type { WorkspaceFolder } from "../../services/workspace/index.ts";

/** What was found in one folder. */
interface FoundHits<T> {
  hits: readonly T[];
  /** There may be more. */
  isCut: boolean;
}

export interface SearchResults<T> extends FoundHits<T> {
  /** Why a folder could not be searched. */
  problem: string;
  isRunning: boolean;
  /** Somebody has searched. */
  isAnswered: boolean;
}

type SearchFolder<T> = (root: string, signal: AbortSignal) => Promise<FoundHits<T>>;

const NONE = { hits: [], isCut: false, problem: "", isRunning: false, isAnswered: false };

/** Searches all folders at once; the next search ends the last. */
export function useSearch<T>(folders: readonly WorkspaceFolder[]) {
  const [results, setResults] = useState<SearchResults<T>>(NONE);
  const running = useRef<AbortController>(undefined);
  // What was found in other folders than the open ones can't be opened.
  // biome-ignore lint/correctness/useExhaustiveDependencies: other folders make the results old
  useEffect(() => {
    setResults(NONE);
    return () => running.current?.abort();
  }, [folders]);

  const run = async (search: SearchFolder<T>) => {
    running.current?.abort();
    const own = new AbortController();
    running.current = own;
    setResults((last) => ({ ...last, isRunning: true }));
    const answers = await Promise.allSettled(folders.map(({ root }) => search(root, own.signal)));
    if (own.signal.aborted) return;
    const failed = answers.find((answer) => answer.status === "rejected");
    const found = answers.flatMap((answer) => (answer.status === "fulfilled" ? [answer.value] : []));
    setResults({
      hits: found.flatMap(({ hits }) => hits),
      isCut: found.some(({ isCut }) => isCut),
      problem: failed ? plainFailure(failed.reason) : "",
      isRunning: false,
      isAnswered: true,
    });
  };
  const clear = () => {
    running.current?.abort();
    setResults(NONE);
  };
  return { results, run, clear };
}
