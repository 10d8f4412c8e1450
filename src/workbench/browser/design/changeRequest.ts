/*
 * Turns picked elements and drawn marks into one Markdown prompt for an agent. The user's words
 * come first, then a numbered entry for each element, then the marks as a single paragraph, and
 * last the request to change the source.
 */
import type { DrawnMark, PageRect, PickedElement } from "./pickerPage.ts";

const HTML_LINES = 20;

/**
 * Whitespace collapses before the cut, so a line break in the page's text can't split an entry and
 * the limit isn't spent on indentation.
 */
const oneLine = (text: string, limit: number) => text.replace(/\s+/g, " ").trim().slice(0, limit);
const areaText = ({ x, y, width, height }: PageRect) => `${x},${y} size ${width}×${height}`;

function elementText({ selector, tag, text, html, rect, styles }: PickedElement, index: number): string {
  const pairs = Object.entries(styles).map(([name, value]) => `${name}: ${value}`);
  // An empty text or style list leaves its line out. The three spaces before each further line
  // keep it, and the fenced HTML, inside the numbered list item.
  return [
    `${index + 1}. \`${selector}\` — <${tag}> at ${areaText(rect)}`,
    ...(text ? [`   text: "${oneLine(text, 120)}"`] : []),
    ...(pairs.length > 0 ? [`   styles: ${pairs.join("; ")}`] : []),
    "   html:",
    "   ```html",
    ...html
      .split("\n")
      .slice(0, HTML_LINES)
      .map((line) => `   ${line}`),
    "   ```",
  ].join("\n");
}

/**
 * When under is null, the line ends after the area, for example "Drawn mark 1: area 10,20 size
 * 40×60".
 */
function markText({ rect, under }: DrawnMark, index: number): string {
  const target = under ? ` over \`${under.selector}\` <${under.tag}>` : "";
  const text = under?.text ? ` "${oneLine(under.text, 80)}"` : "";
  return `Drawn mark ${index + 1}: area ${areaText(rect)}${target}${text}`;
}

/** What an agent is asked to change in the page's source. */
export function buildDesignChangePrompt(
  url: string,
  items: readonly PickedElement[],
  narration: string,
  marks: readonly DrawnMark[],
): string {
  return [
    `${narration.trim() || "Change these elements"} (picked in the browser at ${url}):`,
    ...items.map(elementText),
    ...(marks.length > 0 ? [marks.map(markText).join("\n")] : []),
    "Find where each comes from in the source and make the change there.",
  ].join("\n\n");
}
