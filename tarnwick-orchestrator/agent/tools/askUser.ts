/*
 * Passes the model's one to five questions to `askQuestions`, waits, and returns each question
 * with its answer as one text. Questions and answers are paired by position alone.
 */
import { z } from "zod";
import { ASK_USER } from "../history.ts";
import { defineTool } from "../tool.ts";

export const askUserTool = defineTool({
  name: ASK_USER,
  access: "read",
  hasOwnView: true,
  description:
    "Asks the user and waits for the answers. Use it only when the answer changes what you do and nothing in the workspace tells it.",
  parameters: z.object({
    questions: z
      .array(
        z.object({
          question: z.string().min(1),
          options: z
            .array(z.object({ label: z.string().min(1), detail: z.string().optional() }))
            .default([])
            .describe("Likely answers; the user may also type one"),
        }),
      )
      .min(1)
      .max(5),
  }),
  async run({ questions }, { askQuestions }) {
    const answers = await askQuestions(
      questions.map(({ question, options }) => ({
        question,
        options: options.map(({ label, detail }) => ({ label, ...(detail && { detail }) })),
        allow_custom: true,
      })),
    );
    return questions
      .map(({ question, options }, index) => {
        const answer = answers[index];
        // Typed text wins over a chosen option. Without an answer or a choice the index becomes
        // -1, which finds no option, so the text ends as "(no answer)"; an empty typed text falls
        // through to the choice in the same way.
        const text = answer?.custom || options[answer?.choice ?? -1]?.label || "(no answer)";
        return `${question}\n→ ${text}`;
      })
      .join("\n\n");
  },
});
