/** The MCP servers that the user and the project have declared. */
import { parseJsonc } from "../../lib/jsonc.ts";
import { mcpTransport } from "../../lib/mcpLaunch.ts";
import { type ConfigFile, readConfigFiles } from "../configFiles.ts";
import { getWorkspaceRoot } from "../workspace/root.ts";

/** One server as it stands in a file. Members that are not listed here stay with it. */
export interface McpServerDef {
  type?: string;
  command?: string;
  args?: string[];
  env?: Record<string, string>;
  url?: string;
  headers?: Record<string, string>;
  auth?: { CLIENT_ID?: string; CLIENT_SECRET?: string; scopes?: string[] };
  /** By the names that the server itself gives them. */
  disabledTools?: string[];
}

const RISING_PRECEDENCE = ["user-cursor", "user", "project-cursor", "project"] as const;
export type McpConfigSource = (typeof RISING_PRECEDENCE)[number];

export interface MergedMcpConfig {
  mcpServers: Record<string, McpServerDef>;
  /** Which file each server came from. */
  sources: Record<string, McpConfigSource>;
}

/** How each file is named to the user. */
export const MCP_CONFIG_PATHS: Record<McpConfigSource, string> = {
  "user-cursor": "~/.cursor/mcp.json",
  user: "~/.tarnwick/mcp.json",
  "project-cursor": ".cursor/mcp.json",
  project: ".tarnwick/mcp.json",
};

export const getMcpTransport = (def: McpServerDef): string => mcpTransport(def);

/** Empty for a text that declares none. */
export function parseMcpServersJson(text: string): Record<string, McpServerDef> {
  try {
    const { mcpServers } = parseJsonc(text) as { mcpServers?: unknown };
    return typeof mcpServers === "object" && mcpServers !== null && !Array.isArray(mcpServers)
      ? (mcpServers as Record<string, McpServerDef>)
      : {};
  } catch {
    return {};
  }
}

const sourceOf = ({ source, path }: ConfigFile): McpConfigSource =>
  path.includes(".cursor/") ? `${source}-cursor` : source;

/** A name in two files takes the later file's definition whole, and keeps its place in the list. */
export async function loadMergedMcpConfig(root = getWorkspaceRoot()): Promise<MergedMcpConfig> {
  const files = (await readConfigFiles("mcp.json", root))
    .map((file) => ({ source: sourceOf(file), text: file.text }))
    .sort((a, b) => RISING_PRECEDENCE.indexOf(a.source) - RISING_PRECEDENCE.indexOf(b.source));
  const servers = new Map<string, { def: McpServerDef; source: McpConfigSource }>();
  for (const { source, text } of files) {
    for (const [name, def] of Object.entries(parseMcpServersJson(text))) servers.set(name, { def, source });
  }
  return {
    mcpServers: Object.fromEntries([...servers].map(([name, { def }]) => [name, def])),
    sources: Object.fromEntries([...servers].map(([name, { source }]) => [name, source])),
  };
}
