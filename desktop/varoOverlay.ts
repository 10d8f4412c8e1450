/** The assistant's small window, called up from anywhere by a global shortcut. */
import { emit, handle, listen } from "./bridge.ts";
import type { HostWindow, Platform, Rect } from "./platform/types.ts";
import { lockDown } from "./security.ts";

export const VARO_ACCELERATOR = "CommandOrControl+Shift+Space";
const WIDTH = 640;
const HEIGHT = 480;

export interface OverlayHost {
  rendererUrl: string;
  isAllowedUrl: (url: string) => boolean;
  /** Shows the assistant in the main window. */
  openFullVaro: (link?: string) => void;
}

export interface VaroOverlay {
  setOverlayEnabled(on: boolean): Promise<{ active: boolean; accelerator: string }>;
  toggleOverlay(): void;
  hideOverlay(): void;
  destroyOverlay(): void;
  openFullFromOverlay(link?: string): void;
}

/** Centred, a third down the free height. */
function overlayPosition(area: Rect, size: { width: number; height: number }) {
  // For a work area of 1920 by 1040 at 0,0 and a window of 640 by 480, x is 640 and y is 560 / 3,
  // rounded to 187. In an area lower than the window, the maximum keeps the top edge inside.
  return {
    x: Math.round(area.x + (area.width - size.width) / 2),
    y: Math.round(area.y + Math.max(0, (area.height - size.height) / 3)),
  };
}

/**
 * The window is made at the first toggle and afterwards hidden rather than closed, so later calls
 * show it at once. No window, one still loading and one loaded are the three states that
 * toggleOverlay tells apart.
 */
export function createVaroOverlay(platform: Platform, host: OverlayHost): VaroOverlay {
  let overlay: { window: HostWindow; loaded: boolean } | null = null;
  let registered = false;

  function create(): { window: HostWindow; loaded: boolean } {
    const window = platform.createWindow({
      title: "VARO",
      width: WIDTH,
      height: HEIGHT,
      backgroundColor: "#0a0a0a",
      frame: false,
      minimizable: false,
      maximizable: false,
      fullscreenable: false,
      skipTaskbar: true,
      alwaysOnTop: "floating",
      visibleOnAllDesktops: true,
      bridge: true,
    });
    // The closed handler compares this object with overlay, so a late event from an old window
    // can't make the overlay forget a newer one.
    const created = { window, loaded: false };
    overlay = created;
    window.on("blur", () => {
      // Developer tools take the focus; without this exception, opening them would hide the window
      // being inspected.
      if (!window.isDevToolsOpen()) window.hide();
    });
    window.on("closed", () => {
      if (overlay === created) overlay = null;
    });
    const offLoaded = window.on("loaded", () => {
      // Listens for one load only, so a later reload of the page doesn't bring the window up
      // unasked.
      offLoaded();
      created.loaded = true;
      reveal(window);
    });
    lockDown(platform, window, host.isAllowedUrl);
    // After a failed load the window is destroyed, and its closed event clears overlay, so the
    // next press of the shortcut can start afresh.
    window.load(`${host.rendererUrl}#/varo-overlay`).catch((error: unknown) => {
      console.error("[shell] the assistant's window did not load:", error);
      window.destroy();
    });
    return created;
  }

  function reveal(window: HostWindow): void {
    // The window may be gone by the time its load is reported.
    if (window.isDestroyed) return;
    // Placed anew at each showing, so it follows the pointer to another screen.
    window.setBounds(overlayPosition(platform.screen.nearestToPointer().workArea, window.getBounds()));
    window.show();
    window.focus();
    emit(window.page, "varo-overlay:shown");
  }

  // A press during loading does nothing, because the window shows itself once loaded. One that is
  // visible but lacks the focus is brought forward, not hidden.
  function toggleOverlay(): void {
    if (!overlay) create();
    else if (overlay.window.isVisible() && overlay.window.isFocused()) overlay.window.hide();
    else if (overlay.loaded) reveal(overlay.window);
  }

  const hideOverlay = () => overlay?.window.hide();

  function destroyOverlay(): void {
    if (registered) platform.unregisterShortcut(VARO_ACCELERATOR);
    registered = false;
    const window = overlay?.window;
    // Forgotten before it is destroyed, so that nothing reaches the dying window through overlay.
    overlay = null;
    window?.destroy();
  }

  async function setOverlayEnabled(on: boolean) {
    // Keeps the platform's answer: if the shortcut is refused, active comes back false and a later
    // call tries again. Switching on twice registers once.
    if (on && !registered) registered = await platform.registerShortcut(VARO_ACCELERATOR, toggleOverlay);
    else if (!on && registered) destroyOverlay();
    return { active: registered, accelerator: VARO_ACCELERATOR };
  }

  function openFullFromOverlay(link?: string): void {
    hideOverlay();
    host.openFullVaro(link);
  }

  return { setOverlayEnabled, toggleOverlay, hideOverlay, destroyOverlay, openFullFromOverlay };
}

export function registerOverlayIpc(
  platform: Platform,
  overlay: VaroOverlay,
  getWindow: () => HostWindow | null,
): void {
  // Only the main window's page may switch the overlay; any other page, or a call while there is
  // no main window, gets an inactive answer and changes nothing.
  handle(platform.ipc, "varo-overlay:set-enabled", (event, on) =>
    event.page.id === getWindow()?.page.id
      ? overlay.setOverlayEnabled(on === true)
      : { active: false, accelerator: "" },
  );
  listen(platform.ipc, "varo-overlay:hide", overlay.hideOverlay);
  listen(platform.ipc, "varo-overlay:open-full", (_event, link) =>
    overlay.openFullFromOverlay(typeof link === "string" ? link : undefined),
  );
}
