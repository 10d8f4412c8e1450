/*
 * Brings a bare array, an `answers` array or a single `answer` string into one list.
 */
import type { QuestionAnswer } from "../../lib/sessionEvents.ts";

type Answers = (QuestionAnswer | undefined)[];

const isAnswer = (value: unknown): value is QuestionAnswer =>
  typeof (value as QuestionAnswer | null)?.choice === "number";

/** Services write answers in several forms. Undefined when nothing in it is an answer. */
export function normalizeQuestionAnswers(raw: unknown): Answers | undefined {
  const { answers, answer } = (raw ?? {}) as { answers?: unknown; answer?: unknown };
  const list = Array.isArray(raw) ? raw : answers;
  if (Array.isArray(list)) {
    // What is no answer becomes undefined instead of being dropped, so the others keep their
    // index.
    const kept = list.map((value: unknown) => (isAnswer(value) ? value : undefined));
    return kept.some(Boolean) ? kept : undefined;
  }
  // Free text picks no option, so `choice` is -1.
  return typeof answer === "string" && answer ? [{ choice: -1, custom: answer }] : undefined;
}
