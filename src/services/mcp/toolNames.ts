/** Names of MCP tools: "<server>__<tool>" between programs, words for people. */
import { capitalize } from "../../lib/format/capitalize.ts";
import type { McpServerStatus } from "../../lib/orchestratorApi.ts";

/** A server's name can't hold "__", a tool's can. */
export function parseMcpToolName(qualified: string): { server: string; tool: string } | null {
  const at = qualified.indexOf("__");
  const tool = qualified.slice(at + 2);
  return at > 0 && tool ? { server: qualified.slice(0, at), tool } : null;
}

/** "list_issues" and "listIssues" → "List issues"; words in capitals stay. */
export function humanizeToolName(name: string): string {
  const words = name
    .replace(/[-_]+/g, " ")
    .replace(/([a-z0-9])([A-Z])/g, "$1 $2")
    .split(/\s+/)
    .filter(Boolean)
    .map((word) => (/^[A-Z][a-z]+$/.test(word) ? word.toLowerCase() : word));
  return capitalize(words.join(" "));
}

export const getToolDisplayName = (qualified: string, titles: Record<string, string> = {}): string =>
  titles[qualified]?.trim() || humanizeToolName(qualified);

/** Never forgotten, so that old threads can name tools of servers that have since gone. */
const titleCache = new Map<string, string>();

export const getMcpToolTitle = (qualified: string): string | undefined => titleCache.get(qualified);

export function recordMcpToolTitles(servers: readonly McpServerStatus[]): void {
  for (const { tool_titles } of servers) {
    for (const [tool, title] of Object.entries(tool_titles ?? {})) titleCache.set(tool, title);
  }
}
