import { type ParsedMail, simpleParser } from "mailparser";
import { createLimitedWork } from "../limitedWork.ts";

/** Up to here no mail takes long, and starting a thread would take longer. */
const SMALL = 200_000;

const parseApart = createLimitedWork<Uint8Array, ParsedMail>(new URL(import.meta.url), "parse", {
  limitMs: 30_000,
  tooMuch: "This message takes too long to read.",
});

export const parse = (source: Uint8Array): Promise<ParsedMail> => simpleParser(Buffer.from(source));

export async function parseMail(source: Buffer): Promise<ParsedMail> {
  if (source.length <= SMALL) return parse(source);
  const mail = await parseApart(source);
  // Between threads a buffer becomes plain bytes.
  for (const attachment of mail.attachments) attachment.content = Buffer.from(attachment.content);
  return mail;
}
