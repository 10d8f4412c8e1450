/** Uploaded files as text. */
import { decodeText } from "../../src/lib/decodeText.ts";
import { createLimitedWork } from "../../system/limitedWork.ts";
import { failure } from "../shared/errors.ts";

interface UploadedFile {
  name: string;
  bytes: Uint8Array;
}

/**
 * The work is found by this module's address and the string "textOf", so that function has to stay
 * exported under this name and take its whole input as one argument.
 */
const readApart = createLimitedWork<UploadedFile, string>(new URL(import.meta.url), "textOf", {
  limitMs: 30_000,
  tooMuch: "This file takes too long to read.",
});

/** Everybody would wait while a large one is decoded. */
const QUICK_BYTES = 1024 * 1024;

export async function readFileText(file: UploadedFile): Promise<string> {
  // A 3 KB page.html or a 2 MB notes.txt is read apart, a 3 KB notes.txt right here. Exactly 1 MB
  // still counts as quick.
  const isSlow = /\.(pdf|html?)$/i.test(file.name) || file.bytes.length > QUICK_BYTES;
  return (isSlow ? readApart : textOf)(file).catch((error: Error) => {
    throw failure(422, error.message);
  });
}

export async function textOf({ name, bytes }: UploadedFile): Promise<string> {
  if (/\.pdf$/i.test(name)) return readPdf(name, bytes);
  const text = decodeText(bytes);
  // Decoding also gives a string for binary data. A NUL character, which written text doesn't
  // hold, tells the two apart.
  if (text.includes("\0")) throw new Error(`“${name}” isn't a text file.`);
  return /\.html?$/i.test(name) ? readHtml(name, text) : text;
}

async function readPdf(name: string, bytes: Uint8Array): Promise<string> {
  const { getDocumentProxy } = await import("unpdf");
  const pages: string[] = [];
  try {
    const document = await getDocumentProxy(bytes);
    for (let number = 1; number <= document.numPages; number++) {
      const { items } = await (await document.getPage(number)).getTextContent();
      // Items without "str" mark structure and add nothing. Line ends come only from hasEOL, so
      // without it the last word of a line would run into the next.
      pages.push(items.map((item) => ("str" in item ? item.str + (item.hasEOL ? "\n" : "") : "")).join(""));
    }
    await document.loadingTask.destroy();
  } catch (error) {
    const isLocked = error instanceof Error && error.name === "PasswordException";
    throw new Error(`“${name}” ${isLocked ? "is protected by a password" : "can't be read as a PDF"}.`);
  }
  const text = pages.join("\n\n");
  // Three scanned pages join to "\n\n\n\n", which isn't empty. Only trimming shows that nothing
  // was read.
  if (!text.trim()) throw new Error(`“${name}” holds only pictures of its pages, no text.`);
  return text;
}

const HEADINGS = ["h1", "h2", "h3", "h4", "h5", "h6"];

async function readHtml(name: string, html: string): Promise<string> {
  const { htmlToText } = await import("html-to-text");
  try {
    return htmlToText(html, {
      wordwrap: false,
      selectors: [
        ...HEADINGS.map((selector) => ({ selector, options: { uppercase: false } })),
        { selector: "a", options: { ignoreHref: true } },
        ...["title", "nav", "img"].map((selector) => ({ selector, format: "skip" })),
      ],
    });
  } catch {
    throw new Error(`“${name}” is nested too deeply to be read.`);
  }
}
