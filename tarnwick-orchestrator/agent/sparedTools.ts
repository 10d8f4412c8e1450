import type { ToolDefinition } from "../model/conversation.ts";
import { type Tool, toolName } from "./tool.ts";

const nameOf = (definition: ToolDefinition): string => definition.function.name;

/**
 * What to leave out when a server refuses the tools: the one that it names, those above its limit, or else all that
 * come from outside. Never the agent's own: without them it can do nothing.
 */
export function toolsToSpare(
  sent: readonly ToolDefinition[],
  usable: readonly Tool[],
  refusal: string,
): string[] {
  const own = new Set(usable.filter(({ shownName }) => !shownName).map(toolName));
  const isOutside = (definition: ToolDefinition) => !own.has(nameOf(definition));
  const outside = sent.filter(isOutside);
  const named = outside.filter((definition) =>
    new RegExp(`(?<![\\w-])${nameOf(definition)}(?![\\w-])`).test(refusal),
  );
  if (named.length > 0) return named.map(nameOf);
  const most = Number(/(?:maximum|at most|more than)\D{0,30}(\d+)/i.exec(refusal)?.[1] ?? 0);
  const above = most > 0 ? sent.slice(most).filter(isOutside) : [];
  if (above.length > 0) return above.map(nameOf);
  const place = /function_declarations\[(\d+)\]|tools\W{1,3}(\d+)/i.exec(refusal);
  const placed = place && sent[Number(place[1] ?? place[2])];
  return (placed && isOutside(placed) ? [placed] : outside).map(nameOf);
}
