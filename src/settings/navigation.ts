/** The entries of the settings window's navigation, without the code of their pages: the palette lists them too. */
import type { IconName } from "../app/icons/Icon.tsx";
import type { SettingsPageId } from "./settingsPages.ts";

interface SettingsEntry {
  /**
   * Typed by the page ids, so an entry naming an unknown page fails the type check. The id tells
   * entries apart; icons may repeat, as `git-branch` does.
   */
  id: SettingsPageId;
  label: string;
  icon: IconName;
}

const GENERAL: SettingsEntry[] = [
  { id: "general", label: "General", icon: "settings" },
  { id: "modules", label: "Modules", icon: "layout-dashboard" },
  { id: "appearance", label: "Appearance", icon: "sun" },
  { id: "plan", label: "Plan & Usage", icon: "gauge" },
  { id: "agents", label: "Agents", icon: "filter" },
  { id: "git", label: "Git, Commits & PRs", icon: "git-branch" },
  { id: "tab", label: "Tab", icon: "arrow-right" },
  { id: "models", label: "Models", icon: "layers" },
  { id: "cloud", label: "Cloud Agents", icon: "cloud" },
  { id: "worktrees", label: "Worktrees", icon: "git-branch" },
];

const EXTENSIONS: SettingsEntry[] = [
  { id: "plugins", label: "Plugins", icon: "braces" },
  { id: "rules", label: "Rules, Skills, Subagents", icon: "book" },
  { id: "tools", label: "Tools & MCPs", icon: "wand" },
  { id: "hooks", label: "Hooks", icon: "play" },
  { id: "indexing", label: "Indexing", icon: "server" },
  { id: "network", label: "Network", icon: "globe" },
  { id: "beta", label: "Beta", icon: "bug" },
];

/**
 * Keeps the two groups apart, in order, for callers that need the grouping.
 */
export const SETTINGS_NAV: readonly (readonly SettingsEntry[])[] = [GENERAL, EXTENSIONS];
/**
 * The same entry objects in one list, General's ten before the seven extensions. It is flattened
 * once when the module loads, so a new entry belongs in one of the arrays above and reaches both
 * exports from there.
 */
export const SETTINGS_ENTRIES: readonly SettingsEntry[] = SETTINGS_NAV.flat();
