/**
 * The tabs of the dock. They live as long as the window; views show them, and any part of the workbench may open
 * one.
 */

import type { FileRequest } from "../../app/documents/filePlaces.ts";
import type { IconName } from "../../app/icons/Icon.tsx";
import { agentWorktreeOf } from "../../lib/agentWorktrees.ts";
import type { PaneAddress } from "../../lib/bridgeTypes.ts";
import { createListeners } from "../../lib/listeners.ts";
import { addressIn, getBrowserUrl, setBrowserUrl } from "../../services/browser/index.ts";
import { onWorktreeRemoved } from "../../services/git/worktrees.ts";
import type { SshTarget } from "../../services/ssh.ts";
import { joinTabs, type takeOverTerminals } from "../../services/terminals.ts";
import { getWorkspaceRoot } from "../../services/workspace/index.ts";
import type { PageRequest } from "../browser/BrowserPane.tsx";
import { turnToTool } from "../closing.ts";
import { terminalName } from "../terminal/folderTerminals.ts";

export type DockTool = "editor" | "browser" | "terminal" | "ssh" | "scm" | "image" | "canvas" | "memory";

interface ToolInfo {
  icon: IconName;
  label: string;
  shortcut?: string;
  /** The tool is opened for something; the menu has nothing to open it for. */
  onRequestOnly?: boolean;
}

export const DOCK_TOOLS: Record<DockTool, ToolInfo> = {
  editor: { icon: "files", label: "Editor" },
  browser: { icon: "globe", label: "Browser" },
  terminal: { icon: "terminal", label: "Terminal", shortcut: "⌘J" },
  ssh: { icon: "terminal", label: "SSH", onRequestOnly: true },
  scm: { icon: "git-branch", label: "Source Control" },
  image: { icon: "image", label: "Image" },
  canvas: { icon: "layers", label: "Canvas" },
  memory: { icon: "book", label: "Memory" },
};

export const isDockTool = (tool: string): tool is DockTool => Object.hasOwn(DOCK_TOOLS, tool);

export interface DockTab {
  id: number;
  tool: DockTool;
  title: string;
  ssh?: SshTarget;
  /** Folder in which a terminal began. */
  cwd?: string;
  /** That folder was removed under its shell, which doesn't see one that has come in its place. */
  isCutOff?: boolean;
  /** Something was done in the terminal. */
  isUsed?: boolean;
  /** What an editor was asked to show last. */
  file?: FileRequest;
  /** What a browser was asked to show last. */
  page?: PageRequest;
}

export interface DockState {
  /** Whether the dock is on the screen. */
  open: boolean;
  /** The user has opened it, and wants to type there. */
  asked: boolean;
  tabs: readonly DockTab[];
  /** Id of the shown tab. */
  active: number;
  /** The open folder when a terminal was chosen last. */
  terminalRoot: string;
}

let state: DockState = { open: false, asked: false, tabs: [], active: 0, terminalRoot: "" };
let lastId = 0;
const listeners = createListeners();

export const getDock = (): DockState => state;
export const onDockChange = (listener: () => void): (() => void) => listeners.add(listener);

function update(change: Partial<DockState>): void {
  state = { ...state, asked: state.asked || change.open === true, ...change };
  listeners.notify();
}

/** Names the tab, and after a reload what it has shown: the program that its terminal runs, or its page. */
export const dockTabName = ({ id }: Pick<DockTab, "id">): string => `dock-tab-${id}`;
const idsIn = (name: string): number[] => {
  const id = Number(name.slice("dock-tab-".length));
  return name === dockTabName({ id }) ? [id] : [];
};

/** The dock as it can come back after quitting. */
export function getDockTerminals(): DockState {
  const tabs = state.tabs.flatMap(({ id, tool, title, cwd, isUsed }) =>
    tool === "terminal" ? [{ id, tool, title, cwd, isUsed }] : [],
  );
  return { ...state, tabs };
}

/** The addresses of all pages, also of those that wait to be looked at. */
export const getDockAddresses = (): PaneAddress[] =>
  state.tabs.flatMap((tab) => {
    const pane = dockTabName(tab);
    const url = tab.tool === "browser" && (addressIn(pane) ?? tab.page?.url);
    return url ? [{ pane, url }] : [];
  });

export async function restoreDock(
  former: Awaited<ReturnType<typeof takeOverTerminals>>,
  addresses: readonly PaneAddress[],
  before: DockState,
): Promise<void> {
  const running = former.flatMap(({ id: name, tab: { cwd, ssh } }): DockTab[] => {
    const tool = ssh ? "ssh" : "terminal";
    const title = ssh?.label ?? DOCK_TOOLS[tool].label;
    return idsIn(name).map((id) => ({ id, tool, title, cwd, ssh, isUsed: true }));
  });
  const pages = addresses.flatMap(({ pane, url }): DockTab[] =>
    idsIn(pane).map((id) => ({ id, tool: "browser", title: DOCK_TOOLS.browser.label, page: { url } })),
  );
  const terminals = await joinTabs(running, before.tabs);
  const tabs = [...terminals, ...pages].toSorted((one, other) => one.id - other.id);
  const shown = tabs.find(({ id }) => id === before.active) ?? tabs.at(-1);
  if (!shown) return;
  lastId = Math.max(lastId, ...tabs.map(({ id }) => id));
  // At a start the keys are for the next message.
  update({ open: before.open, asked: running.length > 0, tabs, active: shown.id });
  nameTerminals(before.terminalRoot);
}

