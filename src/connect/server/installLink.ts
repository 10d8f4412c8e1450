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

/** Asks about a server that a link brought, and adds it to the open folder. Answers whether it was added. */
export async function installMcpFromLink(linkedName: string, def: McpServerDef): Promise<boolean> {
  const name = linkedName.trim();
  if (!name) return false;
  const problem = validateMcpServerDef(def);
  if (problem) {
    showError(`That MCP link is not valid: ${problem}`);
    return false;
  }
  const isKnown = Object.hasOwn((await loadMergedMcpConfig()).mcpServers, name);
  const action = isKnown ? "Replace" : "Add";
  if (!(await confirmServer(`${action} the MCP server “${name}”?`, def, action))) return false;
  const root = getWorkspaceRoot();
  try {
    await saveMcpServer(name, def, root);
    await setMcpServerEnabled(name, true, root, def);
  } catch (error) {
    showError(error);
    return false;
  }
  showToast({ kind: "ok", text: `${name} is ready for your agents in this folder.` });
  return true;
}
