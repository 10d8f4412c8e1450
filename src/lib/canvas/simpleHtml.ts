/** Headings, plain lists and paragraphs: as much Markdown as the preview of a short text needs. */
import { escapeHtmlAttr } from "../escapeHtml.ts";

export function markdownToSimpleHtml(text: string): string {
  const html: string[] = [];
  let inList = false;
  const setList = (open: boolean) => {
    if (open !== inList) html.push(open ? "<ul>" : "</ul>");
    inList = open;
  };
  for (const line of text.split("\n").map((line) => line.trimEnd())) {
    const [, marks, heading] = /^(#{1,6})\s+(.*)$/.exec(line) ?? [];
    const item = /^[-*]\s+(.*)$/.exec(line)?.[1];
    // Comes before the line's own tag, so that a list opens ahead of its first item and closes
    // ahead of the text behind it. An empty line ends a list too.
    setList(item !== undefined);
    if (item !== undefined) html.push(`<li>${inlineHtml(item)}</li>`);
    else if (marks) html.push(`<h${marks.length}>${inlineHtml(heading ?? "")}</h${marks.length}>`);
    else if (line) html.push(`<p>${inlineHtml(line)}</p>`);
  }
  setList(false);
  return html.join("\n");
}

/**
 * Escaping comes first, since afterwards it would also escape the tags added here. Bold precedes
 * italics, whose pattern would otherwise take part of "**a**" for itself.
 */
const inlineHtml = (text: string): string =>
  escapeHtmlAttr(text)
    .replace(/\*\*(.+?)\*\*/g, "<strong>$1</strong>")
    .replace(/\*(.+?)\*/g, "<em>$1</em>")
    .replace(/`([^`]+)`/g, "<code>$1</code>")
    .replace(/\[([^[\]]+)\]\(([^()\s]+)\)/g, '<a href="$2" target="_blank" rel="noopener">$1</a>');
