/** What the assistant does with a passage of a document. */
import { documentInText } from "../../src/lib/modelText.ts";
import type { Account } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import { askForText } from "../models/ask.ts";

/**
 * Ends each of the task texts below and goes out as part of the system text, apart from the
 * passage itself.
 */
const FORM = "Keep its language and its Markdown. Answer with the text alone, without a remark of your own.";

/**
 * The keys are also the list of permitted actions: `AssistAction` is derived from them and the
 * schema in routes.ts reads them at run time, so an entry added here can be requested at once.
 */
export const ASSIST_TASKS = {
  improve: `Improve the writing of a passage of a document without changing what it says. ${FORM}`,
  fix: `Correct the spelling and grammar of a passage of a document and change nothing else. ${FORM}`,
  shorten: `Make a passage of a document shorter and keep everything that matters. ${FORM}`,
  summarize: `Summarize a passage of a document in a few sentences. ${FORM}`,
  continue: `Write the next paragraph or two after a passage of a document, without repeating it. ${FORM}`,
} as const;
export type AssistAction = keyof typeof ASSIST_TASKS;

interface Passage {
  action: AssistAction;
  text: string;
  /** What else the person wants; may be empty. */
  instruction: string;
  signal: AbortSignal;
}

export async function assist(services: Services, account: Account, passage: Passage): Promise<string> {
  // The passage travels as titled data, apart from the prompt. An empty instruction is falsy, so
  // the stock sentence takes its place.
  const answer = await askForText(services, account, {
    system: ASSIST_TASKS[passage.action],
    prompt: passage.instruction || "Do this with the passage.",
    data: [{ title: "Passage", text: passage.text }],
    signal: passage.signal,
  });
  // The flag says whether the passage had a code fence itself.
  return documentInText(answer, passage.text.includes("```"));
}
