/** Changes to the one file of MCP servers that the application writes: the open folder's own. */
import { readFileIfExists, writeFile } from "../orchestrator/workspace.ts";
import { getWorkspaceRoot } from "../workspace/root.ts";
import { getMcpTransport, loadMergedMcpConfig, type McpServerDef } from "./config.ts";

export const PROJECT_MCP_CONFIG = ".tarnwick/mcp.json";

type Servers = Record<string, McpServerDef>;

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** A file that can't be read is the user's to mend: writing it anew would lose their servers. */
function readConfigText(text: string | null): Record<string, unknown> & { mcpServers: Servers } {
  let config: unknown = {};
  try {
    if (text?.trim()) config = JSON.parse(text);
  } catch {
    config = null;
  }
  const { mcpServers = {} } = isRecord(config) ? config : { mcpServers: null };
  if (!isRecord(mcpServers))
    throw new Error(`${PROJECT_MCP_CONFIG} is not valid, so it was left as it is. Mend it, then try again.`);
  return { ...(config as object), mcpServers: mcpServers as Servers };
}

let lastChange: Promise<unknown> = Promise.resolve();

/** One change at a time: each begins with what the one before has written. */
function changeServers(change: (servers: Servers) => Servers | Promise<Servers>): Promise<void> {
  const root = getWorkspaceRoot();
  const work = async () => {
    if (!root) throw new Error("Open a folder first: the servers are kept with it.");
    const config = readConfigText(await readFileIfExists(PROJECT_MCP_CONFIG, root));
    const mcpServers = await change(config.mcpServers);
    if (mcpServers === config.mcpServers) return;
    await writeFile(PROJECT_MCP_CONFIG, `${JSON.stringify({ ...config, mcpServers }, null, 2)}\n`, root);
  };
  const result = lastChange.then(work);
  lastChange = result.catch(() => {});
  return result;
}

/** What is wrong with a definition; null when it can be used. */
export function validateMcpServerDef(def: McpServerDef): string | null {
  if (getMcpTransport(def) === "stdio") return def.command?.trim() ? null : "command is required";
  return /^https?:\/\//.test(def.url ?? "") ? null : "a valid http(s) url is required for remote servers";
}

/** Takes the place of a server of that name. */
export async function saveMcpServer(name: string, def: McpServerDef): Promise<void> {
  const problem = validateMcpServerDef(def);
  if (problem) throw new Error(`invalid MCP server "${name}": ${problem}`);
  await changeServers((servers) => ({ ...servers, [name]: def }));
}

/** A server that another file declares stays. */
export const removeMcpServer = (name: string): Promise<void> =>
  changeServers((servers) => {
    const { [name]: removed, ...others } = servers;
    return removed ? others : servers;
  });

/** `tool` by the server's own name for it. A server of another file is taken over into this one. */
export const setMcpToolEnabled = (server: string, tool: string, on: boolean): Promise<void> =>
  changeServers(async (servers) => {
    const present = servers[server] ?? (await loadMergedMcpConfig()).mcpServers[server];
    const { disabledTools = [], ...def } = present ?? {};
    const off = disabledTools.filter((name) => name !== tool);
    if (!on) off.push(tool);
    return { ...servers, [server]: off.length > 0 ? { ...def, disabledTools: off } : def };
  });
