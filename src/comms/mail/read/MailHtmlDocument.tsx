/**
 * A message's HTML, as hostile as its sender may be. The cleaned document has no scripts, forms or links of
 * its own choosing; the frame allows none either, and the document's policy loads nothing from elsewhere.
 */
import DOMPurify from "dompurify";
import { useMemo } from "react";

interface MailHtmlDocumentProps {
  html: string;
  remoteImages: boolean;
}

export function MailHtmlDocument({ html, remoteImages }: MailHtmlDocumentProps) {
  const page = useMemo(() => framedDocument(html, remoteImages), [html, remoteImages]);
  return (
    <iframe
      className="mail-frame theme-light"
      title="Message body"
      sandbox="allow-popups allow-popups-to-escape-sandbox"
      srcDoc={page}
    />
  );
}

export const hasRemoteImages = (html: string): boolean =>
  /<img(?=[\s/])[^>]*?[\s"'/]src\s*=\s*["']?\s*https?:/i.test(html);

const FORM_TAGS = ["form", "input", "button", "select", "option", "textarea", "fieldset"];

const STYLE = `
  :root { color-scheme: light; scrollbar-width: thin }
  body { margin: 12px; color: #1f2328; background: #fff; font: 14px/1.5 system-ui, sans-serif; overflow-wrap: anywhere }
  table { max-width: 100% }
  img { max-width: 100%; object-fit: contain }`;

export function framedDocument(html: string, remoteImages: boolean): string {
  const clean = DOMPurify.sanitize(html, { WHOLE_DOCUMENT: true, FORBID_TAGS: FORM_TAGS });
  // A document without a window: it loads nothing while it is worked on.
  const page = new DOMParser().parseFromString(clean, "text/html");
  for (const link of page.querySelectorAll("a, area")) openOutside(link);
  const policy = `default-src 'none'; img-src data: cid:${remoteImages ? " https:" : ""}; style-src 'unsafe-inline'; font-src data:`;
  page.head.insertAdjacentHTML(
    "afterbegin",
    `<meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="${policy}"><meta name="referrer" content="no-referrer"><base target="_blank"><style>${STYLE}</style>`,
  );
  return `<!doctype html>${page.documentElement.outerHTML}`;
}

/** Any other target would put the page into the frame; any other address would be one of the application. */
function openOutside(link: Element): void {
  const address = link.getAttribute("href")?.trim() ?? "";
  link.removeAttribute("target");
  if (/^https?:/i.test(address)) return;
  link.removeAttribute("href");
  if (/^mailto:/i.test(address)) link.setAttribute("title", address.slice("mailto:".length));
}
