const MAX_MS = 500;
const MAX_ELEMENTS = 30_000;
const MAX_ATTRIBUTES = 100;
const PIECE_LENGTH = 1024;

/**
 * A document without a window: it loads nothing. null for a page that would hold up the application: marks that are
 * never closed are opened again in every block after them, so a few kilobytes can ask for millions of elements.
 */
export function parseHtml(html: string): Document | null {
  // Nothing at all would give a document without a body.
  const text = html || " ";
  const page = document.implementation.createHTMLDocument();
  const end = performance.now() + MAX_MS;
  page.open();
  for (let at = 0; at < text.length; at += PIECE_LENGTH) {
    page.write(text.slice(at, at + PIECE_LENGTH));
    if (performance.now() > end) return null;
  }
  page.close();
  const elements = page.getElementsByTagName("*");
  if (elements.length > MAX_ELEMENTS) return null;
  for (const element of [...elements]) if (element.attributes.length > MAX_ATTRIBUTES) element.remove();
  return page;
}
