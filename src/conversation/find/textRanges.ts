/** Where a text stands in what is drawn. */
import { escapeRegExp } from "../../lib/escapeRegExp.ts";

/** Start of each occurrence, whatever the case of its letters; they don't overlap. */
export function occurrencesOf(text: string, needle: string): number[] {
  if (!needle) return [];
  // Not by lower-casing the text: some letters become longer by it.
  return Array.from(text.matchAll(new RegExp(escapeRegExp(needle), "gi")), ({ index }) => index);
}

export function textRangesOf(root: Node, query: string): Range[] {
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  const ranges: Range[] = [];
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    for (const start of occurrencesOf(node.nodeValue ?? "", query)) {
      const range = document.createRange();
      range.setStart(node, start);
      range.setEnd(node, start + query.length);
      ranges.push(range);
    }
  }
  return ranges;
}
