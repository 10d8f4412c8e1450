/** The window's zoom as the command palette changes it: the shell's, and the page's own where there is no shell. */
import { getDesktopBridge } from "../../services/desktopBridge.ts";
import { createLocalStore } from "../../services/localStore.ts";

const MIN = 0.6;
const MAX = 2;
const STEP = 0.1;

const zoom = createLocalStore<number>({
  key: "tarnwick.zoom",
  read: (stored) => {
    const value = stored === null ? Number.NaN : Number(stored);
    return value >= MIN && value <= MAX ? value : 1;
  },
  encode: String,
  decode: (text) => text,
  followOtherWindows: false,
});

export function initZoom(): void {
  // The shell's zoom lets the page fold as in a smaller window; this one only makes it larger.
  if (getDesktopBridge()) return;
  zoom.subscribe(apply);
  apply(zoom.get());
}
const apply = (value: number) => {
  document.documentElement.style.zoom = String(value);
};

function change(direction: "in" | "out"): void {
  const shell = getDesktopBridge();
  if (shell) return void shell.window.zoom(direction);
  const step = direction === "in" ? STEP : -STEP;
  zoom.set((value) => Math.min(MAX, Math.max(MIN, Math.round((value + step) * 100) / 100)));
}
export const zoomIn = (): void => change("in");
export const zoomOut = (): void => change("out");
export const resetZoom = (): void => zoom.set(1);