type TabContent = Pick<DockTab, "ssh" | "cwd" | "file" | "page">;

export function addDockTab(tool: DockTool, content: TabContent = {}): void {
  lastId += 1;
  const title = content.ssh?.label ?? DOCK_TOOLS[tool].label;
  const tab = { id: lastId, tool, title, ...content };
  if (tool === "terminal") {
    tab.cwd ??= getWorkspaceRoot();
    nameTerminals(getWorkspaceRoot());
  }
  update({ open: true, tabs: [...state.tabs, tab], active: lastId });
}

const terminalIn = (folder: string): DockTab | undefined =>
  state.tabs.findLast(({ tool, cwd, isCutOff }) => tool === "terminal" && cwd === folder && !isCutOff);

/** What runs there may still be of use, so only the user closes it. */
onWorktreeRemoved((worktree) => {
  const cutOff = (tab: DockTab): DockTab =>
    tab.tool === "terminal" && agentWorktreeOf(tab.cwd ?? "") === worktree ? { ...tab, isCutOff: true } : tab;
  update({ tabs: state.tabs.map(cutOff) });
});

/** For work that goes on beside the open folder, as in an agent's own copy of it. */
export function showTerminalIn(folder: string): void {
  const own = terminalIn(folder);
  // The terminal was asked for, whichever folder is open by now.
  nameTerminals(getWorkspaceRoot());
  if (own) showDockTab(own.id);
  else addDockTab("terminal", { cwd: folder });
}

function nameTerminals(root: string): void {
  const rename = (tab: DockTab): DockTab =>
    tab.tool === "terminal"
      ? { ...tab, title: terminalName(tab.cwd ?? "", root, DOCK_TOOLS.terminal.label) }
      : tab;
  update({ tabs: state.tabs.map(rename), terminalRoot: root });
}

export function markTerminalUsed(id: number): void {
  if (state.tabs.some((tab) => tab.id === id && !tab.isUsed))
    update({ tabs: state.tabs.map((tab) => (tab.id === id ? { ...tab, isUsed: true } : tab)) });
}

export function showFolderTerminal(root: string): void {
  // Without a folder, as while the window starts, they stay.
  if (!root || root === state.terminalRoot) return;
  nameTerminals(root);
  update({
    tabs: state.tabs.filter(({ tool, cwd, isUsed }) => tool !== "terminal" || isUsed || cwd === root),
  });
  const own = terminalIn(root);
  if (own) showDockTab(own.id);
  else addDockTab("terminal");
}

/** The last of the remaining tabs takes the place of a closed one; with none left the dock closes. */
export function closeDockTab(id: number): void {
  const tabs = state.tabs.filter((tab) => tab.id !== id);
  const active = state.active === id ? (tabs.at(-1)?.id ?? 0) : state.active;
  update({ tabs, active, open: state.open && tabs.length > 0 });
}

export const showDockTab = (id: number): void => update({ active: id, open: true });

/** An empty dock opens on the browser. */
export function setDockOpen(open: boolean): void {
  if (open && state.tabs.length === 0) addDockTab("browser", { page: { url: getBrowserUrl() } });
  else update({ open });
}

/** In the tool's shown tab, else in the newest one of its kind, else in a new one. */
function openIn(tool: DockTool, content: TabContent): void {
  const fitting = state.tabs.filter((tab) => tab.tool === tool);
  const tab = fitting.find(({ id }) => id === state.active) ?? fitting.at(-1);
  if (!tab) addDockTab(tool, content);
  else {
    const tabs = state.tabs.map((other) => (other === tab ? { ...tab, ...content } : other));
    update({ open: true, active: tab.id, tabs });
  }
}

/**
 * Leads to the terminal that is there, and away from it: it comes and goes with everything that runs in it. Whoever
 * sees it and types elsewhere wants to go there; a command must not land in a message.
 */
export function toggleDockTerminal(): void {
  const shown = state.tabs.find(({ id }) => id === state.active);
  if (!state.open || shown?.tool !== "terminal") openIn("terminal", {});
  else if (!turnToTool(dockTabName(shown))) setDockOpen(false);
}

/** All tabs of it would show the same. */
export const openSourceControl = (): void => openIn("scm", {});
export const openFile = (file: FileRequest): void => openIn("editor", { file });

export function openPage(url: string): void {
  setBrowserUrl(url);
  openIn("browser", { page: { url } });
}
