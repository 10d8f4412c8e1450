import type { QuestionAnswer, QuestionPrompt } from "../../lib/sessionEvents.ts";
import { getDraft, setDraft } from "../../services/drafts.ts";
import type { QuestionCard } from "../rows/types.ts";

/** How far the user has come with a card of several questions. */
export interface QuestionDraft {
  /** The question on show. */
  index: number;
  picks: readonly (QuestionAnswer | undefined)[];
  /** What stands in the fields, by question. */
  texts: Readonly<Record<number, string>>;
}

export const NO_ANSWERS: QuestionDraft = { index: 0, picks: [], texts: {} };
export const answersOf = (id: string): string => `answers to ${id}`;

/** The options are numbered, so a number that is typed is one of them, unless an option itself reads so. */
function optionMeant(prompt: QuestionPrompt | undefined, given: QuestionAnswer): QuestionAnswer {
  const typed = given.custom?.trim() ?? "";
  const labels = prompt?.options.map(({ label }) => label.trim()) ?? [];
  const choice = labels.includes(typed) ? labels.indexOf(typed) : Number(typed) - 1;
  return /^\d+$/.test(typed) && labels[choice] !== undefined ? { choice } : given;
}

/**
 * Answers the question on show and goes on to the next; after the last one it gives all answers. They come from the card
 * and from the message field, and stay until the card is settled.
 */
export function answerShown({ id, prompts }: QuestionCard, given: QuestionAnswer): QuestionAnswer[] | null {
  const { index, picks, texts } = getDraft<QuestionDraft>(answersOf(id)) ?? NO_ANSWERS;
  const pick = optionMeant(prompts[index], given);
  const next = prompts.map((_, i) => (i === index ? pick : picks[i]));
  const isLast = index >= prompts.length - 1;
  const now = { ...texts, [index]: pick.custom ?? "" };
  setDraft(answersOf(id), { index: isLast ? index : index + 1, picks: next, texts: now });
  return isLast ? next.map((known) => known ?? { choice: 0 }) : null;
}
