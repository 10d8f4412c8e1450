import type { Attachment, ParsedMail } from "mailparser";
import { createLimitedWork } from "../limitedWork.ts";

/** Up to here no mail takes long, and starting a thread would take longer. */
const SMALL = 200_000;

const parseApart = createLimitedWork<Uint8Array, ParsedMail>(new URL(import.meta.url), "parse", {
  limitMs: 30_000,
  tooMuch: "This message takes too long to read.",
});

export async function parse(source: Uint8Array): Promise<ParsedMail> {
  const mail = await readLetters(Buffer.from(source));
  if (mail.html && (mail.textConversionError || !mail.text?.trim())) mail.text = await readHtml(mail.html);
  return mail;
}

export const headerOf = (mail: ParsedMail, name: string): string[] =>
  mail.headerLines.filter(({ key }) => key === name).map(({ line }) => line.slice(name.length + 1).trim());

/** The mail server found that the sender isn't who the message says. */
export const isForged = (mail: ParsedMail): boolean =>
  headerOf(mail, "authentication-results").some((value) => /\bdmarc=fail\b/i.test(value));

export interface ShownPage {
  /** Its pictures are named "cid:0@page", "cid:1@page" and so on. */
  html: string;
  /** As "data:" addresses. */
  pictures: string[];
  isCut: boolean;
}

/** Machines and old programs often don't say which letters they write, or call them "us-ascii". */
async function readLetters(source: Buffer): Promise<ParsedMail> {
  const { simpleParser } = await import("mailparser");
  // Pictures stay beside the page: within it, they would end up in its text, and cut it short.
  // The parser's own text of a page joins the cells of its tables, and takes minutes for large ones: it makes none.
  const read = (bytes: Buffer, defaultTextCharset: string) =>
    simpleParser(bytes, { keepCidLinks: true, maxHtmlLengthToParse: 0, defaultTextCharset });
  const readAs = (letters: string) => {
    const renamed = source.toString("latin1").replace(/(charset\s*=\s*"?)us-ascii/gi, `$1${letters}`);
    return read(Buffer.from(renamed, "latin1"), letters);
  };
  const mail = await read(source, "utf-8");
  if (!isBroken(mail)) return mail;
  const [, named] = /<meta\b[^>]*\bcharset\s*=\s*["']?([\w-]+)/i.exec(mail.html || "") ?? [];
  const asNamed = named ? await readAs(named) : mail;
  return isBroken(asNamed) ? readAs("windows-1252") : asNamed;
}

const isBroken = ({ text, html }: ParsedMail) => `${text}${html}`.includes("\ufffd");

/** What a page holds within itself, mostly pictures. */
const EMBEDDED = /\bdata:[^,"'\s)>]{0,200};base64,[\w+/=\s]+/gi;

/** A photo from a telephone has some megabytes. */
const MAX_PICTURES = 20_000_000;

/**
 * The page, and beside it the pictures that it shows, as far as there is room. They don't count for the limit: to read
 * through the letters of a photo takes longer than any page may.
 */
export function shownPage(html: string, attachments: readonly Attachment[], limit: number): ShownPage {
  const embedded = new Map<string, string>();
  const page = html.replace(EMBEDDED, (data) => {
    const name = `${embedded.size}@embedded`;
    embedded.set(name, data);
    return `cid:${name}`;
  });
  const pictures: string[] = [];
  let room = MAX_PICTURES;
  let isCut = page.length > limit;
  const named = page.slice(0, limit).replace(/\bcid:([^"'\s)>]+)/gi, (link, name: string) => {
    const data = embedded.get(name);
    const picture = attachments.find(({ cid }) => cid === name || cid === safeDecode(name));
    if (!data && !picture?.contentType.startsWith("image/")) return link;
    const size = data?.length ?? picture?.content.length ?? 0;
    if (size > room) {
      isCut = true;
      return link;
    }
    room -= size;
    pictures.push(data ?? `data:${picture?.contentType};base64,${picture?.content.toString("base64")}`);
    return `cid:${pictures.length - 1}@page`;
  });
  return { html: named, pictures, isCut };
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
      limits: { maxDepth: 1000, maxInputLength: Number.POSITIVE_INFINITY },
      formatters: {
        cell(element, walk, builder) {
          walk(element.children, builder);
          builder.addInline(" ");
        },
      },
      selectors: [
        { selector: "img", format: "skip" },
        { selector: "td", format: "cell" },
        { selector: "th", format: "cell" },
        { selector: "tr", format: "block", options: { leadingLineBreaks: 1, trailingLineBreaks: 1 } },
      ],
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
