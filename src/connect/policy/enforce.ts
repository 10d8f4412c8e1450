/** Carries out what the organisation has decided about MCP servers, at the start and every ten minutes. */
import { createLocalStore } from "../../services/localStore.ts";
import { fetchMcpServers, setMcpServerEnabled } from "../../services/mcp/index.ts";
import { getWorkspaceRoot, onWorkspaceRootChanged } from "../../services/workspace/index.ts";
import {
  listMarketplaceItems,
  marketplaceIdForMcpServer,
  refreshMarketplaceCatalog,
} from "../catalog/marketplace.ts";
import { canInstall } from "../install/folder.ts";
import { installItem } from "../install/install.ts";
import { getOrgMcpPolicy, mcpPolicyVerdict, refreshOrgMcpPolicy } from "./orgPolicy.ts";

const EVERY_MS = 10 * 60 * 1000;

/** What was switched on once for this user, who may have removed it since. */
const offered = createLocalStore<string[]>({
  key: "tarnwick.mcp.orgOffered",
  read: (stored) => (Array.isArray(stored) ? stored.map(String) : []),
});

interface PolicyChanges {
  /** Names of servers. */
  disabled: string[];
  /** Ids of catalog items. */
  installed: string[];
}

/** What fails is tried again at the next round. */
const succeeds = (work: Promise<unknown>): Promise<boolean> =>
  work.then(
    () => true,
    () => false,
  );

export async function enforceOrgMcpPolicy(root?: string): Promise<PolicyChanges> {
  const policy = getOrgMcpPolicy();
  const changes: PolicyChanges = { disabled: [], installed: [] };
  if (!policy.managed) return changes;
  const servers = await fetchMcpServers(root);
  for (const { name, state } of servers) {
    if (state === "disabled") continue;
    if (mcpPolicyVerdict(policy, marketplaceIdForMcpServer(name)) !== "blocked") continue;
    if (await succeeds(setMcpServerEnabled(name, false, root))) changes.disabled.push(name);
  }
  if (!root || !canInstall(root)) return changes;

  const present = new Set(servers.map(({ name }) => name));
  const items = listMarketplaceItems();
  /** Answers whether it is there now. */
  const provide = async (id: string): Promise<boolean> => {
    const item = items.find((other) => other.id === id);
    if (!item?.mcp || item.org === "blocked") return false;
    if (present.has(item.mcp.name)) return true;
    if (!(await succeeds(installItem(item, root, { agreed: false })))) return false;
    present.add(item.mcp.name);
    changes.installed.push(id);
    return true;
  };
  for (const id of policy.required) await provide(id);
  for (const id of policy.default_on) {
    if (!offered.get().includes(id) && (await provide(id))) offered.set((ids) => [...ids, id]);
  }
  return changes;
}

/** Runs as long as the window is shown. */
export function followOrgMcpPolicy(): () => void {
  const stop = new AbortController();
  const round = async () => {
    const { managed } = await refreshOrgMcpPolicy(stop.signal);
    // Servers of the organisation's own catalog would pass for unknown ones.
    if (managed) await refreshMarketplaceCatalog();
    if (!stop.signal.aborted) await enforce();
  };
  const enforce = () => enforceOrgMcpPolicy(getWorkspaceRoot() || undefined).catch(() => {});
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
