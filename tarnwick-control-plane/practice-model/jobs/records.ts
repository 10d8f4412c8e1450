/*
 * Turns a question about records into a search without understanding it. Each quoted text is the
 * JSON of one type. The type that shares the most with the question wins, and its matching values
 * become the filter.
 */
import { ASK_SYSTEM, type DescribedType } from "../../manage/data/objects/ask.ts";
import type { QuotedText } from "../../models/quotedData.ts";
import { isSameWord, tellingWords } from "../../shared/searchWords.ts";
import { type ModuleJob, PRACTICE_LABEL } from "./modules.ts";

/** Finds the type by its name, and of its values those that stand in the question. */
function searchFor(question: string, data: readonly QuotedText[]): object {
  const asked = tellingWords(question);
  // Every telling word of the text must occur in the question. A text without such words never
  // counts as asked for.
  const isAsked = (text: string) => {
    const words = tellingWords(text);
    return words.length > 0 && words.every((word) => asked.some((other) => isSameWord(word, other)));
  };
  const searches = data.map(({ text }) => {
    const { type_id, name, properties } = JSON.parse(text) as DescribedType;
    const where = properties.flatMap(({ name: prop, values = [] }) =>
      values
        .filter((value) => isAsked(String(value)))
        .map((value) => ({ prop, op: "eq", value: String(value) })),
    );
    // The type's name weighs as much as ten matching values.
    return { type_id, where, hits: where.length + (isAsked(name) ? 10 : 0) };
  });
  // On a tie the earlier type stays. There must be at least one type, because reduce has no start
  // value and throws on an empty list.
  const best = searches.reduce((one, other) => (other.hits > one.hits ? other : one));
  const note =
    best.where.length > 0
      ? "Searched for the values that stand in the question."
      : "No known value stands in the question.";
  return { type_id: best.type_id, where: best.where, note: `${note} ${PRACTICE_LABEL}` };
}

export const recordJobs: readonly ModuleJob[] = [[ASK_SYSTEM, ({ prompt, data }) => searchFor(prompt, data)]];
