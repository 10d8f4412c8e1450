/** Web pages as text. */
import { cpFetch } from "../controlPlane/client.ts";
import { isDesktopApp } from "../desktopBridge.ts";
import { parseHtml } from "./parseHtml.ts";

const TIMEOUT_MS = 8000;
const MAX_TITLE = 300;
const MAX_PAGE_TEXT = 400_000;

/** A whole web address and nothing else. */
export const isHttpUrl = (text: string): boolean => /^https?:\/\/\S+$/i.test(text);

/** Through the shell where there is one, since most pages can't be read by another page. */
export async function fetchUrlText(url: string): Promise<string> {
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  const tooSlow = new Promise<never>((_, reject) =>
    signal.addEventListener("abort", () => reject(new Error(`fetch ${url} took too long`))),
  );
  const headers = isDesktopApp() ? { "user-agent": "Mozilla/5.0 (Tarnwick)" } : undefined;
  // The shell's fetch can't be aborted: its answer is then no longer waited for.
  const reply = await Promise.race([cpFetch(url, { headers, signal }), tooSlow]);
  if (!reply.ok) throw new Error(`fetch ${url} → ${reply.status}`);
  return reply.text();
}

const NOT_CONTENT = "script, style, noscript, svg, nav, header, footer, form";
const BLOCKS = "p, div, section, li, tr, td, th, pre, blockquote, dt, dd, h1, h2, h3, h4, h5, h6";

/** Pages without white space between their blocks would glue the words together. */
function textOfBlocks(main: Element): string {
  for (const lineBreak of main.querySelectorAll("br")) lineBreak.replaceWith("\n");
  const texts = main.ownerDocument.createTreeWalker(main, NodeFilter.SHOW_TEXT);
  const pieces = [" "];
  let last: Element | null | undefined;
  while (texts.nextNode()) {
    const { data, parentElement } = texts.currentNode as Text;
    const block = parentElement?.closest(BLOCKS);
    if (block !== last && !/^\s/.test(data) && !/\s$/.test(pieces.at(-1) ?? "")) pieces.push("\n");
    pieces.push(data);
    last = block;
  }
  return pieces.join("");
}

/** What a reader would read: the page's main part without menus and forms. */
function contentOf(page: Document, limit: number): string {
  for (const element of page.querySelectorAll(NOT_CONTENT)) element.remove();
  return textOfBlocks(page.querySelector("main, article") ?? page.body)
    .replace(/[ \t]+/g, " ")
    .replace(/\n\s*\n\s*\n/g, "\n\n")
    .trim()
    .slice(0, limit);
}

/** "" for a page that can't be read. */
export function htmlToText(html: string, limit = 4000): string {
  const page = parseHtml(html);
  return page ? contentOf(page, limit) : "";
}

/** A page to keep: its title and all of its text. */
export async function fetchPageText(url: string): Promise<{ title: string; text: string }> {
  if (!isHttpUrl(url)) throw new Error("Enter a full http(s) address.");
  const page = parseHtml(await fetchUrlText(url));
  if (!page) throw new Error("That page is too intricate to be read.");
  const title = page.querySelector("title")?.textContent?.trim() || url;
  return { title: title.slice(0, MAX_TITLE), text: contentOf(page, MAX_PAGE_TEXT) };
}
