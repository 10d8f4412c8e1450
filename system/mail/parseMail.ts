import { isUtf8 } from "node:buffer";
import type { Attachment, ParsedMail } from "mailparser";
import { createLimitedWork } from "../limitedWork.ts";

/** Up to here no mail takes long, and starting a thread would take longer. */
const SMALL = 200_000;

const parseApart = createLimitedWork<Uint8Array, ParsedMail>(new URL(import.meta.url), "parse", {
  limitMs: 30_000,
  tooMuch: "This message takes too long to read.",
});

export async function parse(source: Uint8Array): Promise<ParsedMail> {
  const mail = await readParts(withReadableHead(Buffer.from(source)));
  const words = wordsIn(mail.text);
  const isMissing = Boolean(mail.textConversionError) || words === 0;
  if (!mail.html || (!isMissing && words >= NOTE)) return mail;
  const shown = await readHtml(mail.html);
  if (isMissing || wordsIn(shown) > 5 * words) mail.text = shown;
  return mail;
}

/** Beside a page, some senders only write that it can't be shown, in fewer words. An answer would quote that. */
const NOTE = 50;
const wordsIn = (text = ""): number => text.match(/\S+/g)?.length ?? 0;

export const headerOf = (mail: ParsedMail, name: string): string[] =>
  mail.headerLines.filter(({ key }) => key === name).map(({ line }) => line.slice(name.length + 1).trim());

/** The mail server found that the sender isn't who the message says. */
export const isForged = (mail: ParsedMail): boolean =>
  headerOf(mail, "authentication-results").some((value) => /\bdmarc=fail\b/i.test(value));

export interface ShownPage {
  /** The page; its pictures are named "cid:0@page", "cid:1@page" and so on. */
  html: string;
  /** Pictures as "data:" addresses. Those that the page doesn't name belong below it. */
  pictures: string[];
  isCut: boolean;
}

/** Old programs write names and subjects in letters that nothing declares. One broken letter doesn't make others theirs. */
function withReadableHead(source: Buffer): Buffer {
  const head = source.subarray(0, Math.max(0, source.indexOf("\r\n\r\n")));
  if (isUtf8(head)) return source;
  const lines = head.toString("latin1").split("\n");
  const readable = lines.map((line) => {
    const bytes = Buffer.from(line, "latin1");
    const text = bytes.toString();
    return /[^\p{ASCII}\ufffd]/u.test(text) ? text : new TextDecoder("windows-1252").decode(bytes);
  });
  return Buffer.concat([Buffer.from(readable.join("\n")), source.subarray(head.length)]);
}

/** A mail whose head or parts are labelled wrongly would look empty. */
async function readParts(source: Buffer): Promise<ParsedMail> {
  const mail = await readLetters(source);
  if (mail.html || wordsIn(mail.text) > 0) return mail;
  const given = source.toString("latin1");
  const labelled = mail.attachments.length > 0 ? withTextTypes(given) : withBoundary(given);
  return labelled === given ? mail : readLetters(Buffer.from(labelled, "latin1"));
}

/** Scripts write "text/html charset=utf-8" or only "text", and others a kind of text that is unknown here. */
const withTextTypes = (source: string): string =>
  source.replace(
    /^(content-type:[ \t]*(?:\r?\n[ \t]+)?)((?:text|html|plain)\b[^\r\n;]*)/gim,
    (_all, name: string, type: string) => {
      const [letters] = /\bcharset=.*/i.exec(type) ?? [];
      return `${name}text/${/html/i.test(type) ? "html" : "plain"}${letters ? `; ${letters}` : ""}`;
    },
  );

/** Some programs name no boundary between a mail's parts, or not the one that they use. */
function withBoundary(source: string): string {
  const [head = "", ...rest] = source.split(/(\r?\n\r?\n)/);
  const body = rest.join("");
  // People also draw lines, as above the mail that they answer. Parts say what they are, or the last one ends like this.
  const [, boundary] =
    /^--(\S[^\r\n"]*?)[ \t]*\r?\n(?=content-[\w-]+:|[\s\S]*^--\1--[ \t]*\r?$)/im.exec(body) ?? [];
  const named = head.replace(/^(content-type:\s*multipart\/[\w-]+).*(?:\r?\n[ \t].*)*/im, (_all, type) =>
    boundary ? `${type}; boundary="${boundary}"` : "Content-Type: text/plain",
  );
  return named + body;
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

/** Between quotes it may hold anything else, as "cid:Logo (1).png". */
const PICTURE_NAME = /\bcid:(?:(?<=(["'])\s*cid:)(.+?)(?=\1)|([^"'\s)>]+))/gi;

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
  /** Answers its name in the page, or nothing when there is no room for it. */
  const take = (size: number, address: () => string) => {
    if (size > room) {
      isCut = true;
      return null;
    }
    room -= size;
    pictures.push(address());
    return `cid:${pictures.length - 1}@page`;
  };
  const takeFile = ({ contentType, content }: Attachment) =>
    take(content.length, () => `data:${contentType};base64,${content.toString("base64")}`);

  const placed = new Set<Attachment>();
  const named = page.slice(0, limit).replace(PICTURE_NAME, (link, _quote, quoted?: string, bare?: string) => {
    const name = (quoted ?? bare ?? "").trim().replaceAll("&amp;", "&");
    const data = embedded.get(name);
    if (data) return take(data.length, () => data) ?? link;
    const picture = attachments.find(({ cid }) => cid === name || cid === safeDecode(name));
    if (!picture || !isPicture(picture)) return link;
    placed.add(picture);
    return takeFile(picture) ?? link;
  });
  for (const file of attachments)
    if (isPicture(file) && isAmongTexts(file) && !placed.has(file)) takeFile(file);
  return { html: named, pictures, isCut };
}

const isPicture = ({ contentType }: Attachment) => /^image\/[\w.+-]+$/.test(contentType);

/** Telephones send photos between the lines of a text, without a page that names them. */
const isAmongTexts = ({ contentDisposition, related }: Attachment) =>
  contentDisposition === "inline" && !related;

function safeDecode(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** Beside those that the converter knows. Words and amounts within them would run into each other. */
const OWN_LINES = ["address", "center", "dd", "dt", "figcaption", "figure", "li", "summary", "tr"];

async function readHtml(html: string): Promise<string> {
  const { htmlToText } = await import("html-to-text");
  try {
    return htmlToText(html, {
      wordwrap: false,
      // Of a mail that mixes pages with plain parts, the plain ones stand beside the body.
      baseElements: { selectors: [] },
      limits: { maxDepth: 1000, maxInputLength: Number.POSITIVE_INFINITY },
      formatters: {
        cell(element, walk, builder) {
          walk(element.children, builder);
          builder.addInline(" ");
        },
      },
      selectors: [
        { selector: "img", format: "skip" },
        { selector: "title", format: "skip" },
        // In capitals, a code or a password would be another one.
        ...["h1", "h2", "h3", "h4", "h5", "h6"].map((selector) => ({
          selector,
          options: { uppercase: false },
        })),
        // Most programs make links of the addresses that somebody typed.
        { selector: "a", options: { hideLinkHrefIfSameAsText: true } },
        { selector: "td", format: "cell" },
        { selector: "th", format: "cell" },
        ...OWN_LINES.map((selector) => ({
          selector,
          format: "block",
          options: { leadingLineBreaks: 1, trailingLineBreaks: 1 },
        })),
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
