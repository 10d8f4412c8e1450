/*
 * Turns a server's status, its error and its definition into short phrases for display. The error
 * of a failed server goes through `mcpErrorText`, which looks for a JSON body and falls back to
 * the text as it came; that of a connecting one is shown unchanged.
 */
import { type McpServerDef, unusedMembers } from "../../lib/mcp/config.ts";
import type { McpServerStatus } from "../../lib/orchestratorApi.ts";

/** What a server is doing, in a few words. */
export function mcpServerStateLabel({ state, tool_count, error }: McpServerStatus): string {
  switch (state) {
    case "ready":
      return `${tool_count} ${tool_count === 1 ? "tool" : "tools"}`;
    case "connecting":
      return error ? `connecting… ${error}` : "connecting…";
    case "disabled":
      return "disabled";
    case "needs_auth":
      return "sign-in required";
    case "missing_secret":
      return "missing secret";
    case "failed":
      return error ? `failed: ${mcpErrorText(error)}` : "failed";
  }
}

/** Servers like to answer with a whole JSON body: its message says it all. */
export function mcpErrorText(text: string): string {
  // What stands before the first brace is dropped: `400 {"message":"Bad key"}` gives "Bad key".
  // Words after the body make the parsing fail, and then the whole text stays.
  const start = text.indexOf("{");
  if (start < 0) return text;
  try {
    return jsonErrorMessage(JSON.parse(text.slice(start))) ?? text;
  } catch {
    return text;
  }
}

function jsonErrorMessage(value: unknown): string | null {
  if (typeof value !== "object" || value === null) return null;
  const { error, error_description, message } = value as Record<string, unknown>;
  const inner =
    typeof error === "object" && error !== null ? (error as Record<string, unknown>).message : error;
  // A bare code in `error` comes last: "invalid_grant" with the description "Expired" gives
  // "Expired". An object in `error` puts its own message first.
  const said = [inner === error ? error_description : inner, message, inner].find(
    (text): text is string => typeof text === "string" && text.trim() !== "",
  );
  return said?.trim() ?? null;
}

/** "" when all of a definition counts. */
export function unusedText(def: McpServerDef): string {
  const names = unusedMembers(def);
  return names.length > 0 ? `not used here: ${names.join(", ")}` : "";
}
