import { useMemo } from "react";
import { typedAnswers } from "../../agents/session/answerText.ts";
import type { QuestionCard } from "../rows/types.ts";
import type { ThreadActions } from "../state/threadActions.ts";

/** While the agent waits with a question, what is typed into the message field is its answer. */
export function useTypedAnswer(
  question: QuestionCard | undefined,
  { resolveCard }: ThreadActions,
): ((text: string) => void) | undefined {
  const id = question?.id;
  const prompts = question?.prompts;
  return useMemo(() => {
    if (id === undefined || !prompts) return undefined;
    return (text) => {
      void resolveCard(id, { kind: "question", answers: typedAnswers(prompts, text) });
    };
  }, [id, prompts, resolveCard]);
}
