import type { BoardLayer } from "../records.ts";
import type { Layers } from "./types.ts";

/** The selection after a press on a layer, which stands for its whole group. The last one is the primary layer. */
export function selectLayer(
  layers: Layers,
  selection: readonly string[],
  id: string,
  extend: boolean,
): readonly string[] {
  const pressed = layers.find((layer) => layer.id === id);
  if (!pressed) return selection;
  const { group } = pressed;
  const members = group ? layers.filter((layer) => layer.group === group).map((layer) => layer.id) : [id];
  if (!extend) return members;
  const missing = members.filter((member) => !selection.includes(member));
  if (missing.length > 0) return [...selection, ...missing];
  return selection.filter((selected) => !members.includes(selected));
}

const LABEL_LENGTH = 24;

export const labelOf = ({ name, type, text }: BoardLayer): string =>
  name || (type === "text" ? text?.slice(0, LABEL_LENGTH) || "Text" : type);

export function layerLabel(layers: Layers, id: string): string | undefined {
  const layer = layers.find((other) => other.id === id);
  return layer && labelOf(layer);
}
