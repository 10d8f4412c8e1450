/** Has the model write a course from the texts that everybody in the workspace may open. */
import { z } from "zod";
import type { Account } from "../../accounts/accounts.ts";
import type { Services } from "../../group.ts";
import { askForRecord } from "../../models/ask.ts";
import { everybodyIn } from "../../rights/items.ts";
import { type FoundText, findPassages } from "../../search/search.ts";
import { failure } from "../../shared/errors.ts";
import { numbered } from "../answers/answer.ts";

export const COURSE_SYSTEM = `Write a short training course about a topic, only from the numbered texts in the data and in their language: two to six lessons in plain text without Markdown, each of one to three paragraphs, and a quiz of three to eight questions about what the lessons say. Each question has three or four options, of which exactly one is right; "answer" is its place, counted from 0. "explain" says in a sentence why. "cites" names the texts that a lesson or an explanation comes from by their numbers.`;

/**
 * At least one number is required, but whether it names a passage isn't checked here;
 * `documentsOf` drops those that don't.
 */
const cites = z.array(z.int()).min(1);
/**
 * The limits are wider than what the prompt asks for, so seven lessons still pass while an answer
 * outside its options doesn't.
 */
const written = z.object({
  title: z.string().trim().min(1).max(200),
  lessons: z
    .array(z.object({ title: z.string().trim().min(1), body: z.string().trim().min(1), cites }))
    .min(1)
    .max(12),
  quiz: z
    .array(
      z
        .object({
          question: z.string().trim().min(1),
          options: z.array(z.string().trim().min(1)).min(2).max(6),
          answer: z.int().min(0),
          explain: z.string().trim(),
          cites,
        })
        .refine(({ options, answer }) => answer < options.length, "The answer is none of the options.")
        .refine(({ options }) => new Set(options).size === options.length, "Two options are the same."),
    )
    .min(1)
    .max(20),
});

/**
 * Has the shape of what the model wrote, but `cites` now holds the numbers of documents in
 * `sources`, no longer those of passages.
 */
export interface CourseText extends z.infer<typeof written> {
  sources: { n: number; title: string }[];
  /** Where they are. Earlier courses don't know it. */
  found?: FoundText[];
}

const MOST_PASSAGES = 12;

/**
 * Stores nothing: the caller adds the result, which checks once more that the texts are open.
 */
export async function writeCourse(
  services: Services,
  account: Account,
  topic: string,
  signal: AbortSignal,
): Promise<CourseText> {
  // Searched with the rights of everybody instead of the manager's, because the course will repeat
  // what is found.
  const found = await findPassages(services, everybodyIn(account.tenantId), topic, MOST_PASSAGES);
  // Messages are left out before the passages are numbered, so the model's numbers fit this
  // shorter list.
  const passages = found.passages.filter(({ source }) => source !== "messages");
  if (passages.length === 0) {
    throw failure(422, "There is nothing about this topic in what everyone in the workspace can open.");
  }
  const course = await askForRecord(services, account, {
    system: COURSE_SYSTEM,
    prompt: `Topic: ${topic}`,
    data: numbered(passages),
    schema: written,
    signal,
  });
  // A document counts once, however many of its passages were read.
  const documents = [...new Set(passages.map(({ source_id }) => source_id))];
  // Turns numbers of passages into numbers of documents. With passages 1 and 2 from one document
  // and 3 from another, [1, 2, 3] becomes [1, 2]. A number beyond the list is dropped, so the
  // result can be empty.
  const documentsOf = (numbers: readonly number[]) => [
    ...new Set(
      numbers.flatMap((n) =>
        passages[n - 1] ? [documents.indexOf(passages[n - 1]?.source_id ?? "") + 1] : [],
      ),
    ),
  ];
  // `sources` counts documents in the order of `documents`, which is what the rewritten `cites`
  // refer to. `found` has an entry for each passage, so a document may stand there more than once.
  return {
    title: course.title,
    lessons: course.lessons.map((lesson) => ({ ...lesson, cites: documentsOf(lesson.cites) })),
    quiz: course.quiz.map((question) => ({ ...question, cites: documentsOf(question.cites) })),
    sources: documents.map((id, index) => ({
      n: index + 1,
      title: passages.find(({ source_id }) => source_id === id)?.title ?? "",
    })),
    found: passages.map(({ source, source_id }) => ({ source, source_id })),
  };
}
