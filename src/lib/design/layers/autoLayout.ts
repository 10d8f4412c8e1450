/*
 * Computes the positions of layers inside frames that have a layout, and the size of frames that
 * hug their content. The frames are worked through from the deepest outwards, and all steps share
 * one map, placed, which holds the newest state of each layer. At the end the map is merged back
 * into the list, which stays the same object if nothing moved.
 */
import type { BoardLayer, FrameLayout } from "../records.ts";
import { changeLayers, placeAt } from "./change.ts";
import { type Children, descendantsIn, indexChildren, indexLayers, layerDepth } from "./tree.ts";
import type { Layers } from "./types.ts";

export const DEFAULT_LAYOUT: FrameLayout = { dir: "row", gap: 16, pad: 16, align: "start", hug: false };

/** A frame with less couldn't be grasped any more. */
const MIN_SIDE = 4;

/** Places what lies in frames with a layout, the innermost first: the frames around them need their size. */
export function applyAutoLayout(layers: Layers): Layers {
  const frames = layers.filter(({ type, layout }) => type === "frame" && layout);
  if (frames.length === 0) return layers;
  const placed = indexLayers(layers);
  const children = indexChildren(layers);
  const depths = new Map(frames.map((frame) => [frame, layerDepth(placed, frame)]));
  // Sorts the array made by filter, so the caller's list keeps its painting order.
  frames.sort((one, other) => (depths.get(other) ?? 0) - (depths.get(one) ?? 0));
  for (const { id, layout } of frames) {
    // Two people can put two frames into each other at the same time; they would push one another for ever.
    if (layout && !descendantsIn(children, [id]).has(id)) layOut(id, layout, placed, children);
  }
  return changeLayers(layers, (layer) => placed.get(layer.id) ?? layer);
}

function layOut(id: string, layout: FrameLayout, placed: Map<string, BoardLayer>, children: Children): void {
  let frame = placed.get(id) as BoardLayer;
  const { gap, pad, align, hug } = layout;
  const isRow = layout.dir === "row";
  // Reads the children from placed, since inner frames may have a new size by now. Hidden ones
  // take no room and aren't moved.
  const inside = (children.get(id) ?? [])
    .map((child) => placed.get(child.id) ?? child)
    .filter(({ hidden }) => !hidden);
  const along = ({ w, h }: BoardLayer) => (isRow ? w : h);
  const across = ({ w, h }: BoardLayer) => (isRow ? h : w);

  if (hug) {
    // Children 100 and 60 wide with gap 16 make 176; with a pad of 16 on both sides the row is 208
    // long.
    const content = inside.reduce((sum, child) => sum + along(child), gap * Math.max(0, inside.length - 1));
    const length = Math.max(MIN_SIDE, content + 2 * pad);
    const breadth = Math.max(MIN_SIDE, Math.max(0, ...inside.map(across)) + 2 * pad);
    const [w, h] = isRow ? [length, breadth] : [breadth, length];
    if (frame.w !== w || frame.h !== h) frame = { ...frame, w, h };
    placed.set(id, frame);
  }

  const room = across(frame) - 2 * pad;
  let cursor = (isRow ? frame.x : frame.y) + pad;
  for (const child of inside) {
    // With 80 of room, a child 50 high leaves 30 free: centred it moves by 15, at the end by 30.
    const free = room - across(child);
    const shift = align === "center" ? free / 2 : align === "end" ? free : 0;
    // Rounds the position but not the cursor, so that rounding errors don't add up along the row.
    const start = Math.round(cursor);
    const side = Math.round((isRow ? frame.y : frame.x) + pad + shift);
    moveWithContent(child, isRow ? start : side, isRow ? side : start, placed, children);
    cursor += along(child) + gap;
  }
}

function moveWithContent(
  layer: BoardLayer,
  x: number,
  y: number,
  placed: Map<string, BoardLayer>,
  children: Children,
): void {
  const [dx, dy] = [x - layer.x, y - layer.y];
  // Leaving the map alone here keeps the layer objects, by which changeLayers sees that nothing
  // changed.
  if (dx === 0 && dy === 0) return;
  for (const id of descendantsIn(children, [layer.id])) {
    const inner = placed.get(id) as BoardLayer;
    placed.set(id, placeAt(inner, inner.x + dx, inner.y + dy));
  }
  placed.set(layer.id, placeAt(layer, x, y));
}
