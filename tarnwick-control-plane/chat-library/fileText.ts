/** Uploaded files as text. */
import { setImmediate } from "node:timers/promises";
import { htmlToText } from "html-to-text";
import { getDocumentProxy } from "unpdf";
import { failure } from "../shared/errors.ts";

export async function readFileText(file: File): Promise<string> {
  const bytes = new Uint8Array(await file.arrayBuffer());
  if (/\.pdf$/i.test(file.name)) return readPdf(file.name, bytes);
  const text = decode(file.name, bytes);
  return /\.html?$/i.test(file.name) ? readHtml(text) : text;
}

async function readPdf(name: string, bytes: Uint8Array): Promise<string> {
  const pages: string[] = [];
  try {
    const document = await getDocumentProxy(bytes);
    for (let number = 1; number <= document.numPages; number++) {
      const { items } = await (await document.getPage(number)).getTextContent();
      pages.push(items.map((item) => ("str" in item ? item.str + (item.hasEOL ? "\n" : "") : "")).join(""));
      // Others are served between two pages.
      await setImmediate();
    }
    await document.loadingTask.destroy();
  } catch (error) {
    const isLocked = error instanceof Error && error.name === "PasswordException";
    throw failure(422, `“${name}” ${isLocked ? "is protected by a password" : "can't be read as a PDF"}.`);
  }
  const text = pages.join("\n\n");
  if (!text.trim()) throw failure(422, `“${name}” holds only pictures of its pages, no text.`);
  return text;
}

const HEADINGS = ["h1", "h2", "h3", "h4", "h5", "h6"];

const readHtml = (html: string) =>
  htmlToText(html, {
    wordwrap: false,
    selectors: [
      ...HEADINGS.map((selector) => ({ selector, options: { uppercase: false } })),
      { selector: "a", options: { ignoreHref: true } },
      ...["title", "nav", "img"].map((selector) => ({ selector, format: "skip" })),
    ],
  });

/** Notepad and spreadsheets still write UTF-16, and old files the alphabet of their system. */
function decode(name: string, bytes: Uint8Array): string {
  const [first, second] = bytes;
  if (first === 0xff && second === 0xfe) return new TextDecoder("utf-16le").decode(bytes);
  if (first === 0xfe && second === 0xff) return new TextDecoder("utf-16be").decode(bytes);
  if (bytes.includes(0)) throw failure(422, `“${name}” isn't a text file.`);
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder("windows-1252").decode(bytes);
  }
}
