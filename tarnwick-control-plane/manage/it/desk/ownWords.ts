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

export async function withoutQuotation(text: string): Promise<string> {
  const { default: EmailReplyParser } = await import("email-reply-parser");
  return new EmailReplyParser().parseReply(text);
}
