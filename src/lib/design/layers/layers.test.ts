/*
 * Runs the layer operations on small lists and checks positions, links and order. Many checks use
 * toBe on the list itself: an operation that changes nothing must return the same object, not an
 * equal one. The layout and component tests go through normalizeLayers, which syncs instances
 * before it lays out frames.
 */
import { describe, expect, test } from "vitest";
import type { BoardLayer, FrameLayout } from "../records.ts";
import {
  createHistory,
  descendantIds,
  detachInstance,
  duplicateLayer,
  duplicateLayers,
  frameAtPoint,
  groupLayers,
  instantiateComponent,
  type Layers,
  moveLayerInOrder,
  moveLayers,
  normalizeLayers,
  pushHistory,
  redoHistory,
  selectLayer,
  undoHistory,
} from "./index.ts";

const rect = (id: string, fields: Partial<BoardLayer> = {}): BoardLayer => ({
  id,
  type: "rect",
  x: 0,
  y: 0,
  w: 100,
  h: 50,
  ...fields,
});
const frame = (id: string, fields: Partial<BoardLayer> = {}) =>
  rect(id, { type: "frame", w: 400, h: 300, ...fields });
/**
 * With hug on, the 400 by 300 of the frame helper is replaced by the size of the content.
 */
const row: FrameLayout = { dir: "row", gap: 16, pad: 16, align: "start", hug: true };
const find = (layers: Layers, id: string) => layers.find((layer) => layer.id === id) as BoardLayer;
const box = (layers: Layers, id: string) => {
  const { x, y, w, h } = find(layers, id);
  return [x, y, w, h];
};

describe("automatic layout", () => {
  // The x of 900 must be overwritten by the layout, while the hidden layer has to keep its 7, 7
  // and add nothing to the frame's size.
  const content = [
    rect("a", { parent: "f", x: 900 }),
    rect("hidden", { parent: "f", hidden: true, x: 7, y: 7 }),
    rect("b", { parent: "f", w: 60, h: 80 }),
  ];

  test.each([
    ["start", [116, 216], [232, 216]],
    ["center", [116, 231], [232, 216]],
    ["end", [116, 246], [232, 216]],
  ] as const)("a row that is as large as its content, with align %s", (align, a, b) => {
    const layers = normalizeLayers([frame("f", { x: 100, y: 200, layout: { ...row, align } }), ...content]);
    // Width is 100 + 16 + 60 + 2 * 16 = 208, height 80 + 2 * 16 = 112. The tallest child, b, fills
    // the room, so align moves a alone.
    expect(box(layers, "f")).toEqual([100, 200, 208, 112]);
    expect(box(layers, "a").slice(0, 2)).toEqual(a);
    expect(box(layers, "b").slice(0, 2)).toEqual(b);
    expect(box(layers, "hidden").slice(0, 2)).toEqual([7, 7]);
    // A second run finds everything in place; otherwise each normalizing would count as a new
    // state.
    expect(normalizeLayers(layers)).toBe(layers);
  });

  test("an inner frame is sized first and takes its content along", () => {
    // The inner frame comes before the outer one in the list and its content before both, so the
    // result can't depend on list order.
    const layers = normalizeLayers([
      rect("a", { parent: "inner" }),
      frame("inner", { parent: "outer", layout: row }),
      rect("b", { parent: "outer" }),
      frame("outer", { x: 1000, layout: row }),
    ]);
    expect(box(layers, "inner")).toEqual([1016, 16, 132, 82]);
    // First a is put at 16, 16 inside the inner frame, then goes along when that frame moves by
    // 1016, 16.
    expect(box(layers, "a").slice(0, 2)).toEqual([1032, 32]);
    // 1016 + 132 + 16: the place of b depends on the inner frame's new width.
    expect(box(layers, "b").slice(0, 2)).toEqual([1164, 16]);
  });

  test("frames that lie in each other stay where they are", () => {
    const layers = [frame("a", { parent: "b", layout: row }), frame("b", { parent: "a", layout: row })];
    expect(normalizeLayers(layers)).toBe(layers);
    // The walk ends although the frames form a ring, and a turns up among its own descendants.
    // That is how the layout knows to skip such frames.
    expect([...descendantIds(layers, ["a"])]).toEqual(["b", "a"]);
  });
});

describe("components", () => {
  const master = [
    frame("m", { x: 10, y: 10, component: "Card", fill: "#FFFFFF", group: "g1" }),
    rect("title", { parent: "m", x: 30, y: 40, type: "text", text: "Title", font_size: 20 }),
  ];

  test("an instance keeps its place, name and text, and follows its master in all else", () => {
    const { nodes, id } = instantiateComponent(master, "m", 500, 600);
    const copy = nodes.find(({ ref }) => ref === "title") as BoardLayer;
    expect(find(nodes, id)).toMatchObject({ name: "Card instance", instance_of: "m", x: 500, y: 600 });
    expect(find(nodes, id)).not.toHaveProperty("component");
    // The title lies 20 right of and 30 below its master frame, and so does its copy.
    expect(copy).toMatchObject({ parent: id, x: 520, y: 630 });

    const own = nodes.map((layer) => (layer === copy ? { ...layer, text: "Mine" } : layer));
    const change = (layer: BoardLayer) => {
      if (layer.id === "m") return { ...layer, fill: "#000000" };
      // Changes fields of both kinds: size and place are followed, the text belongs to the
      // instance.
      return layer.id === "title" ? { ...layer, font_size: 40, x: 35, text: "Theirs" } : layer;
    };
    const followed = normalizeLayers(own.map(change));
    expect(find(followed, id)).toMatchObject({ fill: "#000000", x: 500 });
    // 500 + 35 - 10 = 525: the copy takes over the new distance to the frame, not the master's x.
    expect(find(followed, copy.id)).toMatchObject({ font_size: 40, x: 525, text: "Mine" });

    const detached = detachInstance(followed, id);
    // The master gets narrower after the detaching; an instance still linked would come out 9
    // wide.
    const alone = normalizeLayers(detached.map((layer) => ({ ...layer, ...(layer.id === "m" && { w: 9 }) })));
    expect(find(alone, id).w).toBe(400);
  });

  test("what is no component has no instances", () => {
    const layers = [frame("f")];
    expect(instantiateComponent(layers, "f", 0, 0)).toEqual({ nodes: layers, id: "" });
  });
});

