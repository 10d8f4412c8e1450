import { htmlToText } from "html-to-text";
import { type ParsedMail, simpleParser } from "mailparser";
import { createLimitedWork } from "../limitedWork.ts";

/** Up to here no mail takes long, and starting a thread would take longer. */
const SMALL = 200_000;

const parseApart = createLimitedWork<Uint8Array, ParsedMail>(new URL(import.meta.url), "parse", {
  limitMs: 30_000,
  tooMuch: "This message takes too long to read.",
});

export async function parse(source: Uint8Array): Promise<ParsedMail> {
  const mail = await simpleParser(Buffer.from(source));
  // The parser makes text of a lone page only, not of one with files beside it.
  if (mail.html && !mail.text?.trim()) mail.text = readHtml(mail.html);
  return mail;
}

function readHtml(html: string): string {
  try {
    return htmlToText(html, { wordwrap: false, limits: { maxDepth: 1000 } });
  } catch {
    return "";
  }
}

export async function parseMail(source: Buffer): Promise<ParsedMail> {
  if (source.length <= SMALL) return parse(source);
  const mail = await parseApart(source);
  // Between threads a buffer becomes plain bytes.
  for (const attachment of mail.attachments) attachment.content = Buffer.from(attachment.content);
  return mail;
}
