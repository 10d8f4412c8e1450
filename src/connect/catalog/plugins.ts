/** Plugins: skills that others write in public repositories, some with an MCP server. */
import type { McpServerDef } from "../../services/mcp/index.ts";
import catalog from "./plugins.json" with { type: "json" };
import type { MarketplaceItem, PluginRecord, PluginSkill } from "./types.ts";

/** A plugin in the catalog's file, which names each skill once, by its folder. */
interface PluginRow extends Omit<PluginRecord, "skills"> {
  /** Begins the ids of the skills; the plugin's own id where there is none. */
  prefix?: string;
  /** Ids that don't follow from the names, under which users have these skills installed. */
  ids?: Record<string, string>;
  /** Names of skills that agents use only when the user names them. */
  manual?: readonly string[];
  /** What each is for, by its folder in the repository. */
  skills: Record<string, string>;
  mcp?: { name: string; config: McpServerDef };
}

const MAX_ID = 48;

const skillsOf = ({ id, prefix = id, ids = {}, manual = [], skills }: PluginRow): PluginSkill[] =>
  Object.entries(skills).map(([folder, description]) => {
    const name = folder.slice(folder.lastIndexOf("/") + 1).replace(/^_/, "");
    const fullName = `${name}-`.startsWith(`${prefix}-`) ? name : `${prefix}-${name}`;
    return {
      id: ids[name] ?? fullName.slice(0, MAX_ID),
      path: `${folder}/SKILL.md`,
      name,
      description,
      ...(manual.includes(name) && { modelInvocable: false }),
    };
  });

export const PLUGIN_ITEMS: readonly MarketplaceItem[] = (catalog as PluginRow[]).map((row) => {
  const { prefix: _, ids: __, manual: ___, ...facts } = row;
  const plugin: PluginRecord = { ...facts, skills: skillsOf(row) };
  return {
    id: plugin.id,
    name: plugin.name,
    kind: plugin.mcp ? "mcp" : "skill",
    category: "Plugins",
    description: plugin.description,
    bundle: plugin,
    ...(plugin.mcp && { mcp: { name: plugin.mcp.name, def: plugin.mcp.config } }),
  };
});
