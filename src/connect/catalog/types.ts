import type { McpServerDef } from "../../services/mcp/index.ts";

export const CATALOG_KINDS = ["mcp", "skill", "rule", "subagent", "hook"] as const;
export type CatalogKind = (typeof CATALOG_KINDS)[number];

/** Something that the marketplace offers. */
export interface MarketplaceItem {
  /** Names the item, and the files that it installs. */
  id: string;
  name: string;
  kind: CatalogKind;
  category: string;
  description: string;
  mcp?: { name: string; def: McpServerDef };
  /** A plugin: skills that lie in a public repository. */
  bundle?: PluginRecord;
  /** What an install writes: the text of a skill, rule or subagent, the entry of a hook. */
  body?: unknown;
  /** Found in the public registry, not in the catalog. */
  discovered?: true;
}

export interface PluginRecord {
  id: string;
  name: string;
  description: string;
  author: string;
  /** "<owner>/<name>" on GitHub. */
  repo: string;
  /** Branch. */
  ref: string;
  /** Address of an image. */
  logo?: string;
  mcp?: { name: string; config: McpServerDef };
  skills: readonly PluginSkill[];
}

export interface PluginSkill {
  id: string;
  /** Of its SKILL.md in the repository. */
  path: string;
  name: string;
  description: string;
  /** False: agents use it only when the user names it. */
  modelInvocable?: boolean;
}
