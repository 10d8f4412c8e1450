import type { ToolDefinition } from "../model/conversation.ts";
import { type Tool, toolName } from "./tool.ts";

const nameOf = (definition: ToolDefinition): string => definition.function.name;

const isNamedIn = (refusal: string, definition: ToolDefinition): boolean =>
  new RegExp(`(?<![\\w-])${nameOf(definition)}(?![\\w-])`).test(refusal);

/** How many tools the server takes, where its refusal is about that; 0 elsewhere. */
export function mostToolsIn(refusal: string, sent: readonly ToolDefinition[]): number {
  const most = Number(/(?:maximum|at most|more than)\D{0,30}(\d+)/i.exec(refusal)?.[1] ?? 0);
  return most < sent.length && !sent.some((definition) => isNamedIn(refusal, definition)) ? most : 0;
}

/**
 * What to leave out when a server refuses the tools: the one that it names, or else all that come from outside. Never
 * the agent's own: without them it can do nothing.
 */
export function toolsToSpare(
  sent: readonly ToolDefinition[],
  usable: readonly Tool[],
  refusal: string,
): string[] {
  const own = new Set(usable.filter(({ shownName }) => !shownName).map(toolName));
  const isOutside = (definition: ToolDefinition) => !own.has(nameOf(definition));
  const outside = sent.filter(isOutside);
  const named = outside.filter((definition) => isNamedIn(refusal, definition));
  if (named.length > 0) return named.map(nameOf);
  const place = /function_declarations\[(\d+)\]|tools\W{1,3}(\d+)/i.exec(refusal);
  const placed = place && sent[Number(place[1] ?? place[2])];
  return (placed && isOutside(placed) ? [placed] : outside).map(nameOf);
}
