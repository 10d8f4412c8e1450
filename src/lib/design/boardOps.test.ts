/*
 * Plays the ops of diffLayers through applyLayerOps and expects the target board back, then gives
 * applyLayerOps and parseLayer faulty input. A bad entry or field has to drop out alone, without
 * the good ones beside it, and the limits on ops and layers have to hold.
 */
import { expect, test } from "vitest";
import { applyLayerOps, diffLayers, parseLayer } from "./boardOps.ts";
import type { Layers } from "./layers/index.ts";
import type { BoardLayer } from "./records.ts";

const rect = (id: string, fields: object = {}): BoardLayer => ({
  id,
  type: "rect",
  x: 0,
  y: 0,
  w: 10,
  h: 10,
  ...fields,
});
const many = (count: number, prefix = "l") =>
  Array.from({ length: count }, (_, index) => rect(`${prefix}${index}`));
const ids = (layers: Layers) => layers.map(({ id }) => id).join();

const [a, b, c] = [rect("a"), rect("b"), rect("c")];
test.each<[string, Layers, Layers, string[]]>([
  ["nothing", [a, b], [{ ...a }, b], []],
  ["a layer on top", [a], [a, b], ["layer"]],
  ["a layer in the middle", [a, b], [a, c, b], ["layer", "order"]],
  ["a removal", [a, b], [b], ["del"]],
  ["another order", [a, b], [b, a], ["order"]],
  ["a field that is gone", [rect("a", { fill: "#000000" })], [a], ["layer"]],
  ["all at once, on a full board", many(500), [...many(500, "n")].reverse(), []],
])("the difference of %s leads to the same board", (_, before, after, kinds) => {
  const ops = diffLayers(before, after);
  if (before.length < 500) expect(ops.map(({ op }) => op)).toEqual(kinds);
  // The full board swaps 500 layers for 500 others: 500 removals and 500 layers are just the 1000
  // ops that one message may hold. The new layers arrive in their final order, so no order op is
  // added that would be cut off.
  const applied = applyLayerOps(before, ops.slice(0, 1000));
  expect(ids(applied)).toBe(ids(after));
  for (const [index, layer] of applied.entries()) expect(layer).toEqual(after[index]);
});

test("what others send is taken as far as it is right", () => {
  const layers = [a, b, c, rect("d"), rect("e")];
  expect(applyLayerOps(layers, "rubbish")).toBe(layers);
  const wrong = [{ id: "x".repeat(41) }, { type: "star" }, { w: Number.NaN }].map((fields) => ({
    op: "layer",
    layer: { ...rect("new"), ...fields },
  }));
  expect(ids(applyLayerOps(layers, [...wrong, null, 7, { op: "del", id: "a" }]))).toBe("b,c,d,e");
  // The last place of "d" counts, so the list shrinks to b, d; "gone" is skipped, and a, c, e
  // follow as they stood.
  expect(ids(applyLayerOps(layers, [{ op: "order", ids: ["d", "gone", "b", "d"] }]))).toBe("b,d,a,c,e");

  const more = many(1200).map((layer) => ({ op: "layer", layer: { ...a, x: Number(layer.id.slice(1)) } }));
  // Each op moves the same layer to x = 0, 1, 2 and so on; the 1000th, with x = 999, is the last
  // one taken.
  expect(applyLayerOps([a], more)[0]?.x).toBe(999);
  // A full board refuses a new id but still takes a change to a layer that it has, which keeps its
  // place.
  const full = applyLayerOps(many(500), [
    { op: "layer", layer: rect("new") },
    { op: "layer", layer: rect("l3", { x: 5 }) },
  ]);
  expect(full).toHaveLength(500);
  expect(full[3]?.x).toBe(5);
});

test("a layer from outside can't break the board", () => {
  const good = rect("a", { text: "Hi", newer: { kept: true }, parent: "f" });
  expect(parseLayer(good)).toBe(good);
  expect(
    parseLayer({ ...good, name: {}, opacity: "1", locked: 1, group: null, text: "x".repeat(6000) }),
  ).toEqual({ ...good, text: "x".repeat(5000) });
  // The pad of 16 is the default: the string isn't read as a number.
  expect(parseLayer({ ...good, type: "frame", layout: { dir: "row", gap: -3, pad: "16" } })?.layout).toEqual({
    dir: "row",
    gap: 0,
    pad: 16,
    align: "start",
    hug: false,
  });
});
