import { createContext, useContext } from "react";
import type { CardDecision } from "../../lib/orchestratorApi.ts";

/** What rows can ask for. The value stays the same while a thread is shown, so that no row is drawn again for it. */
export interface ThreadActions {
  openFile(path: string): void;
  /** Throws the words of a hook that keeps from the agent what the user has written. */
  check(text: string): Promise<void>;
  /** Asks the agent to change what it did to a file. */
  sendFeedback?(path: string, text: string): Promise<void>;
  /** Answers whether the agent got the decision. */
  resolveCard(cardId: string, decision: CardDecision): Promise<boolean>;
}

export const ThreadActionsContext = createContext<ThreadActions | null>(null);

export function useThreadActions(): ThreadActions {
  const actions = useContext(ThreadActionsContext);
  if (!actions) throw new Error("Rows are drawn inside a thread.");
  return actions;
}
