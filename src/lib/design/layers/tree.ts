/** Which layers lie in which frame. */
import type { BoardLayer } from "../records.ts";
import type { Layers } from "./types.ts";

const DEEPEST = 50;

/** The layers of each frame, in the order in which they are painted. */
export type Children = ReadonlyMap<string, readonly BoardLayer[]>;

export function indexChildren(layers: Layers): Children {
  const children = new Map<string, BoardLayer[]>();
  for (const layer of layers) {
    if (!layer.parent) continue;
    const siblings = children.get(layer.parent);
    if (siblings) siblings.push(layer);
    else children.set(layer.parent, [layer]);
  }
  return children;
}

export const descendantIds = (layers: Layers, ids: Iterable<string>): Set<string> =>
  descendantsIn(indexChildren(layers), ids);

/** All that lies in these layers, however deep; each once, also where frames lie in each other. */
export function descendantsIn(children: Children, ids: Iterable<string>): Set<string> {
  const found = new Set<string>();
  let level: string[] = [...ids];
  while (level.length > 0) {
    const next: string[] = [];
    for (const parent of level) {
      for (const { id } of children.get(parent) ?? []) {
        if (found.has(id)) continue;
        found.add(id);
        next.push(id);
      }
    }
    level = next;
  }
  return found;
}

export const indexLayers = (layers: Layers): Map<string, BoardLayer> =>
  new Map(layers.map((layer) => [layer.id, layer]));

/** How many frames the layer lies in. */
export function layerDepth(byId: ReadonlyMap<string, BoardLayer>, layer: BoardLayer): number {
  let depth = 0;
  let parent = byId.get(layer.parent ?? "");
  while (parent && depth < DEEPEST) {
    depth += 1;
    parent = byId.get(parent.parent ?? "");
  }
  return depth;
}

/** The topmost visible frame there. */
export const frameAtPoint = (layers: Layers, x: number, y: number): BoardLayer | undefined =>
  layers.findLast(
    (layer) =>
      layer.type === "frame" &&
      !layer.hidden &&
      x >= layer.x &&
      x <= layer.x + layer.w &&
      y >= layer.y &&
      y <= layer.y + layer.h,
  );
