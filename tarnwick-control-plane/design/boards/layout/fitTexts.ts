/** Makes room for texts that were written without seeing them: they are wrapped, and smaller where that isn't enough. */
import {
  changeLayers,
  type Layers,
  normalizeLayers,
  withFields,
} from "../../../../src/lib/design/layers/index.ts";
import type { Board, BoardLayer } from "../../../../src/lib/design/records.ts";
import { longestWord, textWidth, wrapText } from "./textWidth.ts";

export const DEFAULT_SIZE = 32;
const LINE_HEIGHT = 1.2;
const SCALES = [1, 0.95, 0.9, 0.85, 0.8, 0.7, 0.6, 0.5, 0.4];

/** `isNew` says which texts were written or moved; all others stay as they are. */
export function fitTexts(
  { width, height }: Pick<Board, "width" | "height">,
  layers: Layers,
  isNew: (layer: BoardLayer) => boolean,
): Layers {
  const byId = new Map(layers.map((layer) => [layer.id, layer]));
  const fitLayer = (layer: BoardLayer, scale: number): BoardLayer => {
    if (layer.type !== "text" || !isNew(layer)) return layer;
    const frame = byId.get(layer.parent ?? "");
    if (frame?.layout?.hug && frame.layout.dir === "row") return fitLabel(layer, scale);
    const room = frame?.layout ? layer.w : Math.max(1, Math.min(layer.w, width - layer.x));
    return fitParagraph({ ...layer, w: room }, scale);
  };
  if (!layers.some((layer) => layer.type === "text" && isNew(layer))) return normalizeLayers(layers);
  let best: { layers: Layers; faults: number } | undefined;
  for (const scale of SCALES) {
    const fitted = normalizeLayers(changeLayers(layers, (layer) => fitLayer(layer, scale)));
    const faults = countFaults(fitted, new Set(layers), width, height);
    if (!best || faults < best.faults) best = { layers: fitted, faults };
    if (faults === 0) break;
  }
  return best?.layers ?? layers;
}

/** The frame is as wide as its label. */
function fitLabel(layer: BoardLayer, scale: number): BoardLayer {
  const size = sizeOf(layer, scale);
  const w = Math.ceil(textWidth(layer.text ?? "", size, layer));
  return { ...layer, font_size: size, w, h: heightOf(1, size, layer) };
}

function fitParagraph(layer: BoardLayer, scale: number): BoardLayer {
  const { text = "", w } = layer;
  const wanted = sizeOf(layer, scale);
  const widest = longestWord(text, wanted, layer);
  const size = widest > w ? Math.max(1, Math.floor((wanted * w) / widest)) : wanted;
  const wrapped = wrapText(text, w, size, layer);
  const h = heightOf(wrapped.split("\n").length, size, layer);
  return withFields(layer, { text: wrapped, font_size: size, h });
}

/** The first line stands one size below the top; some letters reach below the last one. */
const heightOf = (lines: number, size: number, { line_height = LINE_HEIGHT }: BoardLayer) =>
  Math.ceil(size * (1.25 * Math.min(1, line_height) + (lines - 1) * line_height));

const sizeOf = ({ font_size = DEFAULT_SIZE }: BoardLayer, scale: number) =>
  Math.max(1, Math.round(font_size * scale));

/** New texts, and those that they pushed away, that leave the board or lie on another text. */
function countFaults(
  layers: Layers,
  unchanged: ReadonlySet<BoardLayer>,
  width: number,
  height: number,
): number {
  const visible = layers.filter(({ type, hidden }) => type === "text" && !hidden);
  let faults = 0;
  for (const layer of visible) {
    if (unchanged.has(layer)) continue;
    const { x, y, w, h } = layer;
    if (x < 0 || y < 0 || x + w > width + 1 || y + h > height + 1) faults += 1;
    faults += visible.filter((other) => other !== layer && overlap(layer, other)).length;
  }
  return faults;
}

const overlap = (one: BoardLayer, other: BoardLayer) =>
  one.x < other.x + other.w &&
  other.x < one.x + one.w &&
  one.y < other.y + other.h &&
  other.y < one.y + one.h;
