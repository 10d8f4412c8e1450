/**
 * A message's HTML, as hostile as its sender may be. The cleaned document has no scripts, forms or links of
 * its own choosing; the frame allows none either, and the document's policy loads nothing from elsewhere.
 */
import DOMPurify from "dompurify";
import { useMemo, useState } from "react";
import { parseHtml } from "../../../services/web/parseHtml.ts";

interface MailHtmlDocumentProps {
  html: string;
  pictures: readonly string[];
  /** Shown instead of a document that is too intricate. */
  text: string;
}

export function MailHtmlDocument({ html, pictures, text }: MailHtmlDocumentProps) {
  const [remoteImages, setRemoteImages] = useState(false);
  const clean = useMemo(() => cleanDocument(html), [html]);
  const page = useMemo(
    () => clean && withPictures(framedDocument(clean, remoteImages), pictures),
    [clean, remoteImages, pictures],
  );
  if (!clean || !page) {
    return (
      <>
        <p className="mail-blocked">This message is too intricate to be shown with its formatting.</p>
        <pre className="mail-plain selectable">{text}</pre>
      </>
    );
  }
  return (
    <>
      {!remoteImages && hasRemoteImages(clean) && (
        <p className="mail-blocked">
          Remote images are blocked so the sender can't see when you open this.{" "}
          <button type="button" onClick={() => setRemoteImages(true)}>
            Show images
          </button>
        </p>
      )}
      <iframe
        className="mail-frame theme-light"
        title="Message body"
        sandbox="allow-popups allow-popups-to-escape-sandbox"
        srcDoc={page}
      />
    </>
  );
}

const FORM_TAGS = ["form", "input", "button", "select", "option", "textarea", "fieldset"];

const STYLE = `
  :root { color-scheme: light; scrollbar-width: thin }
  body { margin: 12px; color: #1f2328; background: #fff; font: 14px/1.5 system-ui, sans-serif; overflow-wrap: break-word }
  table { max-width: 100% }
  img { max-width: 100%; object-fit: contain }`;

export function cleanDocument(html: string): Document | null {
  const given = parseHtml(html);
  if (!given) return null;
  const clean = DOMPurify.sanitize(given.documentElement, { WHOLE_DOCUMENT: true, FORBID_TAGS: FORM_TAGS });
  const page = parseHtml(clean);
  // Within a drawing, a link opens in the frame, and no host can stand beside it.
  for (const link of page?.querySelectorAll("svg a") ?? []) link.replaceWith(...link.childNodes);
  for (const link of page?.querySelectorAll("a, area") ?? []) {
    openOutside(link);
    nameTrueHost(link);
  }
  for (const image of page?.images ?? []) keepProportions(image);
  if (page) breakLongWords(page);
  return page;
}

export const hasRemoteImages = (clean: Document): boolean =>
  [...clean.images].some((image) => /^\s*https?:/i.test(image.getAttribute("src") ?? ""));

export function framedDocument(clean: Document, remoteImages: boolean): string {
  const page = clean.cloneNode(true) as Document;
  const policy = `default-src 'none'; img-src data: cid:${remoteImages ? " https:" : ""}; style-src 'unsafe-inline'; font-src data:`;
  page.head.insertAdjacentHTML(
    "afterbegin",
    `<meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="${policy}"><meta name="referrer" content="no-referrer"><base target="_blank"><style>${STYLE}</style>`,
  );
  return `<!doctype html>${page.documentElement.outerHTML}`;
}

/** Last of all: a photo has more letters than any page that can be cleaned. */
function withPictures(page: string, pictures: readonly string[]): string {
  const left = new Set(pictures);
  const shown = page.replace(/\bcid:(\d+)@page\b/g, (link, index) => {
    const picture = pictures[Number(index)];
    if (picture) left.delete(picture);
    return picture ?? link;
  });
  // What follows the end of a page belongs to its body.
  return shown + [...left].map((picture) => `<p><img alt="" src="${picture}"></p>`).join("");
}

/** Any other target would put the page into the frame; any other address would be one of the application. */
function openOutside(link: Element): void {
  const address = link.getAttribute("href")?.trim() ?? "";
  link.removeAttribute("target");
  if (/^https?:/i.test(address)) return;
  link.removeAttribute("href");
  if (/^mailto:/i.test(address)) link.setAttribute("title", address.slice("mailto:".length));
}

/** Where a link's text holds an address, the reader takes that for the one it leads to. */
function nameTrueHost(link: Element): void {
  const host = hostOf(link.getAttribute("href") ?? "");
  const text = (link.textContent ?? "").replace(/\p{Default_Ignorable_Code_Point}/gu, "").trim();
  const [address = /\s/.test(text) ? "" : text] =
    /(?:https?:\/\/|\bwww\.)[^\s()<>"'«»,;!]+/i.exec(text) ?? [];
  const shown = hostOf(address.replace(/^(?:https?:\/\/)?/i, "https://"));
  if (!host || !/^[a-z\d-]+(?:\.[a-z\d-]+)*\.[a-z][a-z\d-]+$/.test(shown)) return;
  // In other scripts a host can look like one that it isn't.
  const isDisguised = host.includes("xn--") && !/xn--/i.test(address);
  if (isDisguised || (host !== shown && !host.endsWith(`.${shown}`))) link.append(` [${host}]`);
}

/** A picture that is made narrower to fit becomes lower as well. */
function keepProportions(image: HTMLImageElement): void {
  const [width = "", height = ""] = (["width", "height"] as const).map(
    (side) => image.style[side] || image.getAttribute(side) || "",
  );
  const [across, down] = [width, height].map(Number.parseFloat);
  const isLikewise = unitOf(width) === unitOf(height) && unitOf(width) !== "%";
  if (!across || !down || !isLikewise) return;
  image.style.aspectRatio = `${across} / ${down}`;
  image.style.height = "auto";
}

const unitOf = (size: string): string => size.replace(/^[\s\d.]+/, "");

/** Longer than any word or amount, such as an address. Columns of a table get narrower than their words for it. */
const LONG = /\S{30}/;

function breakLongWords(page: Document): void {
  const texts = page.createTreeWalker(page.body, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const { textContent, parentElement } = texts.currentNode;
    if (LONG.test(textContent ?? "")) parentElement?.style.setProperty("overflow-wrap", "anywhere");
  }
}

const hostOf = (address: string): string => URL.parse(address)?.hostname.replace(/^www\.|\.$/g, "") ?? "";
