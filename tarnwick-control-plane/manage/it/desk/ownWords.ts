import EmailReplyParser from "email-reply-parser";
import { createLimitedWork } from "../../../../system/limitedWork.ts";

const MAX_LENGTH = 20_000;

/** Of thousands of empty lines, the parser would think for many seconds. */
const readApart = createLimitedWork<string, string>(new URL(import.meta.url), "withoutQuotation", {
  limitMs: 5000,
  tooMuch: "This mail takes too long to read.",
});

/** What somebody has written in answer to a mail, without the mail that is quoted below. */
export async function ownWords(text: string): Promise<string> {
  const written = text.slice(0, MAX_LENGTH);
  const own = await readApart(written).catch(() => "");
  return own.trim() || written.trim() || "(no text)";
}

export const withoutQuotation = (text: string): string => new EmailReplyParser().parseReply(text);
