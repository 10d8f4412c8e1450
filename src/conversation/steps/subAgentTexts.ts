/** What a sub-agent's card says while it is closed. */
import { clipLine } from "../../lib/format/clip.ts";
import type { ExploreCard, ThreadRow } from "../rows/types.ts";

/**
 * In characters, for step lines; the task in the hover text gets 300.
 */
const ONE_LINE_MAX = 90;

const truncateOneLine = (text: string, max = ONE_LINE_MAX): string => clipLine(text, max);

/**
 * Prose gives its first line that isn't blank, without its Markdown signs. Other rows join verb,
 * target and note, leaving out blank parts so that no double spaces arise.
 */
function rowOneLiner({ type, text = "", verb, target, note }: ThreadRow): string {
  if (type === "text" || type === "reasoning") {
    const line = text.split("\n").find((candidate) => candidate.trim()) ?? "";
    return truncateOneLine(line.replace(/[*_`#>]/g, ""));
  }
  return truncateOneLine([verb, target, note].filter((part) => part?.trim()).join(" "));
}

/**
 * Looks from the end and passes over rows that have nothing to say. With no such row it is
 * "Starting…" during the run and "" afterwards, which makes the hover text drop its step line.
 */
export function subAgentLastStep({ children, done }: ExploreCard): string {
  const found = children.findLast((row) => rowOneLiner(row) !== "");
  return found ? rowOneLiner(found) : done ? "" : "Starting…";
}

/**
 * Whether it is done is asked first, so a running agent is never "Failed". A finished one without
 * a verdict counts as "Done".
 */
export const subAgentStatusLabel = ({ done, ok }: ExploreCard): "Working" | "Failed" | "Done" =>
  !done ? "Working" : ok === false ? "Failed" : "Done";

export function subAgentHoverLines(card: ExploreCard): string[] {
  const { name, model, description, children, done } = card;
  const step = subAgentLastStep(card);
  return [
    `Sub-agent: ${name}`,
    `Status: ${subAgentStatusLabel(card)}`,
    ...(model ? [`Model: ${model}`] : []),
    ...(description?.trim() ? [`Task: ${truncateOneLine(description, 300)}`] : []),
    `Steps: ${children.length}`,
    ...(step ? [`${done ? "Last step" : "Now"}: ${step}`] : []),
  ];
}
