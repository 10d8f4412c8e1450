import { useMemo } from "react";
import { answerShown } from "../cards/questionDraft.ts";
import type { QuestionCard } from "../rows/types.ts";
import type { ThreadActions } from "../state/threadActions.ts";

/** While the agent waits with a question, what is typed into the message field answers the one on show. */
export function useTypedAnswer(
  question: QuestionCard | undefined,
  { resolveCard }: ThreadActions,
): ((text: string) => void) | undefined {
  return useMemo(() => {
    if (!question) return undefined;
    return (text) => {
      const answers = answerShown(question, { choice: -1, custom: text });
      if (answers) void resolveCard(question.id, { kind: "question", answers });
    };
  }, [question, resolveCard]);
}
