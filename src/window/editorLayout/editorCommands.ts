/** What the palette of the editor layout offers. */
import type { PaletteCommand } from "../../app/palette/CommandPalette.tsx";
import { requestSettings } from "../../services/buses.ts";
import { codeCommands } from "../codeCommands.ts";
import { showMainView } from "../mainView.ts";
import { themeCommands } from "../themeCommands.ts";
import { recentWorkspaceCommands, workspaceCommands } from "../workspaceCommands.ts";
import { openActivity, togglePane } from "./editorPanes.ts";

/**
 * The actions that the list cannot reach through a store or a bus; the view that opens the palette
 * hands them in.
 */
export interface EditorCommandTargets {
  showCheckpoints(): void;
  showLanguageModels(): void;
  signOut(): void;
}

/**
 * Entries carry no section, because it is added to all of them at the end.
 */
type Entry = Omit<PaletteCommand, "section">;

/**
 * Also given to workspaceCommands, whose entries stand among the ones written here.
 */
const SECTION = "Commands";

/**
 * The result is a snapshot: recent workspaces and the other borrowed lists are asked for on each
 * call, so a caller that keeps the array keeps their state of that moment.
 */
export function editorCommands(targets: EditorCommandTargets): PaletteCommand[] {
  // A shortcut is only text here and binds no key. The title bar repeats the signs for the
  // terminal and the agent panel in its labels, so a changed key has to be changed there too.
  const commands: Entry[] = [
    {
      id: "toggle-terminal",
      title: "Toggle Terminal",
      icon: "terminal",
      shortcut: "⌘J",
      // For the terminal togglePane also sets terminalAsked: a closed one opens with both flags
      // true and so wants the keys, an open one closes with both false.
      run: () => togglePane("terminal"),
    },
    {
      id: "toggle-agent",
      title: "Toggle Agent Panel",
      icon: "panel-right",
      shortcut: "⌘I",
      run: () => togglePane("agent"),
    },
    {
      id: "toggle-side-bar",
      title: "Toggle Side Bar",
      icon: "panel-left",
      shortcut: "⌘B",
      run: () => togglePane("sideBar"),
    },
    {
      id: "open-explorer",
      title: "Show Explorer",
      icon: "files",
      shortcut: "⇧⌘E",
      // Unlike a toggle this never closes anything: run twice, it leaves the side bar open on the
      // explorer.
      run: () => openActivity("explorer"),
    },
    ...workspaceCommands(SECTION),
    {
      id: "open-search",
      title: "Search in Files",
      icon: "search",
      shortcut: "⇧⌘F",
      // Also raises the `searches` count, say from 3 to 4, even when search is already in front.
      // SearchPanel gets it as its focusKey, so a repeated command is still noticed.
      run: () => openActivity("search"),
    },
    {
      id: "open-scm",
      title: "Source Control",
      icon: "git-branch",
      shortcut: "⇧⌘G",
      run: () => openActivity("scm"),
    },
    {
      id: "open-symbols",
      title: "Symbols / Outline",
      icon: "symbols",
      run: () => openActivity("symbols"),
    },
    { id: "open-agent", title: "Show Sessions", icon: "sparkles", run: () => openActivity("agent") },
    {
      id: "agents-window",
      title: "Open Agents Window",
      icon: "bot",
      shortcut: "⇧⌘A",
      detail: "run agents in parallel",
      run: () => showMainView("agents"),
    },
    {
      id: "checkpoints",
      title: "Checkpoints…",
      icon: "history",
      detail: "snapshot / restore",
      run: targets.showCheckpoints,
    },
    {
      id: "connect-model",
      title: "Connect a Model…",
      icon: "plug",
      detail: "address and API key",
      run: () => requestSettings("models"),
    },
    {
      id: "language-models",
      title: "Language Models…",
      icon: "sparkles",
      detail: "tools · vision · context · cost",
      run: targets.showLanguageModels,
    },
    {
      id: "settings",
      title: "Settings…",
      icon: "settings",
      detail: "model · privacy · metrics",
      run: () => requestSettings("general"),
    },
    { id: "sign-out", title: "Sign Out", icon: "log-out", run: targets.signOut },
  ];
  // The section is written after the spread, so it also replaces one that a workspace command
  // brings along. The code, recent workspace and theme commands are added unchanged, after the
  // ones above.
  return [
    ...commands.map((command) => ({ ...command, section: SECTION })),
    ...codeCommands(),
    ...recentWorkspaceCommands(),
    ...themeCommands(),
  ];
}
