import type { IconName } from "../../app/icons/Icon.tsx";
import type { CatalogKind } from "../catalog/types.ts";

export const KIND_ICONS: Record<CatalogKind, IconName> = {
  skill: "sparkles",
  rule: "book",
  subagent: "user",
  hook: "settings",
  mcp: "server",
};

export const KIND_LABELS: Record<CatalogKind, string> = {
  skill: "Skill",
  rule: "Rule",
  subagent: "Subagent",
  hook: "Hook",
  mcp: "MCP Server",
};

/** Where each kind lands in the folder; a rule goes into the file that is in force. */
export const INSTALL_PATHS: Record<Exclude<CatalogKind, "rule">, string> = {
  skill: ".tarnwick/skills",
  subagent: ".tarnwick/agents",
  hook: ".tarnwick/hooks.json",
  mcp: ".tarnwick/mcp.json",
};
