/** Frames that serve as masters, and the instances that follow them. */
import { sameValue } from "../../sameValue.ts";
import type { BoardLayer } from "../records.ts";
import { changeLayers, withFields } from "./change.ts";
import { descendantIds, indexLayers } from "./tree.ts";
import type { Layers } from "./types.ts";

/** What an instance has for itself; all else follows its master. */
export const INSTANCE_OWN_KEYS: ReadonlySet<string> = new Set([
  "id",
  "x",
  "y",
  "parent",
  "ref",
  "instance_of",
  "component",
  "text",
  "name",
  "group",
]);

/** What the layer can't have for itself, since it follows a master that has it. */
export function followedKeys(layers: Layers, layer: BoardLayer): ReadonlySet<string> {
  const byId = indexLayers(layers);
  const master = byId.get(layer.ref || layer.instance_of || "");
  if (!master) return new Set();
  const followed = Object.entries(master)
    .filter(([name, value]) => value !== undefined && !INSTANCE_OWN_KEYS.has(name))
    .map(([name]) => name);
  const isPlaced = layer.ref && byId.has(layer.parent ?? "") && byId.has(master.parent ?? "");
  return new Set(isPlaced ? [...followed, "x", "y"] : followed);
}

export function syncInstances(layers: Layers): Layers {
  if (!layers.some(({ ref, instance_of }) => ref || instance_of)) return layers;
  const byId = indexLayers(layers);
  return changeLayers(layers, (layer) => {
    const master = byId.get(layer.ref || layer.instance_of || "");
    if (!master) return layer;
    const next = { ...layer };
    for (const [name, value] of Object.entries(master))
      if (!INSTANCE_OWN_KEYS.has(name) && value !== undefined) Object.assign(next, { [name]: value });
    const frame = byId.get(layer.parent ?? "");
    const masterFrame = byId.get(master.parent ?? "");
    if (layer.ref && frame && masterFrame) {
      next.x = frame.x + master.x - masterFrame.x;
      next.y = frame.y + master.y - masterFrame.y;
    }
    return sameValue(next, layer) ? layer : next;
  });
}

/** The layer and all inside it stay as they are, whatever becomes of the master. */
export function detachInstance(layers: Layers, id: string): Layers {
  const detached = descendantIds(layers, [id]).add(id);
  return changeLayers(layers, (layer) =>
    detached.has(layer.id) && (layer.instance_of || layer.ref)
      ? withFields(layer, { instance_of: undefined, ref: undefined })
      : layer,
  );
}
