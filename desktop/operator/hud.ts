/** The small window that shows a run's progress and asks for approvals. */
import type { HostWindow, Platform } from "../platform/types.ts";
import { lockDown } from "../security.ts";

const WIDTH = 380;
const HEIGHT = 230;
const MARGIN = 16;

export interface Hud {
  /** null while there is none. */
  getWindow(): HostWindow | null;
  /** Never takes the focus: the operator types into the application in front. */
  show(): void;
  close(): void;
}

export function createHud(platform: Platform, rendererUrl: string): Hud {
  let hud: HostWindow | null = null;

  // Sits in the lower right corner of the work area: one of 1440 by 900 that begins at 0, 0 puts
  // it at x 1044 and y 654.
  function create(): HostWindow {
    const { workArea } = platform.screen.primary();
    const window = platform.createWindow({
      title: "VARO is working",
      width: WIDTH,
      height: HEIGHT,
      x: workArea.x + workArea.width - WIDTH - MARGIN,
      y: workArea.y + workArea.height - HEIGHT - MARGIN,
      backgroundColor: "#0a0a0a",
      frame: false,
      resizable: false,
      focusable: false,
      skipTaskbar: true,
      alwaysOnTop: "screen-saver",
      visibleOnAllDesktops: true,
      contentProtection: true,
      bridge: true,
    });
    // Only the window that is still the current one clears the variable, so a late event can't
    // drop its successor.
    window.on("closed", () => {
      if (hud === window) hud = null;
    });
    const offReady = window.on("ready-to-show", () => {
      offReady();
      window.showInactive();
    });
    // The part after "#" is cut off before comparing, so the page's own route passes. This needs a
    // rendererUrl without a "#".
    lockDown(platform, window, (url) => url.split("#")[0] === rendererUrl);
    window.load(`${rendererUrl}#/varo-operator`).catch((error: unknown) => {
      console.error("[operator] the progress window did not load:", error);
      window.destroy();
    });
    return window;
  }

  return {
    getWindow: () => hud,
    show() {
      if (hud) hud.showInactive();
      else hud = create();
    },
    // Leaves the variable alone; the "closed" handler resets it, and from then on show() creates a
    // new window.
    close: () => hud?.close(),
  };
}
