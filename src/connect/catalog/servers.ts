/** MCP servers that the makers of well-known services run or publish themselves. */
import type { McpServerDef } from "../../services/mcp/index.ts";
import rows from "./servers.json" with { type: "json" };
import type { MarketplaceItem } from "./types.ts";

/** The last is the address of a server that needs nothing else. */
type Row = [id: string, name: string, category: string, description: string, def: string | McpServerDef];

export const MCP_CATALOG_ITEMS: readonly MarketplaceItem[] = (rows as Row[]).map(
  ([id, name, category, description, def]) => ({
    id,
    name,
    kind: "mcp",
    category,
    description,
    mcp: { name: id, def: typeof def === "string" ? { type: "http", url: def } : def },
  }),
);
