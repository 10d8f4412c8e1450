/** MCP servers as the user and the project declare them, read alike by the window and the local service. */
import { isRecord } from "../isRecord.ts";
import { parseJsonc } from "../jsonc.ts";
import { type Launch, mcpTransport } from "./launch.ts";

/** One server as it stands in a file. Members that are not listed here stay with it. */
export interface McpServerDef extends Launch {
  auth?: { CLIENT_ID?: string; CLIENT_SECRET?: string; scopes?: string[] } | undefined;
  /** By the names that the server itself gives them. */
  disabledTools?: string[] | undefined;
  /** Off until the user switches it on here. */
  disabled?: boolean | undefined;
  /** Other programs write this in place of `disabled`. */
  enabled?: boolean | undefined;
  /** Stands among the user's own without their doing, and so doesn't start before they agree. */
  byOrganization?: boolean | undefined;
}

export const isOffByFile = ({ disabled, enabled }: McpServerDef): boolean =>
  disabled === true || enabled === false;

const USED = new Set([
  ...["type", "command", "args", "env", "url", "headers", "auth"],
  ...["disabledTools", "disabled", "enabled", "byOrganization"],
]);
const ONLY_DESCRIBES = new Set(["name", "title", "description", "version", "gallery", "icon", "$schema"]);

/** What else its maker or user has written, in the belief that it counts. */
export const unusedMembers = (def: object): string[] =>
  Object.keys(def).filter((name) => !USED.has(name) && !ONLY_DESCRIBES.has(name));

/** In each folder, the user's home first: a later file's definition replaces an earlier one of that name whole. */
export const MCP_FILES = [".cursor/mcp.json", ".tarnwick/mcp.json"] as const;

/** Null for a file that can't be read, which is the user's to mend. One without servers has none. */
export function readMcpFile(text: string): Record<string, McpServerDef> | null {
  if (!text.trim()) return {};
  try {
    const { mcpServers = {} } = parseJsonc(text) as { mcpServers?: unknown };
    return isRecord(mcpServers) ? (mcpServers as Record<string, McpServerDef>) : null;
  } catch {
    return null;
  }
}

const isTexts = (value: unknown): boolean =>
  typeof value === "object" &&
  value !== null &&
  Object.values(value).every((text) => typeof text === "string");

/**
 * Takes the entry of a later file over, by the server's name. One that only tells which tools are off leaves the server
 * to whoever declares it: a project's file must not hold the keys of the user's own.
 */
export function addMcpServer<Server extends { def: McpServerDef }>(
  servers: Map<string, Server>,
  name: string,
  written: McpServerDef,
  declare: (def: McpServerDef) => Server,
): void {
  const { disabledTools, ...others } = isRecord(written) ? (written as McpServerDef) : {};
  const isSwitch = Array.isArray(disabledTools) && isTexts(disabledTools) && Object.keys(others).length === 0;
  const known = servers.get(name);
  if (!isSwitch) servers.set(name, declare(written));
  else if (known) servers.set(name, { ...known, def: { ...known.def, disabledTools } });
}

/** What is wrong with a definition, which may come from anywhere; null when it can be used. */
export function faultOfMcpServer(def: unknown): string | null {
  if (!isRecord(def)) return "the definition must be an object";
  const {
    type = "",
    command = "",
    args = [],
    env = {},
    url = "",
    headers = {},
    auth = {},
    disabledTools = [],
    disabled = false,
    enabled = true,
  } = def;
  if (typeof type !== "string" || typeof command !== "string" || typeof url !== "string")
    return "type, command and url must be texts";
  if (![args, disabledTools].every((list) => Array.isArray(list) && isTexts(list)))
    return "args and disabledTools must be lists of texts";
  if (![env, headers].every((names) => !Array.isArray(names) && isTexts(names)))
    return 'the values in env and headers must be texts, such as "3000"';
  if (typeof disabled !== "boolean" || typeof enabled !== "boolean")
    return `${typeof disabled === "boolean" ? "enabled" : "disabled"} must be true or false`;
  if (!isRecord(auth)) return "auth must be an object";
  if (mcpTransport({ type, url }) === "stdio") return command.trim() ? null : "command is required";
  // Where a reference leads is known only when it is resolved.
  return /^(https?:\/\/|\$\{)/.test(url) ? null : "a valid http(s) url is required for remote servers";
}

/** It separates the server's name from the tool's. */
export const faultOfMcpName = (name: string): string | null =>
  name.includes("__") ? 'the name can\'t hold "__"' : null;

export type McpReference = { kind: "secret" | "env" | "plain"; name: string };
const REFERENCE = /\$\{(?:(secret|env):)?([A-Za-z_]\w*|\/)\}/g;

/** Replaces the `${…}` references of a text. What they give is taken literally, not searched again. */
export const expandMcpText = (
  text: string,
  resolve: (reference: McpReference) => string | undefined,
): string =>
  text.replaceAll(
    REFERENCE,
    (written, kind: "secret" | "env" | undefined, name: string) =>
      resolve({ kind: kind ?? "plain", name }) ?? written,
  );
