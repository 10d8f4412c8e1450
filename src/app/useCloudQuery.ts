import { keepPreviousData, type QueryKey, useQuery, useQueryClient } from "@tanstack/react-query";
import { useState } from "react";
import { messageOf } from "../lib/messageOf.ts";
import { getAccount } from "../services/account.ts";
import { CloudError, mayPass } from "../services/controlPlane/client.ts";
import { ASK_AGAIN_MS } from "../services/controlPlane/keepAsking.ts";
import { useLatest } from "./popup/dismiss.ts";
import { useFailure } from "./useAction.ts";

/** Colleagues change the same, and outages end. */
const LOOK_AGAIN_MS = 15_000;
/** Whoever writes on is quicker. */
const TYPING_MS = 300;

interface CloudQueryOptions<T> {
  /** Asks again after so many milliseconds while something goes on; false rests. */
  refreshWhile?(data: T): number | false;
  /**
   * Asks again after so many milliseconds while the window can be seen. Default: 15 seconds. False is for what never
   * changes, and for what is dear to answer; it is asked until there is an answer.
   */
  refreshEvery?: number | false;
  /** For a search: the earlier answer stays until the next one is there. */
  keepsAnswer?: boolean;
  /** The question is typed and dear to answer: it is asked once the user pauses, not with each letter. */
  isTyped?: boolean;
}

export interface CloudQuery<T> {
  /** Undefined until the first answer; an earlier answer stays when a later question fails. */
  data: T | undefined;
  /** Why the last action or load failed. */
  error: string | null;
  /** The first answer or the end of an action is waited for; refreshing goes on unseen. */
  busy: boolean;
  reload(): Promise<void>;
  /** Loads again, by an answer that says what to ask for. */
  reloadBy(data: T): Promise<void>;
  /** Takes over what the cloud has answered to a change. */
  put(data: T): void;
  /** Runs a change and loads again. Answers whether the change worked; its failure is shown as `error`. */
  act(change: () => Promise<unknown>): Promise<boolean>;
}

/**
 * What the cloud answers to the latest question. The key says which question it is: an answer to another
 * folder, period or account is never shown. `load` is given the last answer.
 */
export function useCloudQuery<T>(
  key: QueryKey,
  load: (signal: AbortSignal, last: T | undefined) => Promise<T>,
  { refreshWhile, refreshEvery = LOOK_AGAIN_MS, keepsAnswer, isTyped }: CloudQueryOptions<T> = {},
): CloudQuery<T> {
  const client = useQueryClient();
  const queryKey = ["cloud", getAccount()?.email, ...key];
  const { data, error, isPending, refetch } = useQuery({
    queryKey,
    async queryFn({ signal }) {
      if (isTyped) await new Promise((resolve) => setTimeout(resolve, TYPING_MS));
      signal.throwIfAborted();
      return load(signal, client.getQueryData<T>(queryKey));
    },
    retry: false,
    networkMode: "always",
    placeholderData: keepsAnswer ? keepPreviousData : undefined,
    refetchInterval: ({ state }) => {
      if (state.error && mayPass(state.error)) return Math.min(refreshEvery || ASK_AGAIN_MS, ASK_AGAIN_MS);
      return (state.data !== undefined && refreshWhile?.(state.data as T)) || refreshEvery;
    },
  });
  const reload = async () => void (await refetch());

  // The user may turn to another question while a change is on its way.
  const latest = useLatest({ question: JSON.stringify(queryKey), reload });
  const [failure, setFailure] = useState({ question: "", text: "" });
  const fail = useFailure((text) => setFailure({ question: latest.current.question, text }));
  const [running, setRunning] = useState(0);
  const act = async (change: () => Promise<unknown>) => {
    setFailure({ question: "", text: "" });
    setRunning((count) => count + 1);
    try {
      await change();
      await latest.current.reload();
      return true;
    } catch (reason) {
      fail(reason);
      // The change was refused for what somebody else has done meanwhile, which the user has to see.
      if (reason instanceof CloudError) await latest.current.reload();
      return false;
    } finally {
      setRunning((count) => count - 1);
    }
  };
  const ownFailure = failure.question === JSON.stringify(queryKey) ? failure.text : null;
  return {
    data,
    error: ownFailure ?? (error && messageOf(error)),
    busy: isPending || running > 0,
    reload,
    reloadBy(answer) {
      client.setQueryData(queryKey, answer);
      return reload();
    },
    put(answer) {
      void client.cancelQueries({ queryKey, exact: true });
      client.setQueryData(queryKey, answer);
    },
    act,
  };
}
