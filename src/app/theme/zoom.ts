/** The page's own zoom, changed from the command palette. The shell's window zoom applies besides it. */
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
  zoom.subscribe(apply);
  apply(zoom.get());
}
const apply = (value: number) => {
  document.documentElement.style.zoom = String(value);
};

const changeBy = (delta: number) =>
  zoom.set((value) => Math.min(MAX, Math.max(MIN, Math.round((value + delta) * 100) / 100)));
export const zoomIn = (): void => changeBy(STEP);
export const zoomOut = (): void => changeBy(-STEP);
export const resetZoom = (): void => zoom.set(1);
