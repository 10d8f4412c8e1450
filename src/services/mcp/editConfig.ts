/** Changes to the one file of MCP servers that the application writes: the open folder's own. */
import { faultOfMcpName, faultOfMcpServer } from "../../lib/mcp/config.ts";
import { changeMcpFile, type McpServers } from "../../lib/mcp/editFile.ts";
import { changeFile } from "../orchestrator/changeFile.ts";
import { isVirtualRoot } from "../orchestrator/virtualFiles.ts";
import { getWorkspaceRoot } from "../workspace/root.ts";
import { loadMergedMcpConfig, type McpServerDef } from "./config.ts";
import { withoutWrittenSecrets } from "./secrets.ts";

export const PROJECT_MCP_CONFIG = ".tarnwick/mcp.json";

async function changeServers(
  change: (servers: McpServers) => McpServers | Promise<McpServers>,
  root = getWorkspaceRoot(),
): Promise<void> {
  if (!root || isVirtualRoot(root))
    throw new Error("Open a folder on this computer first: the servers are kept with it.");
  await changeFile(PROJECT_MCP_CONFIG, root, (stored) => changeMcpFile(PROJECT_MCP_CONFIG, stored, change));
}

/** A definition as a user types it. */
export function parseMcpServerDef(text: string): McpServerDef {
  let parsed: unknown;
  try {
    parsed = JSON.parse(text);
  } catch {
    parsed = null;
  }
  if (typeof parsed !== "object" || parsed === null || Array.isArray(parsed))
    throw new Error("definition is not valid JSON");
  return parsed as McpServerDef;
}

export const validateMcpServerDef = faultOfMcpServer;

/** Takes the place of a server of that name. `root`: another folder than the open one. */
export async function saveMcpServer(name: string, def: McpServerDef, root?: string): Promise<void> {
  const problem = faultOfMcpName(name) ?? faultOfMcpServer(def);
  if (problem) throw new Error(`invalid MCP server "${name}": ${problem}`);
  await changeServers((servers) => ({ ...servers, [name]: def }), root);
}

/** A server that another file declares stays. */
export const removeMcpServer = (name: string, root?: string): Promise<void> =>
  changeServers((servers) => {
    const { [name]: removed, ...others } = servers;
    return removed ? others : servers;
  }, root);

/**
 * `tool` by the server's own name for it. A server of another file is taken over into this one. Answers the
 * definition that now stands there.
 */
export async function setMcpToolEnabled(server: string, tool: string, on: boolean): Promise<McpServerDef> {
  let changed: McpServerDef = {};
  await changeServers(async (servers) => {
    const { disabledTools = [], ...def } = servers[server] ?? (await takeOver(server));
    const off = disabledTools.filter((name) => name !== tool);
    if (!on) off.push(tool);
    changed = off.length > 0 ? { ...def, disabledTools: off } : def;
    return { ...servers, [server]: changed };
  });
  return changed;
}

/** A server's definition as it may stand in the project's file, wherever it stands now. */
export async function takeOver(server: string, root?: string, edited?: McpServerDef): Promise<McpServerDef> {
  const { mcpServers, sources } = await loadMergedMcpConfig(root);
  const def = edited ?? mcpServers[server] ?? {};
  return sources[server]?.startsWith("user") ? withoutWrittenSecrets(server, def, root) : def;
}
