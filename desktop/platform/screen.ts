/*
 * Holds the known displays and the last pointer position in one closure, and answers which display
 * is the primary one or lies nearest to the pointer. Updates replace the stored values, and the
 * queries read whatever was stored last. The list is never empty, which both queries rely on: it
 * starts with an assumed display, and an empty update is ignored.
 */
import type { BrowserDisplay } from "./chromium/companion.ts";
import type { DisplayInfo, Rect, Screen } from "./types.ts";

export interface TrackedScreen extends Screen {
  update(displays: BrowserDisplay[]): void;
  /** Where the pointer was last seen outside the windows. */
  setPointer(point: { x: number; y: number }): void;
}

const toRect = ({ left, top, width, height }: BrowserDisplay["bounds"]): Rect => ({
  x: left,
  y: top,
  width,
  height,
});

/** What is assumed until the browser has told. */
const UNKNOWN: Rect = { x: 0, y: 0, width: 1280, height: 800 };

export function createScreen(): TrackedScreen {
  let displays: DisplayInfo[] = [{ id: 0, bounds: UNKNOWN, workArea: UNKNOWN, scaleFactor: 1 }];
  let pointer: { x: number; y: number } | null = null;
  const primary = () => displays[0] as DisplayInfo;

  // Zero inside the display, else the straight way to its edge: from bounds 0, 0, 1280, 800 the
  // point 1283, 804 is hypot(3, 4) = 5 away.
  const distance = ({ bounds }: DisplayInfo, { x, y }: { x: number; y: number }) =>
    Math.hypot(
      Math.max(bounds.x - x, 0, x - bounds.x - bounds.width),
      Math.max(bounds.y - y, 0, y - bounds.y - bounds.height),
    );

  return {
    primary,
    nearestToPointer() {
      const from = pointer;
      if (!from) return primary();
      // On a tie the earlier display stays, so the primary one wins.
      return displays.reduce((best, next) => (distance(next, from) < distance(best, from) ? next : best));
    },
    update(found) {
      if (found.length === 0) return;
      // The primary display must come first, because `primary` takes index 0.
      displays = found
        .toSorted((a, b) => Number(b.isPrimary) - Number(a.isPrimary))
        .map(({ id, bounds, workArea, deviceScaleFactor = 1 }) => ({
          id: Number(id),
          bounds: toRect(bounds),
          workArea: toRect(workArea),
          scaleFactor: deviceScaleFactor,
        }));
    },
    setPointer(point) {
      pointer = point;
    },
  };
}
