/*
 * Answers questions, reads wishes and writes courses by comparing words and matching patterns. The
 * table at the end pairs each system prompt with a function that takes the prompt, the quoted
 * texts or both. Answers and courses draw their sentences from those texts and cite them by
 * position, counted from 1, so the order of the texts must not change on the way. A wish is read
 * from the prompt alone and becomes an action, or "none" when no pattern fits.
 */
import type { QuotedText } from "../../models/quotedData.ts";
import { isSameWord, tellingWords } from "../../shared/searchWords.ts";
import { ANSWER_SYSTEM } from "../../varo/answers/answer.ts";
import { PROPOSAL_SYSTEM } from "../../varo/answers/proposals.ts";
import { COURSE_SYSTEM } from "../../varo/courses/writing.ts";
import { type ModuleJob, PRACTICE_LABEL } from "./modules.ts";

/**
 * Fragments with fewer than three telling words are dropped, which keeps short headings from being
 * quoted or asked about.
 */
const sentencesOf = (text: string): string[] =>
  text
    .split(/(?<=[.!?])\s+|\n+/)
    .map((sentence) => sentence.replace(/^[#>*\-\s]+/, "").trim())
    .filter((sentence) => tellingWords(sentence).length > 2);

const MOST_SENTENCES = 3;

/** The sentences that share most words with the question, each with its source. */
function quoteAnswer(question: string, data: readonly QuotedText[]): string {
  const asked = tellingWords(question);
  const sentences = data.flatMap(({ title, text }, index) =>
    sentencesOf(text).map((sentence) => {
      // The title counts for each sentence of its text, so a sentence can be found by a word that
      // only the title has.
      const words = tellingWords(`${title} ${sentence}`);
      const hits = asked.filter((word) => words.some((other) => isSameWord(word, other))).length;
      return { sentence, hits, mark: `[${index + 1}]` };
    }),
  );
  // The leading 0 covers the case without sentences, where Math.max alone would give -Infinity.
  const best = Math.max(0, ...sentences.map(({ hits }) => hits));
  if (best === 0) return "I couldn't find the answer in what you can open.";
  // Only sentences that tie for the best score are quoted, in the order of the texts.
  const found = sentences.filter(({ hits }) => hits === best).slice(0, MOST_SENTENCES);
  return found.map(({ sentence, mark }) => `${sentence} ${mark}`).join("\n");
}

/** "Ask Mia to write…" and "Post “…” in #general". */
function readWish(prompt: string): object {
  // The first paragraph says who or what is named, and the rest is the wish. Without a blank line
  // the wish is empty and the result is "none".
  const [named = "", ...rest] = prompt.split("\n\n");
  const wish = rest.join("\n\n");
  if (/#/.test(named) && /^\W*(please\s+)?(post|send|write|announce|share|tell)\b/i.test(wish)) {
    // Quoted words win over those after a colon; with neither, the text is "".
    const text = /[“"](.+)[”"]/s.exec(wish)?.[1] ?? /:\s+(.+)$/s.exec(wish)?.[1] ?? "";
    return { action: "post", text };
  }
  // In "Ask Mia to write the notes." the optional middle takes everything up to "to", which leaves
  // "write the notes" as the title once the full stop is cut.
  const task = /^\W*(?:please\s+)?(?:ask|tell|have|let|get|give|hand|assign)\b(?:.*?\bto\b)?\s*(.+)/is.exec(
    wish,
  );
  if (/ is in the team/.test(named) && task && !wish.trim().endsWith("?")) {
    return { action: "task", title: (task[1] ?? wish).replace(/[.!]\s*$/, "").slice(0, 100) };
  }
  return { action: "none" };
}

/** A lesson of each text, and questions that ask for a word of a sentence. */
function writeCourse(prompt: string, data: readonly QuotedText[]): object {
  const topic = prompt.replace(/^Topic: /, "");
  const texts = data.slice(0, 6).map(({ title, text }, index) => ({
    title: title.replace(/^\d+: /, ""),
    text,
    cites: [index + 1],
  }));
  const words = tellingWords(texts.map(({ text }) => text).join(" ")).filter((word) => word.length > 4);
  const quiz = texts.flatMap(({ text, cites }) =>
    sentencesOf(text)
      .slice(0, 2)
      .flatMap((sentence, place) => {
        const missing = tellingWords(sentence).sort((a, b) => b.length - a.length)[0] ?? "";
        // Words found in the sentence itself are no use as wrong options.
        const others = words.filter((word) => word !== missing && !sentence.toLowerCase().includes(word));
        const options = others.slice(place, place + 2);
        if (!missing || options.length === 0) return [];
        // Moves the right answer about: with two wrong options it comes first for a text's first
        // sentence and second for the next.
        const answer = place % (options.length + 1);
        options.splice(answer, 0, missing);
        const question = `Which word is missing? ${sentence.replace(new RegExp(missing, "i"), "…")}`;
        return [{ question, options, answer, explain: `The text says: ${sentence}`, cites }];
      }),
  );
  // Used when no sentence yields a question, so that the quiz is never empty.
  const fallback = {
    question: "What is this course about?",
    options: [topic, "Something else"],
    answer: 0,
    explain: "It is the topic of the course.",
    cites: [1],
  };
  return {
    title: topic.slice(0, 200),
    lessons: texts.map(({ title, text, cites }, index) => ({
      title,
      body: index === 0 ? `${text}\n\n${PRACTICE_LABEL}` : text,
      cites,
    })),
    quiz: quiz.length > 0 ? quiz.slice(0, 8) : [fallback],
  };
}

/** What VARO does without a model: it quotes, and writes nothing of its own. */
export const assistantJobs: readonly ModuleJob[] = [
  [ANSWER_SYSTEM, ({ prompt, data }) => quoteAnswer(prompt, data)],
  [PROPOSAL_SYSTEM, ({ prompt }) => readWish(prompt)],
  [COURSE_SYSTEM, ({ prompt, data }) => writeCourse(prompt, data)],
];
