/** "fit": as large as there is room for; else a factor of the stage's width. */
export type ImageZoom = "fit" | number;

const STEP = 0.25;
const [LEAST, MOST] = [0.1, 8];

export const zoomBy = (zoom: ImageZoom, steps: 1 | -1): number =>
  Math.min(MOST, Math.max(LEAST, (zoom === "fit" ? 1 : zoom) + steps * STEP));
