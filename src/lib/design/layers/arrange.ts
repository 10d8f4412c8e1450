import type { BoardLayer } from "../records.ts";
import { changeLayers, placeAt, withFields } from "./change.ts";
import { randomId } from "./randomId.ts";
import { descendantIds } from "./tree.ts";
import type { Layers } from "./types.ts";

const COPY_OFFSET = 20;

/** Moves the layers and all that lies in them; a locked one stays, unless its frame takes it along. */
export function moveLayers(layers: Layers, ids: Iterable<string>, dx: number, dy: number): Layers {
  const given = new Set(ids);
  const free = layers.filter(({ id, locked }) => given.has(id) && !locked).map(({ id }) => id);
  const moved = descendantIds(layers, free);
  for (const id of free) moved.add(id);
  return changeLayers(layers, (layer) =>
    moved.has(layer.id) ? placeAt(layer, Math.round(layer.x + dx), Math.round(layer.y + dy)) : layer,
  );
}

/** One step to the front (+1) or to the back (-1). */
export function moveLayerInOrder(layers: Layers, id: string, step: 1 | -1): Layers {
  const index = layers.findIndex((layer) => layer.id === id);
  const [layer, neighbor] = [layers[index], layers[index + step]];
  if (!layer || !neighbor) return layers;
  return layers.with(index, neighbor).with(index + step, layer);
}

const copyOf = (layer: BoardLayer): BoardLayer => ({
  ...layer,
  id: randomId(),
  x: layer.x + COPY_OFFSET,
  y: layer.y + COPY_OFFSET,
});

/** The copy lies just above the layer. */
export function duplicateLayer(layers: Layers, id: string): Layers {
  const index = layers.findIndex((layer) => layer.id === id);
  const layer = layers[index];
  return layer ? layers.toSpliced(index + 1, 0, copyOf(layer)) : layers;
}

/** The copies lie on top. What was a group or lay in a frame among the layers is so among the copies. */
export function duplicateLayers(layers: Layers, ids: Iterable<string>): { nodes: Layers; ids: string[] } {
  const wanted = new Set(ids);
  const originals = layers.filter(({ id }) => wanted.has(id));
  const copies = originals.map(copyOf);
  const frames = new Map(originals.map(({ id }, index) => [id, copies[index]?.id]));
  const groups = new Map(originals.map(({ group }) => [group, newGroupId()]));
  const nodes = copies.map((copy) =>
    withFields(copy, {
      parent: frames.get(copy.parent ?? "") ?? copy.parent,
      group: copy.group && groups.get(copy.group),
    }),
  );
  return { nodes: [...layers, ...nodes], ids: copies.map(({ id }) => id) };
}

const newGroupId = () => `g${randomId()}`;

export function groupLayers(layers: Layers, ids: readonly string[]): Layers {
  if (ids.length < 2) return layers;
  const group = newGroupId();
  return changeLayers(layers, (layer) => (ids.includes(layer.id) ? { ...layer, group } : layer));
}

export const ungroupLayers = (layers: Layers, ids: readonly string[]): Layers =>
  changeLayers(layers, (layer) => {
    if (!layer.group || !ids.includes(layer.id)) return layer;
    const { group: _, ...rest } = layer;
    return rest;
  });
