import { askTexts } from "../notices/notices.ts";

/** Asks for one short text. Answers it without the blanks around it, or null when the user cancels. */
export async function askText(question: string, start = ""): Promise<string | null> {
  const answer = await askTexts(question, [{ label: question, start, isOptional: true }]);
  return answer?.[0] ?? null;
}
