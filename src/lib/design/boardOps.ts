/** Edits of a board as small messages, and the check of layers that come from outside. */
import { sameValue } from "../sameValue.ts";
import { DEFAULT_LAYOUT, type Layers, MAX_LAYERS, MAX_NAME, MAX_TEXT } from "./layers/index.ts";
import { type BoardLayer, type FrameLayout, LAYER_TYPES } from "./records.ts";

export type BoardOp =
  /** Takes the place of the layer with its id, or lies on top. */
  | { op: "layer"; layer: BoardLayer }
  | { op: "del"; id: string }
  /** Puts these layers first, in this order; the others stay in theirs. */
  | { op: "order"; ids: string[] };

/** Of one message. */
const MAX_OPS = 1000;
const ID = /^[A-Za-z0-9_-]{1,40}$/;

/** Each answers what can be used of a value. */
type Read = (value: unknown) => unknown;
const flag: Read = (value) => (typeof value === "boolean" ? value : undefined);
const number: Read = (value) => (Number.isFinite(value) ? value : undefined);
const text =
  (longest = 40): Read =>
  (value) =>
    typeof value === "string" ? value.slice(0, longest) : undefined;
const oneOf =
  (...values: readonly string[]): Read =>
  (value) =>
    values.find((known) => known === value);

type RequiredKey = "id" | "type" | "x" | "y" | "w" | "h";
const OPTIONAL: Record<Exclude<keyof BoardLayer, RequiredKey>, Read> = {
  name: text(MAX_NAME),
  rotation: number,
  opacity: number,
  fill: text(),
  stroke: text(),
  stroke_width: number,
  radius: number,
  text: text(MAX_TEXT),
  font_size: number,
  font_family: text(60),
  font_weight: text(),
  italic: flag,
  line_height: number,
  align: oneOf("left", "center", "right"),
  file_id: text(200),
  hidden: flag,
  locked: flag,
  group: text(),
  parent: text(),
  layout: readLayout,
  component: text(MAX_NAME),
  instance_of: text(),
  ref: text(),
};

/**
 * The value as a layer, when it is one. Known fields that can't be used are left out; unknown ones stay, for
 * they may come from a newer version. A layer without fault is answered as it is.
 */
export function parseLayer(value: unknown): BoardLayer | undefined {
  if (typeof value !== "object" || value === null) return undefined;
  const { id, type, x, y, w, h } = value as Record<string, unknown>;
  if (typeof id !== "string" || !ID.test(id) || !LAYER_TYPES.some((known) => known === type))
    return undefined;
  if (![x, y, w, h].every(Number.isFinite)) return undefined;

  let layer = value as Record<string, unknown>;
  for (const [name, read] of Object.entries(OPTIONAL)) {
    if (!(name in layer)) continue;
    const usable = read(layer[name]);
    if (usable === layer[name] && usable !== undefined) continue;
    const { [name]: _, ...others } = layer;
    layer = usable === undefined ? others : { ...others, [name]: usable };
  }
  return layer as unknown as BoardLayer;
}

function readLayout(value: unknown): FrameLayout | undefined {
  if (typeof value !== "object" || value === null) return undefined;
  const { dir, gap, pad, align, hug } = value as Record<keyof FrameLayout, unknown>;
  const length = (given: unknown, otherwise: number) => Math.max(0, (number(given) ?? otherwise) as number);
  const layout: FrameLayout = {
    dir: dir === "row" ? "row" : "column",
    gap: length(gap, DEFAULT_LAYOUT.gap),
    pad: length(pad, DEFAULT_LAYOUT.pad),
    align: align === "center" || align === "end" ? align : "start",
    hug: hug === true,
  };
  return sameValue(layout, value) ? (value as FrameLayout) : layout;
}

/** What leads from one list of layers to the other. Layers that are the same object cost nothing. */
export function diffLayers(before: Layers, after: Layers): BoardOp[] {
  if (before === after) return [];
  const old = new Map(before.map((layer) => [layer.id, layer]));
  const left = new Set(after.map(({ id }) => id));
  // Removals first: a full board has no room for new layers before.
  const ops: BoardOp[] = before.filter(({ id }) => !left.has(id)).map(({ id }) => ({ op: "del", id }));
  for (const layer of after) if (!sameValue(old.get(layer.id), layer)) ops.push({ op: "layer", layer });

  // Whoever applies these puts new layers on top.
  const applied = [...before.filter(({ id }) => left.has(id)), ...after.filter(({ id }) => !old.has(id))];
  if (after.some(({ id }, index) => applied[index]?.id !== id)) ops.push({ op: "order", ids: [...left] });
  return ops;
}

/** `ops` may come from outside: what isn't right in it is left out. All limits count `room` times. */
export function applyLayerOps(layers: Layers, ops: unknown, room = 1): Layers {
  if (!Array.isArray(ops) || ops.length === 0) return layers;
  let byId = new Map(layers.map((layer) => [layer.id, layer]));
  for (const entry of ops.slice(0, MAX_OPS * room)) {
    if (typeof entry !== "object" || entry === null) continue;
    const { op, layer: given, id, ids } = entry as Record<string, unknown>;
    if (op === "layer") {
      const layer = parseLayer(given);
      if (layer && (byId.has(layer.id) || byId.size < MAX_LAYERS * room)) byId.set(layer.id, layer);
    } else if (op === "del" && typeof id === "string") {
      byId.delete(id);
    } else if (op === "order" && Array.isArray(ids)) {
      byId = sortBy(byId, ids.map(String));
    }
  }
  return [...byId.values()];
}

/** An id that is listed twice has its last place. */
function sortBy(layers: ReadonlyMap<string, BoardLayer>, ids: readonly string[]): Map<string, BoardLayer> {
  const listed = [...new Set(ids.toReversed())].reverse();
  const sorted = new Map<string, BoardLayer>();
  for (const id of [...listed, ...layers.keys()]) {
    const layer = layers.get(id);
    if (layer) sorted.set(id, layer);
  }
  return sorted;
}
