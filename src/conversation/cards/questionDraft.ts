import { createState } from "../../lib/createState.ts";
import type { QuestionAnswer } from "../../lib/sessionEvents.ts";
import type { QuestionCard } from "../rows/types.ts";

/** How far the user has come with a card of several questions. */
export interface QuestionDraft {
  /** The question on show. */
  index: number;
  picks: readonly (QuestionAnswer | undefined)[];
}

const NONE: QuestionDraft = { index: 0, picks: [] };

/** By the card's id: answers come from the card and from the message field. */
export const questionDrafts = createState<Record<string, QuestionDraft>>({});
export const draftOf = (id: string): QuestionDraft => questionDrafts.get()[id] ?? NONE;
export const showQuestion = (id: string, index: number): void =>
  questionDrafts.set({ [id]: { ...draftOf(id), index } });

/** Answers the question on show and goes on to the next; after the last one it gives all answers. */
export function answerShown({ id, prompts }: QuestionCard, pick: QuestionAnswer): QuestionAnswer[] | null {
  const { index, picks } = draftOf(id);
  const next = prompts.map((_, i) => (i === index ? pick : picks[i]));
  const isLast = index >= prompts.length - 1;
  questionDrafts.set({ [id]: { index: isLast ? index : index + 1, picks: next } });
  return isLast ? next.map((given) => given ?? { choice: 0 }) : null;
}
