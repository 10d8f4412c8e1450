import type { BoardLayer } from "../records.ts";
import type { Layers } from "./types.ts";

/** The layers with each one as `change` answers it; the same list when all of them stayed the same. */
export function changeLayers(layers: Layers, change: (layer: BoardLayer) => BoardLayer): Layers {
  let changed: BoardLayer[] | null = null;
  layers.forEach((layer, index) => {
    const next = change(layer);
    if (next === layer) return;
    changed ??= [...layers];
    changed[index] = next;
  });
  return changed ?? layers;
}

/** Undefined takes a field away. */
export type LayerFields = { [Key in keyof BoardLayer]?: BoardLayer[Key] | undefined };

/** The layer with other fields. */
export function withFields(layer: BoardLayer, fields: LayerFields): BoardLayer {
  const next = { ...layer, ...fields };
  for (const name of Object.keys(fields) as (keyof BoardLayer)[])
    if (next[name] === undefined) delete next[name];
  return next as BoardLayer;
}

export const placeAt = (layer: BoardLayer, x: number, y: number): BoardLayer =>
  layer.x === x && layer.y === y ? layer : { ...layer, x, y };
