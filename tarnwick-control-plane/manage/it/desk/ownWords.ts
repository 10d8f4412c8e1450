import EmailReplyParser from "email-reply-parser";

const MAX_LENGTH = 20_000;

/** What somebody has written in answer to a mail, without the mail that is quoted below. */
export function ownWords(text: string): string {
  const written = text.slice(0, MAX_LENGTH);
  return new EmailReplyParser().parseReply(written).trim() || written.trim() || "(no text)";
}
