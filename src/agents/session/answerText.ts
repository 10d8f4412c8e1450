import type { QuestionAnswer, QuestionPrompt } from "../../lib/sessionEvents.ts";

export function answerText({ options }: QuestionPrompt, answer: QuestionAnswer | undefined): string {
  if (!answer) return "—";
  if (answer.choice === -1) return answer.custom || "—";
  return options[answer.choice]?.label ?? answer.custom ?? `Option ${answer.choice + 1}`;
}

/** What somebody typed in place of choosing. */
export const typedAnswers = (prompts: readonly QuestionPrompt[], text: string): QuestionAnswer[] =>
  prompts.map(() => ({ choice: -1, custom: text }));

/** "Which database? Postgres": the answers as a message that stands on its own. */
export const answersAsMessage = (
  prompts: readonly QuestionPrompt[],
  answers: readonly QuestionAnswer[],
): string => prompts.map((prompt, i) => `${prompt.question} ${answerText(prompt, answers[i])}`).join("\n");
