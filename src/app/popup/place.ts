/** Where a popup goes: pure geometry, in the page's own pixels. */
export interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}
export interface Size {
  width: number;
  height: number;
}

/** Where popups may be: the page, without what covers its top. */
export interface View extends Size {
  top: number;
}

export interface Placement {
  /** "below" turns over to above, "right" to the left, when there is no room. Default: "below". */
  side?: "below" | "right";
  /** Edge shared with the anchor of a popup below or above it. Default: "start". */
  align?: "start" | "end";
  /** Distance to the anchor. Default: 6. */
  gap?: number;
  /** Moves the popup along the shared edge. */
  shift?: number;
  /** Room below the anchor under which the popup opens upwards, whatever its height. */
  minRoom?: number;
}

/** Distance that every popup keeps to the window's edges. */
const WINDOW_MARGIN = 8;

export interface Position {
  left: number;
  top: number;
  /** What fits between the anchor and the window's edge; longer content scrolls. */
  maxHeight: number;
}

export function placePopup(anchor: Box, popup: Size, view: View, placement: Placement = {}): Position {
  return placement.side === "right"
    ? placeBeside(anchor, popup, view, placement)
    : placeBelow(anchor, popup, view, placement);
}

function placeBelow(anchor: Box, popup: Size, view: View, placement: Placement): Position {
  const { align = "start", gap = 6, shift = 0, minRoom = 0 } = placement;
  const lowest = view.height - WINDOW_MARGIN;
  const below = anchor.bottom + gap;
  const above = anchor.top - gap - popup.height;
  const tooLow = below + popup.height > lowest || view.height - anchor.bottom < minRoom;
  const left = (align === "end" ? anchor.right - popup.width : anchor.left) + shift;
  const place = (top: number, maxHeight: number) => ({
    left: clamp(left, view.width - popup.width),
    top,
    maxHeight: Math.max(0, maxHeight),
  });
  const highest = view.top + WINDOW_MARGIN;
  if (tooLow && above > highest) return place(above, popup.height);
  // Too tall for either side: it scrolls where there is more room.
  const roomAbove = anchor.top - gap - highest;
  return tooLow && roomAbove > lowest - below ? place(highest, roomAbove) : place(below, lowest - below);
}

function placeBeside(anchor: Box, popup: Size, view: View, { gap = 2, shift = 0 }: Placement): Position {
  const right = anchor.right + gap;
  const left =
    right + popup.width + WINDOW_MARGIN > view.width
      ? Math.max(WINDOW_MARGIN, anchor.left - popup.width - gap)
      : right;
  return {
    left,
    top: clamp(anchor.top + shift, view.height - popup.height, view.top),
    maxHeight: view.height - view.top - 2 * WINDOW_MARGIN,
  };
}

/** Keeps the margin on both sides; where there is no room for it, on the first. */
function clamp(start: number, room: number, first = 0): number {
  return Math.max(first + WINDOW_MARGIN, Math.min(start, room - WINDOW_MARGIN));
}
