/** The pages of the settings window, in the order and groups of its navigation. */
import type { ComponentType } from "react";
import type { IconName } from "../app/icons/Icon.tsx";
import { ModulesSettingsPage } from "../app/modules/ModulesSettingsPage.tsx";
import { BUILT } from "../services/modules/index.ts";
import { CloudAgentsPage } from "./cloudAgents/CloudAgentsPage.tsx";
import { AgentsPage } from "./pages/AgentsPage.tsx";
import { AppearancePage } from "./pages/AppearancePage.tsx";
import { BetaPage } from "./pages/BetaPage.tsx";
import { GeneralPage } from "./pages/GeneralPage.tsx";
import { GitPage } from "./pages/GitPage.tsx";
import { HooksPage } from "./pages/HooksPage.tsx";
import { IndexingPage } from "./pages/IndexingPage.tsx";
import { ModelsPage } from "./pages/ModelsPage.tsx";
import { NetworkPage } from "./pages/NetworkPage.tsx";
import { PluginsPage } from "./pages/PluginsPage.tsx";
import { RulesPage } from "./pages/RulesPage.tsx";
import { TabPage } from "./pages/TabPage.tsx";
import { ToolsPage } from "./pages/ToolsPage.tsx";
import { UsagePage } from "./pages/UsagePage.tsx";
import { WorktreesPage } from "./pages/WorktreesPage.tsx";

export interface SettingsPageProps {
  onSignOut(): void;
  /** Opens the list of all language models. */
  onManageModels(): void;
  /** Shows what Connect offers, all of it or what the words find. */
  onBrowseMarketplace(words?: string): void;
}

interface SettingsPageInfo {
  id: string;
  label: string;
  icon: IconName;
  Page: ComponentType<SettingsPageProps>;
}

const GENERAL: SettingsPageInfo[] = [
  { id: "general", label: "General", icon: "settings", Page: GeneralPage },
  // With one module there is nothing to choose.
  ...(BUILT.size > 1
    ? [{ id: "modules", label: "Modules", icon: "layout-dashboard", Page: ModulesSettingsPage } as const]
    : []),
  { id: "appearance", label: "Appearance", icon: "sun", Page: AppearancePage },
  { id: "plan", label: "Plan & Usage", icon: "gauge", Page: UsagePage },
  { id: "agents", label: "Agents", icon: "bot", Page: AgentsPage },
  { id: "cloud", label: "Cloud Agents", icon: "cloud", Page: CloudAgentsPage },
  { id: "git", label: "Git, Commits & PRs", icon: "git-branch", Page: GitPage },
  { id: "tab", label: "Tab", icon: "arrow-right", Page: TabPage },
  { id: "models", label: "Models", icon: "layers", Page: ModelsPage },
  { id: "worktrees", label: "Worktrees", icon: "git-branch", Page: WorktreesPage },
];

const EXTENSIONS: SettingsPageInfo[] = [
  { id: "plugins", label: "Plugins", icon: "braces", Page: PluginsPage },
  { id: "rules", label: "Rules, Skills, Subagents", icon: "book", Page: RulesPage },
  { id: "tools", label: "Tools & MCPs", icon: "wand", Page: ToolsPage },
  { id: "hooks", label: "Hooks", icon: "play", Page: HooksPage },
  { id: "indexing", label: "Indexing", icon: "server", Page: IndexingPage },
  { id: "network", label: "Network", icon: "globe", Page: NetworkPage },
  { id: "beta", label: "Beta", icon: "bug", Page: BetaPage },
];

export const SETTINGS_NAV: readonly (readonly SettingsPageInfo[])[] = [GENERAL, EXTENSIONS];
export const SETTINGS_PAGES: readonly SettingsPageInfo[] = SETTINGS_NAV.flat();
