import { confirmServer } from "../../app/mcp/consent.tsx";
import { showError, showToast } from "../../app/notices/notices.ts";
import {
  loadMergedMcpConfig,
  type McpServerDef,
  saveMcpServer,
  setMcpServerEnabled,
  validateMcpServerDef,
} from "../../services/mcp/index.ts";
import { getWorkspaceRoot } from "../../services/workspace/index.ts";

/** Shows what a server that a link brought would run or call. */
export async function askToInstall(name: string, def: McpServerDef): Promise<boolean> {
  const problem = validateMcpServerDef(def);
  if (problem) {
    showError(`That MCP link is not valid: ${problem}`);
    return false;
  }
  const isKnown = Object.hasOwn((await loadMergedMcpConfig()).mcpServers, name.trim());
  const action = isKnown ? "Replace" : "Add";
  return confirmServer(`${action} the MCP server “${name.trim()}”?`, def, action);
}

/** Adds it to the open folder, once the user has agreed. */
export async function installMcpFromLink(linkedName: string, def: McpServerDef): Promise<void> {
  const name = linkedName.trim();
  const root = getWorkspaceRoot();
  await saveMcpServer(name, def, root);
  await setMcpServerEnabled(name, true, root, def);
  showToast({ kind: "ok", text: `${name} is ready for your agents in this folder.` });
}
