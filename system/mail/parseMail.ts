import type { Attachment, ParsedMail } from "mailparser";
import { createLimitedWork } from "../limitedWork.ts";

/** Up to here no mail takes long, and starting a thread would take longer. */
const SMALL = 200_000;

const parseApart = createLimitedWork<Uint8Array, ParsedMail>(new URL(import.meta.url), "parse", {
  limitMs: 30_000,
  tooMuch: "This message takes too long to read.",
});

export async function parse(source: Uint8Array): Promise<ParsedMail> {
  const { simpleParser } = await import("mailparser");
  // Pictures stay beside the page: within it, they would end up in its text, and cut it short.
  const mail = await simpleParser(Buffer.from(source), { keepCidLinks: true });
  // The parser makes text of a lone page only, not of one with files beside it.
  if (mail.html && !mail.text?.trim()) mail.text = await readHtml(mail.html);
  return mail;
}

/** A photo from a telephone has some megabytes. */
const MAX_PICTURES = 20_000_000;

/** The page with the pictures that came with it, as far as there is room. */
export function withPictures(
  html: string,
  attachments: readonly Attachment[],
): { html: string; isCut: boolean } {
  let room = MAX_PICTURES;
  let isCut = false;
  const filled = html.replace(/\bcid:([^"'\s)>]+)/gi, (link, name: string) => {
    const picture = attachments.find(({ cid }) => cid === name || cid === safeDecode(name));
    if (!picture?.contentType.startsWith("image/")) return link;
    if (picture.content.length > room) {
      isCut = true;
      return link;
    }
    room -= picture.content.length;
    return `data:${picture.contentType};base64,${picture.content.toString("base64")}`;
  });
  return { html: filled, isCut };
}

function safeDecode(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

async function readHtml(html: string): Promise<string> {
  const { htmlToText } = await import("html-to-text");
  try {
    return htmlToText(html, {
      wordwrap: false,
      limits: { maxDepth: 1000 },
      selectors: [{ selector: "img", format: "skip" }],
    });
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
