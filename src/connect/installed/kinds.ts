/*
 * Names, icons and empty texts for the kinds of the installed list, tied together by one set of
 * keys.
 */
import type { IconName } from "../../app/icons/Icon.tsx";

/** The tabs of the page, in their order. */
export const INSTALLED_KIND_FILTERS = {
  all: "All",
  agent: "Subagents",
  skill: "Skills",
  instruction: "Instructions",
  hook: "Hooks",
  mcp: "MCP",
} as const;
/**
 * Taken from the keys above, so a new tab doesn't compile until it has an icon and an empty text
 * too.
 */
export type InstalledFilter = keyof typeof INSTALLED_KIND_FILTERS;

export const INSTALLED_KIND_ICONS: Record<InstalledFilter, IconName> = {
  all: "sparkles",
  agent: "user",
  skill: "sparkles",
  instruction: "book",
  hook: "settings",
  mcp: "server",
};

/**
 * The list cuts each text after its first sentence, which becomes the title. That sentence must
 * hold no other full stop and be followed by a space and more text.
 */
export const INSTALLED_EMPTY_TEXTS: Record<InstalledFilter, string> = {
  all: "Nothing installed yet. Connect has servers, skills and subagents ready to add.",
  agent: "No subagents. These live in .tarnwick/agents and handle a narrow job on their own.",
  skill:
    "No skills. A skill is written guidance on when to reach for a tool — add one from Connect or write it in .tarnwick/skills.",
  instruction:
    "No project rules. Create a .tarnwickrules file to give every agent standing instructions for this repo.",
  hook: "No hooks. These run a command or a prompt at a point in the agent's turn, from .tarnwick/hooks.json.",
  mcp: "No MCP servers. These give the agent tools it does not ship with — Slack, GitHub, your database.",
};
