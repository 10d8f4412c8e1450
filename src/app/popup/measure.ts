/**
 * The page may be zoomed as a whole. What the browser says of places on the screen is then in other pixels
 * than style sheets are; these answer in the style sheet's.
 */
import type { Box, View } from "./place.ts";

export const pageZoom = (): number => Number(document.documentElement.style.zoom) || 1;

export function viewSize(): View {
  const root = document.documentElement;
  return {
    width: root.clientWidth / pageZoom(),
    height: root.clientHeight / pageZoom(),
    // The shell's menu bar takes its room there.
    top: Number.parseFloat(getComputedStyle(root).paddingTop) || 0,
  };
}

/** For the rectangle of an element, or a place of the pointer. */
export function toPagePixels({ left, top, right, bottom }: Box): Box {
  const zoom = pageZoom();
  return { left: left / zoom, top: top / zoom, right: right / zoom, bottom: bottom / zoom };
}
