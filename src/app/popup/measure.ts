/**
 * The page may be zoomed as a whole. What the browser says of places on the screen is then in other pixels
 * than style sheets are; these answer in the style sheet's.
 */
import type { Box, Size } from "./place.ts";

export const pageZoom = (): number => Number(document.documentElement.style.zoom) || 1;

export function viewSize(): Size {
  const { clientWidth, clientHeight } = document.documentElement;
  return { width: clientWidth / pageZoom(), height: clientHeight / pageZoom() };
}

/** For the rectangle of an element, or a place of the pointer. */
export function toPagePixels({ left, top, right, bottom }: Box): Box {
  const zoom = pageZoom();
  return { left: left / zoom, top: top / zoom, right: right / zoom, bottom: bottom / zoom };
}
