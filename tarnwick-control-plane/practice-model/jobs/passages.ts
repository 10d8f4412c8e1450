/*
 * Serves the writing tasks for a passage by rules alone. Two tasks tidy blanks and capitals, two
 * keep a share of the leading sentences, and one refuses with an error.
 */
import { ASSIST_TASKS } from "../../documents/assist.ts";
import { failure } from "../../shared/errors.ts";
import type { ModuleJob } from "./modules.ts";

const sentencesOf = (text: string) =>
  text.match(/(?<![^.!?\n])[^.!?\n]+(?:[.!?]+|$)/g)?.map((one) => one.trim()) ?? [text];
const firstOf = (text: string, share: number) => {
  // Rounding up keeps at least one sentence of a text that has one: five sentences leave three at
  // 0.5 and two at 0.25.
  const sentences = sentencesOf(text).filter(Boolean);
  return sentences.slice(0, Math.max(1, Math.ceil(sentences.length * share))).join(" ");
};

/** Blanks and capital letters: the faults that rules can find in any language. */
const tidy = (text: string) =>
  text
    .replace(/(\S)[ \t]{2,}/g, "$1 ")
    .replace(/ +([,.;:!?])/g, "$1")
    .replace(
      /(^|[.!?]\s+)(\p{Ll})/gu,
      (_all, before: string, letter: string) => before + letter.toUpperCase(),
    );

/** What the assistant does with a passage of a document. */
export const passageJobs: readonly ModuleJob[] = [
  [ASSIST_TASKS.improve, ({ data }) => tidy(data[0]?.text ?? "")],
  [ASSIST_TASKS.fix, ({ data }) => tidy(data[0]?.text ?? "")],
  [ASSIST_TASKS.shorten, ({ data }) => firstOf(data[0]?.text ?? "", 0.5)],
  [ASSIST_TASKS.summarize, ({ data }) => firstOf(data[0]?.text ?? "", 0.25)],
  [
    ASSIST_TASKS.continue,
    () => {
      // New text can't come from a rule, so this task ends in a failure instead of an answer.
      throw failure(
        503,
        "The practice model can't write by itself. Help › Documentation says how to connect a real one.",
      );
    },
  ],
];
