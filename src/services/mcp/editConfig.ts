/** Changes to the one file of MCP servers that the application writes: the open folder's own. */
import { projectOf } from "../../lib/agentWorktrees.ts";
import { isRecord } from "../../lib/isRecord.ts";
import { parseJsonc } from "../../lib/jsonc.ts";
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
  await changeFile(PROJECT_MCP_CONFIG, projectOf(root), (stored) =>
    changeMcpFile(PROJECT_MCP_CONFIG, stored, change),
  );
}

/** Pages also show an entry without the braces around it. */
function parseEntry(text: string): unknown {
  for (const whole of [text, `{${text}\n}`]) {
    try {
      return parseJsonc(whole);
    } catch {}
  }
  return null;
}

/** Other programs ask for these at each start. Here, the server's page asks for its secrets once. */
const withSecrets = (text: string): string =>
  text.replaceAll(/\$\{input:([^}]*)\}/g, (_, id: string) => `\${secret:${id.replaceAll(/\W/g, "_")}}`);

/** Some programs have their own names for a server's address. */
const withUrl = (text: string): string => text.replaceAll(/"(serverUrl|httpUrl)"(?=\s*:)/g, '"url"');

const isServer = (value: unknown): value is McpServerDef =>
  isRecord(value) && ("command" in value || "url" in value);

/** By their names. Each program keeps them under a name of its own, some one level deeper than others. */
function serversIn(file: Record<string, unknown>): [string, McpServerDef][] {
  if (isServer(file)) return [];
  const servers = Object.entries(file).flatMap(([name, value]): [string, McpServerDef][] =>
    isServer(value) ? [[name, value]] : [],
  );
  if (servers.length > 0) return servers;
  return Object.values(file).flatMap((value) => (isRecord(value) ? serversIn(value) : []));
}

/** Some have the command and its arguments in one list, and their own name for its variables. */
function inUsualForm(def: McpServerDef & { environment?: McpServerDef["env"] }): McpServerDef {
  const { command }: { command?: unknown } = def;
  if (!Array.isArray(command)) return def;
  const { environment, ...others } = def;
  const [program, ...args] = command;
  return { ...others, command: program, args, ...(environment && { env: environment }) };
}

/** A definition as a user types it, or as a server's own page gives it: below its name, or in a whole file. */
export function parseMcpServerDef(text: string): { name?: string; def: McpServerDef } {
  const parsed = parseEntry(withUrl(withSecrets(text)));
  if (!isRecord(parsed)) throw new Error("definition is not valid JSON");
  const servers = serversIn(parsed);
  if (servers.length > 1)
    throw new Error(
      `this names ${servers.length} servers: ${servers.map(([each]) => each).join(", ")}. Add one at a time`,
    );
  const [[name, def] = ["", parsed as McpServerDef]] = servers;
  return { ...(name && { name }), def: inUsualForm(def) };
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
 * `tool` by the server's own name for it. A server of another file of the project is taken over into this one; of the
 * user's own, this one only tells what is off.
 */
export const setMcpToolEnabled = (server: string, tool: string, on: boolean): Promise<void> =>
  changeServers(async (servers) => {
    const { disabledTools = [], ...def } = servers[server] ?? (await declarationOf(server));
    const off = disabledTools.filter((name) => name !== tool);
    if (!on) off.push(tool);
    const isOnlySwitch = Object.keys(def).length === 0;
    return { ...servers, [server]: off.length > 0 || isOnlySwitch ? { ...def, disabledTools: off } : def };
  });

async function declarationOf(server: string): Promise<McpServerDef> {
  const { mcpServers, sources } = await loadMergedMcpConfig();
  const { disabledTools, ...def } = mcpServers[server] ?? {};
  return { ...(!sources[server]?.startsWith("user") && def), disabledTools };
}

/** A server's definition as it may stand in the project's file, wherever it stands now. */
export async function takeOver(server: string, root?: string, edited?: McpServerDef): Promise<McpServerDef> {
  const { mcpServers, sources } = await loadMergedMcpConfig(root);
  const def = edited ?? mcpServers[server] ?? {};
  return sources[server]?.startsWith("user") ? withoutWrittenSecrets(server, def, root) : def;
}
