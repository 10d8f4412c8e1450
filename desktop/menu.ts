/** The application menu. */

import type { MenuCommand, UpdateTrack } from "../src/lib/bridgeTypes.ts";
import type { BuildSettings } from "../src/lib/buildSettings.ts";
import type { MenuItem, Platform } from "./platform/types.ts";
import { ZOOM_STEP, type Zoom } from "./zoom.ts";

export interface MenuActions {
  settings: Pick<BuildSettings, "webAppBase" | "issuesUrl">;
  sendMenuCommand: (command: MenuCommand) => void;
  zoom: Zoom;
  updates: {
    getChannel(): UpdateTrack;
    setChannel(track: UpdateTrack): UpdateTrack;
    checkForUpdates(manual: boolean): Promise<void>;
  };
}

/**
 * The same object stands in several menus at once, so nothing may change it.
 */
const separator: MenuItem = { type: "separator" };

/**
 * Builds the whole menu and puts it in place of the one before. It runs again after each change of
 * the release track, so it has to stay repeatable with the same actions.
 */
export function buildAppMenu(platform: Platform, actions: MenuActions): void {
  const isMac = process.platform === "darwin";
  const updates = updateItems(platform, actions);
  const menu: MenuItem[] = [
    fileMenu(actions, isMac),
    { role: "editMenu" },
    viewMenu(actions.zoom),
    { role: "windowMenu" },
    helpMenu(platform, actions, isMac ? [] : [separator, ...updates, separator, { role: "about" }]),
  ];
  // macOS takes the first menu for the application's own, so this one must come in front. It holds
  // the update items and "about" there; on other systems the Help menu gets them at its end.
  if (isMac) menu.unshift(applicationMenu(updates));
  platform.setApplicationMenu(menu);
}

function updateItems(platform: Platform, actions: MenuActions): MenuItem[] {
  const { updates } = actions;
  const track = (label: string, value: UpdateTrack): MenuItem => ({
    label,
    type: "radio",
    checked: updates.getChannel() === value,
    // The radio marks are worked out while the menu is built, so the track has to be set before
    // the rebuild reads getChannel again. The check isn't awaited: the menu is replaced without
    // waiting for its outcome.
    click: () => {
      updates.setChannel(value);
      void updates.checkForUpdates(false);
      buildAppMenu(platform, actions);
    },
  });
  return [
    { label: "Check for Updates…", click: () => void updates.checkForUpdates(true) },
    {
      label: "Release Track",
      submenu: [track("Default (Stable)", "stable"), track("Early Access", "early")],
    },
  ];
}

function applicationMenu(updates: MenuItem[]): MenuItem {
  return {
    label: "Tarnwick",
    submenu: [
      { role: "about" },
      separator,
      ...updates,
      separator,
      { role: "services" },
      separator,
      { role: "hide" },
      { role: "hideOthers" },
      { role: "showAll" },
      separator,
      { role: "quit" },
    ],
  };
}

function fileMenu({ sendMenuCommand }: MenuActions, isMac: boolean): MenuItem {
  // Leaves only the commands that need no argument, so an item for one that does need it won't
  // compile.
  type PlainCommand = Extract<MenuCommand, { arg?: undefined }>["command"];
  // Without an accelerator the item has no shortcut, as with "Add Folder to Workspace…".
  const item = (label: string, command: PlainCommand, accelerator?: string): MenuItem => ({
    label,
    accelerator,
    click: () => sendMenuCommand({ command }),
  });
  // New Terminal names Control itself, so its keys are the same on macOS, where CmdOrCtrl would
  // mean Command. The last item differs because quitting has its place in the application menu
  // there, and File only closes the window.
  return {
    label: "File",
    submenu: [
      item("New Agent", "new-agent", "CmdOrCtrl+N"),
      item("Open Folder…", "open-folder", "CmdOrCtrl+O"),
      item("Open Workspace from File…", "open-workspace", "CmdOrCtrl+Alt+O"),
      item("Add Folder to Workspace…", "add-folder"),
      item("Save Workspace As…", "save-workspace-as"),
      item("Close Workspace", "close-workspace", "CmdOrCtrl+Alt+W"),
      separator,
      item("New Terminal", "new-terminal", "Control+Shift+`"),
      item("New Browser", "new-browser"),
      separator,
      item("Open Editor Window", "open-editor", "Shift+CmdOrCtrl+N"),
      separator,
      item("Settings…", "settings", "CmdOrCtrl+,"),
      separator,
      isMac ? { role: "close" } : { role: "quit", label: "Exit" },
    ],
  };
}

/**
 * Both functions are taken off the zoom object and called on their own, so they must not depend on
 * "this".
 */
function viewMenu({ zoomBy, resetZoom }: Zoom): MenuItem {
  // The window handles these keys itself, so that "+" and the number pad work too and zoom only once.
  const item = (label: string, accelerator: string, click: () => void): MenuItem => ({
    label,
    accelerator,
    registerAccelerator: false,
    click,
  });
  return {
    label: "View",
    submenu: [
      { role: "reload" },
      { role: "forceReload" },
      { role: "toggleDevTools" },
      separator,
      item("Zoom In", "CommandOrControl+=", () => zoomBy(ZOOM_STEP)),
      item("Zoom Out", "CommandOrControl+-", () => zoomBy(-ZOOM_STEP)),
      item("Reset Zoom", "CommandOrControl+0", resetZoom),
      separator,
      { role: "toggleFullscreen" },
    ],
  };
}

function helpMenu(platform: Platform, { settings }: MenuActions, more: MenuItem[]): MenuItem {
  // The address comes as a function, so the settings' fields are read at the click and not when
  // the menu is built. A page that can't be opened is passed over silently, without an unhandled
  // rejection.
  const page = (label: string, url: () => string): MenuItem => ({
    label,
    click: () => void platform.openExternal(url()).catch(() => {}),
  });
  return {
    label: "Help",
    submenu: [
      page("Documentation", () => `${settings.webAppBase}/docs`),
      page("Keyboard Shortcuts", () => `${settings.webAppBase}/docs#keys`),
      page("What's New", () => `${settings.webAppBase}/changelog`),
      separator,
      page("Report an Issue", () => settings.issuesUrl),
      ...more,
    ],
  };
}
