/** The modules of the suite and the optional tools, in the order of the sidebar and of the shortcuts. */
export const MODULE_IDS = ["build", "run", "design", "spaces", "manage", "varo", "connect", "core"] as const;
/**
 * Derived from the list, so a new id there becomes part of the type.
 */
export type ModuleId = (typeof MODULE_IDS)[number];
export const TOOL_MODULE_IDS = ["chat", "mail", "automations"] as const;
export type ToolId = (typeof TOOL_MODULE_IDS)[number];

/**
 * `satisfies` makes the type check fail when a module has no entry here, while `as const` keeps
 * the exact texts as types.
 */
export const MODULE_INFO = {
  build: { label: "Build", icon: "code", tagline: "Agents that write, test and ship your code." },
  run: { label: "Run", icon: "users", tagline: "Hire VAROs — AI agents that work for your business." },
  design: {
    label: "Design",
    icon: "palette",
    tagline: "Design agents for images, video, voice and music.",
  },
  spaces: {
    label: "Spaces",
    icon: "message-square",
    tagline: "Chat, calls and docs with your team and @varo.",
  },
  manage: {
    label: "Manage",
    icon: "layout-dashboard",
    tagline: "Dashboards and business suites, built by AI.",
  },
  varo: { label: "VARO", icon: "bot", tagline: "Your assistant, on this device or in the cloud." },
  connect: { label: "Connect", icon: "plug", tagline: "MCP servers, plugins and skills." },
  core: { label: "Core", icon: "git-branch", tagline: "Git hosting, pull requests and cloud services." },
} as const satisfies Record<ModuleId, { label: string; icon: string; tagline: string }>;

/**
 * Checked against ToolId in the same way as the modules above.
 */
export const TOOL_MODULE_INFO = {
  chat: {
    label: "Chat",
    icon: "message-square",
    tagline: "Talk to any model, compare answers, personas and knowledge.",
  },
  mail: { label: "Mail", icon: "mail", tagline: "Your inboxes next to your work, with AI drafts." },
  automations: {
    label: "Automations",
    icon: "zap",
    tagline: "Agents that run on a schedule or when something happens.",
  },
} as const satisfies Record<ToolId, { label: string; icon: string; tagline: string }>;

/**
 * Built from the full list, so each module counts as released. An id left out would depend on the
 * preview list or the staff flag.
 */
export const RELEASED_MODULES: ReadonlySet<ModuleId> = new Set(MODULE_IDS);
/** Can be neither hidden nor turned off. */
export const ALWAYS_ON_MODULES: ReadonlySet<ModuleId> = new Set<ModuleId>(["build"]);
/** Seen by staff before they are released. */
export const STAFF_PREVIEW_MODULES: readonly ModuleId[] = ["run", "varo", "spaces"];

/**
 * The number is the place in MODULE_IDS, so "build" is 1 and "core" is 8. Reordering the list
 * moves the shortcuts, here and in moduleForShortcut alike.
 */
export const moduleShortcutLabel = (id: ModuleId): string => `⌘⌥${MODULE_IDS.indexOf(id) + 1}`;

/** Judged by the physical key: with Alt many layouts type another character. */
export function moduleForShortcut(
  event: Pick<KeyboardEvent, "code" | "metaKey" | "ctrlKey" | "altKey" | "shiftKey">,
): ModuleId | null {
  // Either Command or Control will do, but Alt is required and Shift rules the shortcut out.
  if (!(event.metaKey || event.ctrlKey) || !event.altKey || event.shiftKey) return null;
  // The range matches the eight modules and has to grow with the list. "Digit3" gives "3", which
  // is index 2 and so "design"; digits on the number pad have other codes and don't match.
  const place = /^Digit([1-8])$/.exec(event.code)?.[1];
  return place ? (MODULE_IDS[Number(place) - 1] ?? null) : null;
}
