/** Carries out what the organisation has decided about MCP servers. */
import { createLocalStore } from "../../services/localStore.ts";
import {
  fetchMcpServers,
  type OrgVerdict,
  saveOrgVerdicts,
  setMcpServerEnabled,
} from "../../services/mcp/index.ts";
import { listMarketplaceItems, marketplaceIdForMcpServer } from "../catalog/marketplace.ts";
import { canInstall } from "../install/folder.ts";
import { installForOrganization } from "../install/install.ts";
import { getOrgMcpPolicy, mcpPolicyVerdict } from "./orgPolicy.ts";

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

/**
 * Works in two passes: blocked servers are switched off first, then required and default items are
 * installed, which needs a folder that can take installs. It rejects when the servers can't be
 * fetched, while a single failed switch or install is just left out of the result.
 */
export async function enforceOrgMcpPolicy(root?: string): Promise<PolicyChanges> {
  const policy = getOrgMcpPolicy();
  const changes: PolicyChanges = { disabled: [], installed: [] };
  if (!policy.managed) return changes;
  const servers = await fetchMcpServers(root);
  let verdicts: Record<string, OrgVerdict> = {};
  for (const { name, state } of servers) {
    const verdict = mcpPolicyVerdict(policy, marketplaceIdForMcpServer(name));
    // Only the exceptions are recorded: a server without an entry is an allowed one.
    if (verdict !== "allowed") verdicts[name] = verdict;
    // A blocked server that is off already needs no call and isn't reported as a change again.
    if (verdict !== "blocked" || state === "disabled") continue;
    if (await succeeds(setMcpServerEnabled(name, false, root))) changes.disabled.push(name);
  }
  saveOrgVerdicts(verdicts);
  if (!root || !canInstall(root)) return changes;

  const present = new Set(servers.map(({ name }) => name));
  const items = listMarketplaceItems();
  /** Answers whether it is there now. */
  const provide = async (id: string): Promise<boolean> => {
    const item = items.find((other) => other.id === id);
    if (!item?.mcp || item.org === "blocked") return false;
    // Counts as provided but not as installed by this round. A default item found here is
    // therefore marked as offered as well.
    if (present.has(item.mcp.name)) return true;
    if (!(await succeeds(installForOrganization(item, root)))) return false;
    // An id that is both required and on by default is found present the second time, and so is
    // installed once.
    present.add(item.mcp.name);
    changes.installed.push(id);
    if (policy.required.includes(id)) {
      // The verdicts were saved before this server was there, so its own is added now.
      verdicts = { ...verdicts, [item.mcp.name]: "required" };
      saveOrgVerdicts(verdicts);
    }
    return true;
  };
  for (const id of policy.required) await provide(id);
  for (const id of policy.default_on) {
    if (!offered.get().includes(id) && (await provide(id))) offered.set((ids) => [...ids, id]);
  }
  return changes;
}