test("a locked frame stays with its content; a locked layer goes with its frame", () => {
  const layers = [
    frame("locked", { locked: true }),
    rect("a", { parent: "locked" }),
    frame("free"),
    rect("b", { parent: "free", locked: true }),
  ];
  // Math.round takes halves upwards, so 2.5 becomes 3 but -2.5 becomes -2.
  const moved = moveLayers(layers, ["locked", "free"], 2.5, -2.5);
  expect(moved.map(({ x, y }) => [x, y])).toEqual([
    [0, 0],
    [0, 0],
    [3, -2],
    [3, -2],
  ]);
  expect(moved[0]).toBe(layers[0]);
  expect(moveLayers(layers, ["free"], 0, 0)).toBe(layers);
});

test("layers go up and down until the end", () => {
  const layers = [rect("a"), rect("b"), rect("c")];
  const ids = (list: Layers) => list.map(({ id }) => id).join("");
  expect(ids(moveLayerInOrder(layers, "a", 1))).toBe("bac");
  // At either end there is no neighbour to swap with, and the order stays.
  expect(ids(moveLayerInOrder(layers, "a", -1))).toBe("abc");
  expect(ids(moveLayerInOrder(layers, "c", 1))).toBe("abc");
});

test("one copy lies just above its layer; several lie on top, as groups of their own", () => {
  const layers = [rect("a", { group: "g" }), rect("b", { group: "g" }), rect("c")];
  expect(duplicateLayer(layers, "a")[1]).toMatchObject({ x: 20, y: 20, group: "g" });
  // The ids are given out of order; the copies and their ids follow the order of the layers.
  const { nodes, ids } = duplicateLayers(layers, ["b", "a", "c"]);
  const [a, b, c] = nodes.slice(3) as [BoardLayer, BoardLayer, BoardLayer];
  expect(ids).toEqual([a.id, b.id, c.id]);
  expect(a.group).toBe(b.group);
  expect(a.group).not.toBe("g");
  // A layer without a group must not get one by being copied.
  expect(c.group).toBeUndefined();

  const framed = [frame("f", { parent: "outer" }), rect("a", { parent: "f" })];
  const [f, inner] = duplicateLayers(framed, ["a", "f"]).nodes.slice(2);
  // The copied frame keeps its parent, which isn't among the copied layers, while the inner copy
  // moves into the new frame.
  expect([f?.parent, inner?.parent]).toEqual(["outer", f?.id]);
  // Copied without its frame, a layer stays in the old one.
  expect(duplicateLayers(framed, ["a"]).nodes[2]?.parent).toBe("f");
});

test("a press on a grouped layer selects its group, another one with Shift leaves it", () => {
  const layers = groupLayers([rect("a"), rect("b"), rect("c")], ["a", "c"]);
  expect(selectLayer(layers, ["b"], "c", false)).toEqual(["a", "c"]);
  // Part of the group is selected already, so Shift adds what is missing and doesn't list a twice.
  expect(selectLayer(layers, ["b", "a"], "c", true)).toEqual(["b", "a", "c"]);
  // With the whole group selected, Shift takes all its members out.
  expect(selectLayer(layers, ["b", "a", "c"], "c", true)).toEqual(["b"]);
  expect(selectLayer(layers, ["b"], "gone", false)).toEqual(["b"]);
  expect(groupLayers(layers, ["b"])).toBe(layers);
});

test("the topmost visible frame takes what is drawn on it", () => {
  const layers = [frame("low"), frame("high", { x: 100 }), frame("hidden", { hidden: true })];
  // The point is the lower right corner of "low", and edges count as inside; "high" lies later in
  // the list and wins. The hidden frame is on top of both and is passed over.
  expect(frameAtPoint(layers, 400, 300)?.id).toBe("high");
  expect(frameAtPoint(layers, 50, 50)?.id).toBe("low");
  expect(frameAtPoint(layers, 50, 301)).toBeUndefined();
});

test("undo goes back a hundred steps; an edit ends the way forth", () => {
  let history = createHistory(0);
  // 101 steps push the states 0 to 100 into the past; the limit of 100 drops the oldest, 0.
  for (let step = 1; step <= 101; step++) history = pushHistory(history, step);
  expect(history.past[0]).toBe(1);
  // Pushing the present state again must add no step that undo would seem to do nothing with.
  expect(pushHistory(history, 101)).toBe(history);
  history = undoHistory(undoHistory(history));
  expect(history).toMatchObject({ present: 99, future: [100, 101] });
  expect(redoHistory(history)).toMatchObject({ present: 100, future: [101] });
  expect(pushHistory(history, 7).future).toEqual([]);
});
