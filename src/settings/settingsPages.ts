/** What each entry of the navigation shows. */
import type { ComponentType } from "react";
import { CloudAgentsPage } from "./cloudAgents/CloudAgentsPage.tsx";
import { AgentsPage } from "./pages/AgentsPage.tsx";
import { AppearancePage } from "./pages/AppearancePage.tsx";
import { BetaPage } from "./pages/BetaPage.tsx";
import { GeneralPage } from "./pages/GeneralPage.tsx";
import { GitPage } from "./pages/GitPage.tsx";
import { HooksPage } from "./pages/HooksPage.tsx";
import { IndexingPage } from "./pages/IndexingPage.tsx";
import { ModelsPage } from "./pages/ModelsPage.tsx";
import { ModulesPage } from "./pages/ModulesPage.tsx";
import { NetworkPage } from "./pages/NetworkPage.tsx";
import { PluginsPage } from "./pages/PluginsPage.tsx";
import { RulesPage } from "./pages/RulesPage.tsx";
import { TabPage } from "./pages/TabPage.tsx";
import { ToolsPage } from "./pages/ToolsPage.tsx";
import { UsagePage } from "./pages/UsagePage.tsx";
import { WorktreesPage } from "./pages/WorktreesPage.tsx";

/**
 * A page may use fewer of these props or none at all, but it can't require one that isn't named
 * here: the `satisfies` check on SETTINGS_PAGES would then fail to compile.
 */
export interface SettingsPageProps {
  onSignOut(): void;
  /** Opens the list of all language models. */
  onManageModels(): void;
  /** Shows what Connect offers, all of it or what the words find. */
  onBrowseMarketplace(words?: string): void;
}

/**
 * `satisfies` checks the components and still keeps the literal keys. With a plain Record
 * annotation SettingsPageId would widen to `string`, and a misspelt id would compile. The key is
 * what counts, not the component's name: `plan` shows UsagePage.
 */
export const SETTINGS_PAGES = {
  general: GeneralPage,
  modules: ModulesPage,
  appearance: AppearancePage,
  plan: UsagePage,
  agents: AgentsPage,
  cloud: CloudAgentsPage,
  git: GitPage,
  tab: TabPage,
  models: ModelsPage,
  worktrees: WorktreesPage,
  plugins: PluginsPage,
  rules: RulesPage,
  tools: ToolsPage,
  hooks: HooksPage,
  indexing: IndexingPage,
  network: NetworkPage,
  beta: BetaPage,
} satisfies Record<string, ComponentType<SettingsPageProps>>;
/**
 * Taken from the table, so a new entry extends this union by itself, and removing one turns the
 * places that still name it into type errors.
 */
export type SettingsPageId = keyof typeof SETTINGS_PAGES;
