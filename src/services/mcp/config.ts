/** The MCP servers that the user and the project have declared. */
import { addMcpServer, type McpServerDef, readMcpFile } from "../../lib/mcp/config.ts";
import { mcpTransport } from "../../lib/mcp/launch.ts";
import { type ConfigFile, readConfigFiles } from "../configFiles.ts";
import { getWorkspaceRoot } from "../workspace/root.ts";

const RISING_PRECEDENCE = ["user-cursor", "user", "project-cursor", "project"] as const;
export type McpConfigSource = (typeof RISING_PRECEDENCE)[number];

export interface MergedMcpConfig {
  mcpServers: Record<string, McpServerDef>;
  /** Which file each server came from. */
  sources: Record<string, McpConfigSource>;
  /** Files that can't be read, as the user knows them: their servers are missing. */
  broken: string[];
}

export type { McpServerDef };

/** How each file is named to the user. */
export const MCP_CONFIG_PATHS: Record<McpConfigSource, string> = {
  "user-cursor": "~/.cursor/mcp.json",
  user: "~/.tarnwick/mcp.json",
  "project-cursor": ".cursor/mcp.json",
  project: ".tarnwick/mcp.json",
};

export const getMcpTransport = (def: McpServerDef): string => mcpTransport(def);

const sourceOf = ({ source, path }: ConfigFile): McpConfigSource =>
  path.includes(".cursor/") ? `${source}-cursor` : source;

/** A name in two files takes the later file's definition whole, and keeps its place in the list. */
export async function loadMergedMcpConfig(root = getWorkspaceRoot()): Promise<MergedMcpConfig> {
  const files = (await readConfigFiles("mcp.json", root))
    .map((file) => ({ source: sourceOf(file), text: file.text }))
    .sort((a, b) => RISING_PRECEDENCE.indexOf(a.source) - RISING_PRECEDENCE.indexOf(b.source));
  const servers = new Map<string, { def: McpServerDef; source: McpConfigSource }>();
  const broken: string[] = [];
  for (const { source, text } of files) {
    const declared = readMcpFile(text);
    if (!declared) broken.push(MCP_CONFIG_PATHS[source]);
    for (const [name, written] of Object.entries(declared ?? {}))
      addMcpServer(servers, name, written, (def) => ({ def, source }));
  }
  return {
    mcpServers: Object.fromEntries([...servers].map(([name, { def }]) => [name, def])),
    sources: Object.fromEntries([...servers].map(([name, { source }]) => [name, source])),
    broken,
  };
}
