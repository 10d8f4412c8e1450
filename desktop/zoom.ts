/** The main window's zoom: keys, View menu, and the level kept between starts. */
import path from "node:path";
import { handle } from "./bridge.ts";
import type { HostWindow, KeyInput, Platform } from "./platform/types.ts";
import { readPreference, writePreference } from "./preferenceFile.ts";

export const ZOOM_MIN = -5;
export const ZOOM_MAX = 5;
export const ZOOM_STEP = 0.5;

const clamp = (level: number) => Math.min(ZOOM_MAX, Math.max(ZOOM_MIN, level));

/**
 * Survives a damaged preference: a missing level or one that isn't a number gives 0, and a stored
 * 9 is brought down to 5.
 */
export function loadZoomLevel(file: string): number {
  const level = Number(readPreference(file, "level") ?? 0);
  return Number.isFinite(level) ? clamp(level) : 0;
}

export interface Zoom {
  wireZoom(window: HostWindow): void;
  setZoom(level: number): void;
  zoomBy(delta: number): void;
  resetZoom(): void;
}

/**
 * The closure keeps the level, so a page that loads later gets the one set last. Creating it also
 * registers the two IPC handlers.
 */
export function createZoom(platform: Platform, getWindow: () => HostWindow | null): Zoom {
  const file = path.join(platform.app.folder("userData"), "zoom.json");
  let level = loadZoomLevel(file);

  function setZoom(wanted: number): void {
    const window = getWindow();
    // Without a window, nothing is changed or stored.
    if (!window) return;
    level = clamp(wanted);
    window.setZoomLevel(level);
    void writePreference(file, "level", level);
  }
  function zoomBy(delta: number): void {
    const window = getWindow();
    // Starts from the level the window has now, not from the stored one. At 4.8 a step of 0.5
    // gives 5.3, which setZoom cuts to 5.
    if (window) setZoom(window.getZoomLevel() + delta);
  }
  const resetZoom = () => setZoom(0);
  function wireZoom(window: HostWindow): void {
    // Runs at each load, so the level is put back after a reload too.
    window.on("loaded", () => window.setZoomLevel(level));
    window.setKeyFilter((input) => {
      const action = zoomKey(input);
      // null has to be told apart from 0, which is a real action: back to the natural size. Other
      // keys answer false and are left alone.
      if (action === null) return false;
      if (action === 0) resetZoom();
      else zoomBy(action);
      return true;
    });
  }
  handle(platform.ipc, "window:resetZoom", resetZoom);
  handle(platform.ipc, "window:zoom", (_event, direction) =>
    zoomBy(direction === "out" ? -ZOOM_STEP : ZOOM_STEP),
  );
  return { wireZoom, setZoom, zoomBy, resetZoom };
}

/** The change that a key asks for, 0 for the natural size, null for any other key. */
function zoomKey(input: KeyInput): number | null {
  // Command on macOS, Control elsewhere; without it the key is ordinary typing.
  if (!(process.platform === "darwin" ? input.meta : input.control)) return null;
  // On many keyboards plus is Shift and the equals key, so accepting both spares the user the
  // Shift.
  if (input.key === "=" || input.key === "+") return ZOOM_STEP;
  // Not "_": shells and editors undo by it.
  if (input.key === "-") return -ZOOM_STEP;
  return input.key === "0" ? 0 : null;
}
