// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test } from "vitest";
import { createLayer, followedKeys, type Layers } from "../../../../lib/design/layers/index.ts";
import type { BoardLayer } from "../../../../lib/design/records.ts";
import { placeImageAsset } from "../bars/ImageButton.tsx";
import { type BoardDocument, createBoardDocument } from "./boardDocument.ts";
import { listenToKeys } from "./keyboard.ts";
import { type BoardPointer, createPointer } from "./pointer.ts";
import { createSelection, type Selection } from "./selection.ts";
import { createViewport, type Viewport } from "./viewport.ts";

/**
 * The given fields are spread last, so they win over the defaults. Without any, a box reaches from
 * 0, 0 to 100, 50, which makes 100, 50 the corner that the resizing tests take hold of.
 */
const box = (id: string, fields: Partial<BoardLayer> = {}): BoardLayer => ({
  ...createLayer("rect", 0, 0),
  id,
  w: 100,
  h: 50,
  ...fields,
});

let document: BoardDocument;
let selection: Selection;
let viewport: Viewport;
let pointer: BoardPointer;
/**
 * Does nothing at first, because `open` calls it before any keys have been listened to.
 */
let stopKeys = () => {};
function open(nodes: Layers): void {
  // A test may call `open` again after `beforeEach` has done so. Without this the earlier listener
  // would stay on the window and also answer each key, for a document that is no longer looked at.
  stopKeys();
  const start = { nodes, title: "", background: "#FFFFFF" };
  document = createBoardDocument({ start, onEdit: () => {}, onRefuse: () => {} });
  selection = createSelection(document.layers);
  viewport = createViewport();
  // One pixel of the canvas is one of the board.
  viewport.measure(1080, 1080);
  // A board of 1000 in a view of 1080 comes out at zoom 1, with 80 pixels left over. The move
  // after it puts the board's corner on the canvas's, so a place in pixels can be read as a place
  // on the board.
  viewport.fitBoardToView({ width: 1000, height: 1000 });
  viewport.moveTo(0, 0);
  pointer = createPointer({
    document,
    selection,
    viewport,
    colors: () => [],
    takePress: () => false,
    onPoint: () => {},
  });
  stopKeys = listenToKeys(document, selection, pointer);
}
beforeEach(() => open([box("a"), box("locked", { locked: true }), box("b", { x: 300 })]));
afterEach(() => {
  stopKeys();
  pointer.dispose();
});

type Press = Omit<Parameters<BoardPointer["down"]>[0], "place" | "shift">;
/**
 * Needs no wait for an animation frame: `up` follows the latest move itself and cancels the frame
 * that `move` asked for.
 */
function drag(from: [number, number], to: [number, number], press: Press = {}): void {
  const [x, y] = from;
  pointer.down({ place: { x, y }, shift: false, ...press });
  pointer.move({ x: to[0], y: to[1] });
  pointer.up();
}
/**
 * The listener sits on the window, so a key pressed in a field or on a button reaches it only by
 * bubbling.
 */
const press = (key: string, init: KeyboardEventInit = {}, target: EventTarget = window) =>
  target.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true, ...init }));
const boxOf = (id: string) => {
  const { x, y, w, h } = document.layers().find((layer) => layer.id === id) as BoardLayer;
  return [x, y, w, h];
};
const ids = () => document.layers().map(({ id }) => id);

test("several selected layers are dragged together, as one step back", () => {
  selection.set(["a", "b"]);
  // The pressed layer is already selected, so the press keeps both. The way is 20 to the right and
  // 5 down, and each of them moves by just that.
  drag([10, 10], [30, 15], { layerId: "a" });
  expect([boxOf("a"), boxOf("b")]).toEqual([
    [20, 5, 100, 50],
    [320, 5, 100, 50],
  ]);
  document.undo();
  expect([boxOf("a"), boxOf("b")]).toEqual([
    [0, 0, 100, 50],
    [300, 0, 100, 50],
  ]);
});

test("a press on a locked layer moves the view instead", () => {
  selection.set(["a"]);
  // A locked layer is treated like the empty board: the selection is cleared and a pan begins.
  // Drawing the board 20 to the right and 5 down moves the view's corner to -20, -5.
  drag([10, 10], [30, 15], { layerId: "locked" });
  expect(selection.ids()).toEqual([]);
  expect(boxOf("locked")).toEqual([0, 0, 100, 50]);
  expect(viewport.get()).toMatchObject({ x: -20, y: -5 });
});

test("the whole board stays in sight as the window changes its size, until the user looks elsewhere", () => {
  const board = { width: 1000, height: 1000 };
  viewport.fitBoardToView(board);
  // A way of one pixel each is about 1.4 long, below the 4 from which a pan begins, so this counts
  // as a click and the board stays fitted.
  drag([5, 5], [6, 7]);
  viewport.measure(580, 580);
  // The same 80 pixels are left over: 580 less 80 gives 500 for a board of 1000.
  expect(viewport.get().zoom).toBe(0.5);
  viewport.scroll(0, 100);
  const { x, y } = viewport.get();
  viewport.measure(1080, 1080);
  expect(viewport.get()).toMatchObject({ x, y, zoom: 0.5 });
});

