/** The pages of the settings window, in the order and groups of its navigation. */
import type { ComponentType } from "react";
import type { IconName } from "../app/icons/Icon.tsx";
import { ModulesSettingsPage } from "../app/modules/ModulesSettingsPage.tsx";
import { BUILT } from "../services/modules/index.ts";
import { AgentsPage } from "./pages/AgentsPage.tsx";
import { AppearancePage } from "./pages/AppearancePage.tsx";
import { GeneralPage } from "./pages/GeneralPage.tsx";
import { GitPage } from "./pages/GitPage.tsx";
import { HooksPage } from "./pages/HooksPage.tsx";
import { ModelsPage } from "./pages/ModelsPage.tsx";
import { NetworkPage } from "./pages/NetworkPage.tsx";
import { RulesPage } from "./pages/RulesPage.tsx";
import { TabPage } from "./pages/TabPage.tsx";
import { ToolsPage } from "./pages/ToolsPage.tsx";
import { UpdatesPage } from "./pages/UpdatesPage.tsx";
import { UsagePage } from "./pages/UsagePage.tsx";

export interface SettingsPageProps {
  onSignOut(): void;
  /** Opens the list of all language models. */
  onManageModels(): void;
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
  { id: "git", label: "Git, Commits & PRs", icon: "git-branch", Page: GitPage },
  { id: "tab", label: "Tab", icon: "arrow-right", Page: TabPage },
  { id: "models", label: "Models", icon: "layers", Page: ModelsPage },
];

const EXTENSIONS: SettingsPageInfo[] = [
  { id: "rules", label: "Rules & Skills", icon: "book", Page: RulesPage },
  { id: "tools", label: "Tools & MCPs", icon: "wand", Page: ToolsPage },
  { id: "hooks", label: "Hooks", icon: "play", Page: HooksPage },
  { id: "network", label: "Network", icon: "globe", Page: NetworkPage },
  { id: "updates", label: "Updates", icon: "refresh", Page: UpdatesPage },
];

export const SETTINGS_NAV: readonly (readonly SettingsPageInfo[])[] = [GENERAL, EXTENSIONS];
export const SETTINGS_PAGES: readonly SettingsPageInfo[] = SETTINGS_NAV.flat();
