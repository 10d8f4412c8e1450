/** A server that a user misses in the marketplace. */
import { buildSettings } from "../../lib/buildSettings.ts";
import { sendCloudRequest } from "../../services/controlPlane/index.ts";

/**
 * Holds the texts as typed; trimming is left to the check and to the sending.
 */
export interface McpSuggestion {
  name: string;
  /** Endpoint or launch command. */
  url: string;
  homepage: string;
  reason: string;
}
export const EMPTY_MCP_SUGGESTION: McpSuggestion = { name: "", url: "", homepage: "", reason: "" };

export const isEndpoint = (text: string): boolean =>
  /^(https:\/\/\S+|(npx|uvx|node|python3?|docker)\s+\S.*)$/s.test(text.trim());

/**
 * Counts the name after trimming, so “ a ” is refused and “ab” passes; homepage and reason play no
 * part.
 */
export const isSendable = ({ name, url }: McpSuggestion): boolean =>
  name.trim().length > 1 && isEndpoint(url);

export async function sendSuggestion({ name, url, homepage, reason }: McpSuggestion): Promise<void> {
  await sendCloudRequest("/v1/marketplace/suggest", {
    method: "POST",
    body: {
      name: name.trim(),
      endpoint: url.trim(),
      homepage: homepage.trim() || undefined,
      reason: reason.trim() || undefined,
    },
  });
}

/** The tracker's form for a new issue, filled in. */
export function suggestionIssueUrl({ name, url, homepage, reason }: McpSuggestion): string {
  const address = new URL(buildSettings.issuesUrl);
  const body = [
    `**Server**: ${name}`,
    `**Endpoint / command**: ${url}`,
    ...(homepage ? [`**Homepage**: ${homepage}`] : []),
    "",
    reason || "_No description provided._",
  ].join("\n");
  // Replaces whatever query the configured address had. URLSearchParams also encodes the line
  // breaks of the body.
  address.search = new URLSearchParams({
    title: `MCP suggestion: ${name}`,
    body,
    labels: "mcp-suggestion",
  }).toString();
  return address.href;
}