// The corner is drawn by 50 and -10, so 100 by 50 becomes 150 by 40. A height of 5 would become
// -5, which only a line may keep; others stop at 4. Turned by 180 degrees the same way shrinks the
// width to 50 and raises the height to 60, and the corner moves to 50, -10 so that the opposite
// one stays in sight where it was.
test.each([
  ["a layer", {}, [0, 0, 150, 40]],
  ["never smaller than can be grasped", { h: 5 }, [0, 0, 150, 4]],
  ["a line may turn back", { type: "line", h: 5 }, [0, 0, 150, -5]],
  // Its upper left corner is seen where it was.
  ["a layer that stands on its head", { rotation: 180 }, [50, -10, 50, 60]],
] as const)("the corner resizes: %s", (_, fields, expected) => {
  open([box("a", fields)]);
  drag([100, 50], [150, 40], { layerId: "a", isResize: true });
  expect(boxOf("a")).toEqual(expected);
});

test("what is drawn in a frame lies in it", () => {
  open([{ ...createLayer("frame", 0, 0), id: "frame" }]);
  selection.use("rect");
  // The press alone draws the layer, at its default size, and looks up the frame under that point
  // as its parent. The chosen tool serves for one layer, then it is "select" again.
  drag([20, 30], [20, 30], { layerId: "frame" });
  expect(document.layers()[1]).toMatchObject({ type: "rect", x: 20, y: 30, parent: "frame" });
  expect(selection.get().tool).toBe("select");
});

test("keys work on the selection, but not while somebody types", () => {
  const field = window.document.body.appendChild(window.document.createElement("input"));
  selection.set(["a", "locked"]);
  // With shift an arrow goes 10 instead of 1. The locked layer is selected as well but stays at 0.
  press("ArrowRight", { shiftKey: true });
  expect([boxOf("a")[0], boxOf("locked")[0]]).toEqual([10, 0]);
  press("Delete", {}, field);
  expect(ids()).toEqual(["a", "locked", "b"]);
  press("Delete");
  expect(ids()).toEqual(["locked", "b"]);
  // Undo brings the removed layer back, so all three are selected and then copied. That makes six,
  // with the copies at the end and selected in place of the originals.
  press("z", { ctrlKey: true });
  press("a", { ctrlKey: true });
  press("d", { metaKey: true });
  expect(ids()).toHaveLength(6);
  expect(selection.ids()).toEqual(ids().slice(3));
  press("t");
  expect(selection.get().tool).toBe("text");
});

test("a colour or a check box leaves the board its keys", () => {
  const field = window.document.body.appendChild(window.document.createElement("input"));
  for (const type of ["color", "checkbox"]) {
    field.type = type;
    // Set anew in each round, since removing layers clears the selection and undoing does not
    // bring it back.
    selection.set(["a"]);
    press("Delete", {}, field);
    expect(ids(), type).toEqual(["locked", "b"]);
    press("z", { ctrlKey: true }, field);
    expect(ids(), type).toEqual(["a", "locked", "b"]);
  }
});

test("Enter draws in the middle of the view, but presses a button that has the focus", () => {
  const button = window.document.body.appendChild(window.document.createElement("button"));
  // The view now reaches from 100 to 1180 across and from 0 to 1080 down, so its middle is 640,
  // 540. A rectangle of 240 by 160 around that begins at 520, 460.
  viewport.moveTo(100, 0);
  press("r");
  press("Enter", {}, button);
  expect(ids()).toHaveLength(3);
  press("Enter");
  // The first Enter has put the tool back to "select", so this one draws nothing and only one
  // layer is added.
  press("Enter");
  expect(document.layers().slice(3)).toMatchObject([{ type: "rect", x: 520, y: 460, w: 240, h: 160 }]);
  press("t");
  press("Enter");
  expect(selection.get().typing).toBe(ids().at(-1));
});

test("a double click types a text, also one of a group", () => {
  open([box("a", { group: "g", type: "text" }), box("b", { group: "g" })]);
  // Selects the whole group, but the double click looks at the layer that was pressed, which is no
  // text.
  drag([10, 10], [10, 10], { layerId: "b" });
  pointer.doubleClick();
  expect(selection.get().typing).toBeNull();
  drag([10, 10], [10, 10], { layerId: "a" });
  pointer.doubleClick();
  expect(selection.get()).toMatchObject({ typing: "a", ids: ["a"] });
});

test("what an instance takes from its master makes no step back", () => {
  const master = box("m", { type: "frame", component: "Card" });
  open([master, { ...master, id: "i", instance_of: "m", x: 300 }]);
  const [, instance] = document.layers();
  expect([...followedKeys(document.layers(), instance as BoardLayer)]).toEqual(["type", "w", "h", "fill"]);
  // Would make it 150 by 90, but width and height are followed from the master. Neither the drag
  // nor the commit after it may leave an entry in the history.
  drag([400, 50], [450, 90], { layerId: "i", isResize: true });
  document.commit(document.layers().map((layer) => (layer.id === "i" ? { ...layer, w: 5 } : layer)));
  expect(document.get().history.past).toHaveLength(0);
});

test("a picture lies in the middle and leaves room around it", () => {
  const board = { width: 1080, height: 1080 };
  const place = (size: string) => placeImageAsset({ file_id: "f", prompt: "A fox", size }, board);
  // The width is 0.6 of the board's 1080 and the height keeps the picture's proportions: 648 *
  // 1024 / 1536 = 432. Half of what is left goes before it, 216 across and 324 down.
  expect(place("1536x1024")).toMatchObject({ name: "A fox", w: 648, h: 432, x: 216, y: 324 });
  expect(place("")).toMatchObject({ w: 648, h: 648 });
});
