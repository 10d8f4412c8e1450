/** The tray icon with the user's recent agents. */

import path from "node:path";
import type { MenuCommand, RecentAgent } from "../src/lib/bridgeTypes.ts";
import { clip } from "../src/lib/format/clip.ts";
import { listen } from "./bridge.ts";
import type { MenuItem, Platform, Tray } from "./platform/types.ts";

const MAX_AGENTS = 5;
const MAX_NAME = 40;

export interface TrayActions {
  sendMenuCommand: (command: MenuCommand) => void;
  focusMainWindow: () => void;
  checkForUpdates: (manual: boolean) => Promise<void>;
}

/** The usable entries of what the page sent; null when it is no list. */
function parseRecentAgents(value: unknown): RecentAgent[] | null {
  if (!Array.isArray(value)) return null;
  // Filtering comes before cutting, so unusable entries don't take up places: of eight entries
  // with three bad ones, all five good ones remain. The last step drops any further fields the
  // page sent.
  return value
    .filter((entry) => typeof entry?.id === "string" && typeof entry.name === "string")
    .slice(0, MAX_AGENTS)
    .map(({ id, name }) => ({ id, name }));
}

export function trayMenu(recentAgents: RecentAgent[], actions: TrayActions): MenuItem[] {
  const { sendMenuCommand } = actions;
  const agents = recentAgents.map(
    ({ id, name }): MenuItem => ({
      label: clip(name, MAX_NAME),
      // The label may be shortened, but the command carries the whole id.
      click: () => sendMenuCommand({ command: "open-agent", arg: id }),
    }),
  );
  return [
    { label: "Recent Agents", enabled: false },
    ...(agents.length > 0 ? agents : [{ label: "No recent agents", enabled: false }]),
    { type: "separator" },
    { label: "New Agent", click: () => sendMenuCommand({ command: "new-agent" }) },
    { type: "separator" },
    { label: "Open Tarnwick", click: actions.focusMainWindow },
    { label: "Settings…", click: () => sendMenuCommand({ command: "settings" }) },
    { label: "Check for Updates…", click: () => void actions.checkForUpdates(true) },
    { type: "separator" },
    { role: "quit", label: "Quit Tarnwick" },
  ];
}

/** Listens for recent agents at once; the icon comes with `buildTray`, unless the user wants none. */
export function registerTray(platform: Platform, actions: TrayActions) {
  let tray: Tray | null = null;
  // Null until `buildTray` has run; until then no message from the page can bring up an icon.
  let bundle: string | null = null;
  let isWanted = true;
  let recentAgents: RecentAgent[] = [];
  const rebuildTrayMenu = () => tray?.setMenu(trayMenu(recentAgents, actions));

  listen(platform.ipc, "tray:recent-agents", (_event, agents) => {
    const parsed = parseRecentAgents(agents);
    // An unreadable message leaves the menu as it is, whereas an empty list does clear it.
    if (!parsed) return;
    recentAgents = parsed;
    rebuildTrayMenu();
  });
  listen(platform.ipc, "tray:shown", (_event, on) => {
    // Only an explicit false hides the icon; a missing value counts as shown.
    isWanted = on !== false;
    showOrHide();
  });

  function showOrHide(): void {
    if (!isWanted) {
      tray?.destroy();
      tray = null;
    } else if (!tray && bundle !== null) showTray(bundle);
  }

  function showTray(bundleFolder: string): void {
    const isMac = process.platform === "darwin";
    try {
      tray = platform.createTray({
        icon: path.join(bundleFolder, "tray", "trayTemplate.png"),
        tooltip: "Tarnwick",
        template: isMac,
      });
    } catch {
      // Without an icon the shell goes on. As `tray` stays null and the folder is known, the next
      // "tray:shown" that isn't false tries again.
      tray = null;
    }
    if (!isMac) tray?.onClick(actions.focusMainWindow);
    // A new icon has no menu yet, and the agents may have arrived while there was none.
    rebuildTrayMenu();
  }

  function buildTray(bundleFolder: string): void {
    // Remembered even when the icon isn't wanted, so that it can be shown later without another
    // `buildTray`.
    bundle = bundleFolder;
    showOrHide();
  }
  return { buildTray };
}
