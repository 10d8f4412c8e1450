/** Asks for the organisation's policy for MCP servers, at the start and every ten minutes, and carries it out. */
import { saveOrgVerdicts } from "../../services/mcp/index.ts";
import { getWorkspaceRoot, onWorkspaceRootChanged } from "../../services/workspace/index.ts";
import { getOrgMcpPolicy, refreshOrgMcpPolicy } from "./orgPolicy.ts";

const EVERY_MS = 10 * 60 * 1000;

/** Only who has a policy needs the catalog, which is large. */
async function enforce(): Promise<void> {
  if (!getOrgMcpPolicy().managed) return saveOrgVerdicts({});
  const { enforceOrgMcpPolicy } = await import("./enforce.ts");
  await enforceOrgMcpPolicy(getWorkspaceRoot() || undefined).catch(() => {});
}

/** Runs as long as the window is shown. */
export function followOrgMcpPolicy(): () => void {
  const stop = new AbortController();
  const round = async () => {
    const { managed } = await refreshOrgMcpPolicy(stop.signal);
    // Servers of the organisation's own catalog would pass for unknown ones.
    if (managed) await (await import("../catalog/marketplace.ts")).refreshMarketplaceCatalog();
    if (!stop.signal.aborted) await enforce();
  };
  void round();
  // A folder brings servers of its own.
  const unfollow = onWorkspaceRootChanged(() => void enforce());
  const timer = setInterval(() => void round(), EVERY_MS);
  return () => {
    unfollow();
    clearInterval(timer);
    stop.abort();
  };
}
