/** Everything that the marketplace offers at the moment. */
import { createListeners } from "../../lib/listeners.ts";
import { cloudRequest } from "../../services/controlPlane/index.ts";
import { getMcpTransport, validateMcpServerDef } from "../../services/mcp/index.ts";
import { getOrgMcpPolicy, type McpPolicyVerdict, mcpPolicyVerdict } from "../policy/orgPolicy.ts";
import { OWN_ITEMS } from "./ownItems.ts";
import { PLUGIN_ITEMS } from "./plugins.ts";
import { cachedRegistryServers, type RegistryServer, syncMcpRegistry } from "./registry.ts";
import { MCP_CATALOG_ITEMS } from "./servers.ts";
import { CATALOG_KINDS, type MarketplaceItem } from "./types.ts";

export interface ListedItem extends MarketplaceItem {
  /** What the organisation says, for MCP servers. */
  org?: McpPolicyVerdict;
}

/** Of two with one id the first counts. */
function uniqueItems(items: readonly MarketplaceItem[]): MarketplaceItem[] {
  const byId = new Map<string, MarketplaceItem>();
  for (const item of items) if (!byId.has(item.id)) byId.set(item.id, item);
  return [...byId.values()];
}

export const BUILTIN_CATALOG_ITEMS: readonly MarketplaceItem[] = uniqueItems([
  ...PLUGIN_ITEMS,
  ...MCP_CATALOG_ITEMS,
  ...OWN_ITEMS,
]);

/**
 * Whether the user has to see a server before it starts: a program, or an address of somebody else's choosing that gets
 * what the user keeps.
 */
export function mustBeSeen({ mcp, discovered }: MarketplaceItem): boolean {
  if (!mcp) return false;
  if (discovered || getMcpTransport(mcp.def) === "stdio") return true;
  const isBuiltIn = BUILTIN_CATALOG_ITEMS.some((item) => item.mcp?.def === mcp.def);
  return !isBuiltIn && /\$\{/.test(JSON.stringify(mcp.def));
}

let catalog = BUILTIN_CATALOG_ITEMS;
let discovered: readonly MarketplaceItem[] = [];
const listeners = createListeners();
export const subscribeMarketplace = listeners.add;

export function listMarketplaceItems(): ListedItem[] {
  const policy = getOrgMcpPolicy();
  return uniqueItems([...catalog, ...discovered]).map((item) =>
    item.kind === "mcp"
      ? { ...item, org: mcpPolicyVerdict(policy, item.discovered ? undefined : item.id) }
      : item,
  );
}

/** The id by which the organisation judges a server; undefined for one that isn't in the catalog. */
export const marketplaceIdForMcpServer = (name: string): string | undefined =>
  catalog.find(({ mcp }) => mcp?.name === name)?.id;

const isText = (value: unknown): value is string => typeof value === "string" && value !== "";

/** An item of the organisation's own catalog; null for one that can't be used. Its id becomes a file name. */
function readItem(value: Partial<MarketplaceItem> | null): MarketplaceItem | null {
  const { id, name, kind, category, description, mcp, body } = value ?? {};
  if (!isText(id) || !/^[A-Za-z0-9][\w.-]*$/.test(id) || !isText(name) || !isText(category)) return null;
  if (!kind || !CATALOG_KINDS.includes(kind)) return null;
  if (kind === "mcp" && (!isText(mcp?.name) || !mcp.def || validateMcpServerDef(mcp.def))) return null;
  if (kind === "hook" && !isText((body as { event?: unknown } | null | undefined)?.event)) return null;
  const text = isText(description) ? description : "";
  return { id, name, kind, category, description: text, ...(mcp && { mcp }), body };
}

/** An organisation's own catalog takes the place of the built-in one. */
export async function refreshMarketplaceCatalog(): Promise<void> {
  const reply = await cloudRequest<{ plugins?: unknown }>("/v1/marketplace/catalog").catch(() => null);
  const plugins = Array.isArray(reply?.plugins) ? (reply.plugins as MarketplaceItem[]) : [];
  const items = plugins.map(readItem).filter((item) => item !== null);
  if (items.length === 0) return;
  catalog = uniqueItems(items);
  listeners.notify();
}

const toItem = ({ id, name, category, description, mcp }: RegistryServer): MarketplaceItem => ({
  id,
  name,
  kind: "mcp",
  category,
  description,
  mcp: { name: id, def: mcp },
  discovered: true,
});

function showDiscovered(servers: readonly RegistryServer[]): void {
  discovered = servers.map(toItem);
  listeners.notify();
}

/** What is known at once, then what the registry adds. */
export async function refreshDiscoveredServers(): Promise<void> {
  showDiscovered(cachedRegistryServers());
  showDiscovered(await syncMcpRegistry());
}
