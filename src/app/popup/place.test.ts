/*
 * Runs placePopup on fixed boxes in a window of 1000 by 800 and compares exact numbers. The table
 * goes through both sides, the turn to the opposite one, margins and alignment, and the last test
 * gives the view a top of its own. No DOM is needed, since the placement is plain arithmetic.
 */
import { expect, test } from "vitest";
import { type Placement, placePopup } from "./place.ts";

const view = { width: 1000, height: 800, top: 0 };
const box = (left: number, top: number, width = 80, height = 28) => ({
  left,
  top,
  right: left + width,
  bottom: top + height,
});

// Each row holds a name, the anchor, the popup's width and height, the placement, and the expected
// left, top and maxHeight. In the fourth row there is 792 - 633 = 159 of room below and 600 - 5 -
// 8 = 587 above, so the popup starts at the top margin.
test.each<[string, ReturnType<typeof box>, [number, number], Placement, [number, number, number]]>([
  ["below its anchor", box(100, 50), [200, 300], { gap: 5 }, [100, 83, 709]],
  ["above, where below is too short", box(100, 672), [200, 300], { gap: 5 }, [100, 367, 300]],
  ["below with a scroll bar, where neither fits", box(100, 300), [200, 600], { gap: 5 }, [100, 333, 459]],
  ["above with a scroll bar, where that is more", box(100, 600), [200, 700], { gap: 5 }, [100, 8, 587]],
  ["at the anchor's right edge, but in the window", box(70, 50), [200, 100], { align: "end" }, [8, 84, 708]],
  ["within the right margin", box(950, 50), [268, 100], {}, [724, 84, 708]],
  ["upwards near the bottom, though it would fit", box(10, 572), [240, 90], { minRoom: 240 }, [10, 476, 90]],
  ["beside a row", box(10, 100, 250), [230, 200], { side: "right", shift: -5 }, [262, 95, 784]],
  ["to the left of a row at the edge", box(650, 100, 250), [230, 200], { side: "right" }, [418, 100, 784]],
  ["beside a row, lifted from the bottom", box(10, 700, 250), [230, 200], { side: "right" }, [262, 592, 784]],
  [
    "from the top, where the window is shorter",
    box(10, 700, 250),
    [230, 900],
    { side: "right" },
    [262, 8, 784],
  ],
])("a popup stands %s", (_name, anchor, [width, height], placement, [left, top, maxHeight]) => {
  expect(placePopup(anchor, { width, height }, view, placement)).toEqual({ left, top, maxHeight });
});

test("the menu bar's room is left free", () => {
  const below = { ...view, top: 30 };
  expect(placePopup(box(10, 360), { width: 200, height: 430 }, below).top).toBe(394);
  // Taller than the window, so clamp falls back on the first margin: 30 + 8 = 38.
  expect(placePopup(box(10, 40), { width: 200, height: 900 }, below, { side: "right" }).top).toBe(38);
});
