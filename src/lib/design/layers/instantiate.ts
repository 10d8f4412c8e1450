/*
 * Copies a master frame with all that lies in it, under new ids and moved to the given point. The
 * copies remember their originals through instance_of and ref, and normalizeLayers uses these
 * links to let them follow the master.
 */
import type { BoardLayer } from "../records.ts";
import { withFields } from "./change.ts";
import { normalizeLayers } from "./normalize.ts";
import { randomId } from "./randomId.ts";
import { descendantIds } from "./tree.ts";
import { type Layers, MAX_NAME } from "./types.ts";

/** Adds an instance on top. Without such a component the id is empty. */
export function instantiateComponent(
  layers: Layers,
  masterId: string,
  x: number,
  y: number,
): { nodes: Layers; id: string } {
  const master = layers.find(({ id, component }) => id === masterId && component);
  if (!master) return { nodes: layers, id: "" };
  const inside = descendantIds(layers, [masterId]);
  // Where frames lie in each other, the master can be among its own descendants and would be
  // copied twice.
  inside.delete(masterId);
  const newIds = new Map([masterId, ...inside].map((id) => [id, randomId()]));
  const newId = (id: string) => newIds.get(id) ?? id;

  const instance = withFields(master, {
    id: newId(masterId),
    x,
    y,
    name: `${master.component} instance`.slice(0, MAX_NAME),
    instance_of: masterId,
    group: undefined,
    component: undefined,
  });
  const copyInside = (layer: BoardLayer) =>
    withFields(layer, {
      id: newId(layer.id),
      parent: layer.parent && newId(layer.parent),
      x: layer.x + x - master.x,
      y: layer.y + y - master.y,
      ref: layer.id,
      group: undefined,
    });
  const copies = layers.filter(({ id }) => inside.has(id)).map(copyInside);
  return { nodes: normalizeLayers([...layers, instance, ...copies]), id: instance.id };
}
