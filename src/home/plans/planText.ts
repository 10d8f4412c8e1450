/** What is written in a plan: its title and its checklist. */
import { slug } from "../../lib/slug.ts";

/**
 * Takes the first line that isn't blank; trim also removes the "\r" of a Windows line end.
 */
export function planTitle(markdown: string): string {
  const line = markdown.split("\n").find((text) => text.trim());
  return line
    ? line
        .trim()
        .replace(/^#+\s*/, "")
        .slice(0, 80)
    : "Untitled plan";
}

export const planSlug = (text: string): string => slug(text, "plan");

export interface PlanItem {
  done: boolean;
  text: string;
  /** Counted from 0. */
  line: number;
}

const LINE_END = /\r?\n/;
/**
 * Space is required on both sides of the box, so "-[ ] no item" doesn't count.
 */
const ITEM = /^\s*[-*]\s+\[([ xX])\]\s+(.+)$/;

export const planChecklist = (markdown: string): PlanItem[] =>
  markdown.split(LINE_END).flatMap((text, line) => {
    const [, mark, item] = ITEM.exec(text) ?? [];
    return item ? [{ done: mark !== " ", text: item, line }] : [];
  });

export function togglePlanChecklistLine(markdown: string, line: number): string {
  const lines = markdown.split(LINE_END);
  const text = lines[line];
  if (text === undefined) return markdown;
  // Only the first box in the line is turned. The join below writes "\n" whatever the line ends
  // were.
  lines[line] = text.replace(/\[([ xX])\]/, (_, mark: string) => (mark === " " ? "[x]" : "[ ]"));
  return lines.join("\n");
}
