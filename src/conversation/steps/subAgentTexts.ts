/** What a sub-agent's card says while it is closed. */
import type { ExploreCard, ThreadRow } from "../rows/types.ts";

const ONE_LINE_MAX = 90;

function truncateOneLine(text: string, max = ONE_LINE_MAX): string {
  const line = text.replace(/\s+/g, " ").trim();
  return line.length > max ? `${line.slice(0, max - 1).trimEnd()}…` : line;
}

function rowOneLiner({ type, text = "", verb, target, note }: ThreadRow): string {
  if (type === "text" || type === "reasoning") {
    const line = text.split("\n").find((candidate) => candidate.trim()) ?? "";
    return truncateOneLine(line.replace(/[*_`#>]/g, ""));
  }
  return truncateOneLine([verb, target, note].filter((part) => part?.trim()).join(" "));
}

export function subAgentLastStep({ children, done }: ExploreCard): string {
  const found = children.findLast((row) => rowOneLiner(row) !== "");
  return found ? rowOneLiner(found) : done ? "" : "Starting…";
}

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
