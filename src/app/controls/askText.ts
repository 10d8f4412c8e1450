import { askTexts } from "../notices/notices.ts";

/** `SentTexts` for a single text. */
interface SentText {
  of: string;
  send(text: string): Promise<unknown>;
}

/**
 * Asks for one short text. Answers it without the blanks around it, or null when the user cancels. What the control
 * plane is to get belongs into `sent`: a caller who sends it afterwards can't bring it back.
 */
export async function askText(question: string, start = "", sent?: SentText): Promise<string | null> {
  const fields = [{ label: question, start, isOptional: true }];
  const answer = await askTexts(
    question,
    fields,
    sent && { of: sent.of, send: ([text = ""]) => sent.send(text) },
  );
  return answer?.[0] ?? null;
}
