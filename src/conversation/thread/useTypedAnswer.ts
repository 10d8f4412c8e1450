import { useMemo } from "react";
import type { QuestionCard } from "../rows/types.ts";
import type { ThreadActions } from "../state/threadActions.ts";

/** While the agent waits with a question, what is typed into the message field is its answer. */
export function useTypedAnswer(
  question: QuestionCard | undefined,
  { resolveCard }: ThreadActions,
): ((text: string) => void) | undefined {
  const id = question?.id;
  const count = question?.prompts.length ?? 0;
  return useMemo(() => {
    if (id === undefined) return undefined;
    return (text) => {
      const answers = Array.from({ length: count }, () => ({ choice: -1, custom: text }));
      void resolveCard(id, { kind: "question", answers });
    };
  }, [id, count, resolveCard]);
}
