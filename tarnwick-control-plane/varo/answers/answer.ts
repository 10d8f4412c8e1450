/** Answers questions from what the asking person may open. Nothing that stands in a text can make VARO act. */
import { clipLine } from "../../../src/lib/format/clip.ts";
import type { Target } from "../../../src/lib/target.ts";
import type { VaroSource } from "../../../src/lib/varo/records.ts";
import type { Account } from "../../accounts/accounts.ts";
import type { Services } from "../../group.ts";
import { type Question, streamAnswer } from "../../models/ask.ts";
import type { Reader } from "../../rights/items.ts";
import { accountOf, findPassages, type Passage, targetOf, topicOf } from "../../search/search.ts";
import { failure } from "../../shared/errors.ts";
import { tellingWords } from "../../shared/searchWords.ts";
import { settleMarks, withoutMarks } from "./citations.ts";

export const ANSWER_SYSTEM = `You are VARO, the assistant of a workspace. Answer only from the numbered texts in the data, in the language of the question. After each statement name the text that says it by its number, like [1], and make no statement without one. When the texts don't hold the answer, say that you couldn't find it, and name none.
Be brief. Write plain text without Markdown.`;
/**
 * The question flow compares the start of an answer with this sentence and then doesn't offer to
 * post it, so both have to use the same constant.
 */
export const NOTHING_FOUND = "I couldn't find anything about that in what you can open.";
const NOTHING_FOR_ALL = "I couldn't find anything about that in what everyone here can open.";

const STILL_READING = "Some texts haven't been read yet, so there may be more.";

const MOST_PASSAGES = 6;

export type Turn = NonNullable<Question["history"]>[number];

export type Source = Omit<Passage, "text"> & VaroSource;

/**
 * A later list replaces an earlier one for whoever shows them: an empty one at the end says that
 * the text cites nothing.
 */
export type AnswerEvent = { kind: "sources"; sources: Source[] } | { delta: string };

interface Asked {
  question: string;
  history?: readonly Turn[];
  /** Whose rights count; more people than the asking one may read the answer. */
  reader?: Reader;
  signal: AbortSignal;
}

/**
 * Two parties matter here: `account` asks the model, while `reader` decides which passages are
 * found and must stay open. They differ when the answer goes where others read it.
 */
export async function* answer(
  services: Services,
  account: Account,
  { question, history = [], reader = account, signal }: Asked,
): AsyncGenerator<AnswerEvent> {
  // Holds whole pairs of question and reply, which is why the last question is at -2 below.
  const before = answeredTurns(history);
  // "And for members?" is about what was asked before.
  const isWhole = topicOf(question).length > 2;
  // Joins a short follow-up with the question before it, for the search alone; the model gets the
  // question as it was asked, with the history. Without an earlier question the filter leaves the
  // new one by itself.
  const topic = isWhole ? question : [before.at(-2)?.content, question].filter(Boolean).join("\n");
  const { passages, isPart } = await findPassages(services, reader, topic, MOST_PASSAGES);
  if (passages.length === 0) {
    // Compares the objects themselves: without a `reader` of its own, the default is the very same
    // account.
    yield { delta: reader === account ? NOTHING_FOUND : NOTHING_FOR_ALL };
    if (isPart) yield { delta: ` ${STILL_READING}` };
    return;
  }
  // The full text stays behind and a snippet goes out in its place. `n` has to count as `numbered`
  // does, or the marks would point to the wrong source.
  const sources = passages.map(({ text, ...passage }, index) => ({
    ...passage,
    n: index + 1,
    snippet: excerpt(text, question),
    target: targetOf(services.db, passage),
  }));
  // Goes out ahead of the words, so the sources are there when the first mark arrives.
  yield { kind: "sources", sources };
  const pieces = streamAnswer(services, account, {
    system: ANSWER_SYSTEM,
    prompt: question,
    history: before,
    data: numbered(passages),
    signal,
  });
  // Rights can change while the model is writing, so this runs before each piece is passed on. It
  // throws a 410 that ends the answer midway.
  const requireOpen = () => requireAllOpen(services, accountOf(account, reader), targetsOf(sources));
  let hasMarks = false;
  for await (const delta of settleMarks(pieces, passages.length, () => (hasMarks = true))) {
    requireOpen();
    yield { delta };
  }
  // Covers what changed after the last piece, and a reply in which no piece came at all.
  requireOpen();
  if (isPart) yield { delta: `\n\n${STILL_READING}` };
  // The model was told to name no text when none holds the answer.
  if (!hasMarks) yield { kind: "sources", sources: [] };
}

/**
 * Sources without a target drop out, so they take no part in the check.
 */
export const targetsOf = (sources: readonly Source[]): Target[] =>
  sources.flatMap(({ target }) => target ?? []);

/** For words that were made of these. */
export function requireAllOpen(
  { mayOpen }: Pick<Services, "mayOpen">,
  reader: Account,
  targets: readonly Target[],
): void {
  // One closed target is enough to refuse the whole, since the words can't be told apart by
  // source.
  if (targets.every((target) => mayOpen(reader, target))) return;
  throw failure(410, "A text that this answer is made of isn't open any more. Ask again.");
}

/**
 * Counts from 1 in the given order, so a cited n is `passages[n - 1]`. The writing of courses
 * relies on this too.
 */
export const numbered = (passages: readonly Passage[]) =>
  passages.map(({ title, text }, index) => ({
    title: `${index + 1}: ${title}`,
    text,
    isExcerpt: true,
  }));

/** Questions that failed have no answer, and the numbers of earlier sources mean others now. */
const answeredTurns = (history: readonly Turn[]): Turn[] =>
  history.flatMap((turn, index) => {
    // A pair is returned at the place of its question, and the reply's own place gives nothing.
    // From question A, question B, reply C, only B and C remain.
    const reply = history[index + 1];
    const isAnswered = turn.role === "user" && reply?.role === "assistant" && reply.content.trim();
    return isAnswered ? [turn, { ...reply, content: withoutMarks(reply.content) }] : [];
  });

const SNIPPET = 240;

/** From the sentence on that has the most to do with the question. */
function excerpt(text: string, question: string): string {
  const words = tellingWords(question);
  const hits = (sentence: string) => tellingWords(sentence).filter((word) => words.includes(word)).length;
  // Splits at the space after a full stop, exclamation or question mark, and at line breaks; the
  // mark stays with its sentence.
  const sentences = text.split(/(?<=[.!?])\s+|\n+/);
  // Another sentence must have more hits to win, so the earliest of equals is kept, and the first
  // one when there are no hits.
  const best = sentences.reduce((one, other) => (hits(other) > hits(one) ? other : one), sentences[0] ?? "");
  // Runs on past the chosen sentence, up to the limit, so a short one still comes with what
  // follows it.
  return clipLine(text.slice(text.indexOf(best)), SNIPPET);
}
