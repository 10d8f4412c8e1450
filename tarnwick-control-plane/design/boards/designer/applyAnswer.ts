/*
 * Merges a designer's answer into a board and returns the new title, background and layers without
 * saving them. Removals come first, then changes, then additions, so a change to a removed layer
 * falls away and an addition can lie above one that stays. The ids of changed and added layers
 * gather in one set, which then decides which texts are fitted and recolored. Since the board
 * passed in may be newer than the one the answer was written for, ids are looked up again here.
 */
import { contrast, isColor } from "../../../../src/lib/color.ts";
import {
  changeLayers,
  descendantIds,
  type Layers,
  MAX_LAYERS,
  moveLayers,
  randomId,
  withFields,
} from "../../../../src/lib/design/layers/index.ts";
import type { BoardLayer } from "../../../../src/lib/design/records.ts";
import type { BoardContent } from "../boards.ts";
import { DEFAULT_SIZE, fitTexts } from "../layout/fitTexts.ts";
import { groundOf } from "../layout/ground.ts";
import { legibleOn } from "../templates/parts.ts";
import type { BoardStart } from "../templates/templates.ts";
import type { DesignAnswer, Look } from "./format.ts";

/**
 * The board with what the designer changes. Others may have gone on meanwhile: layers that the answer doesn't name
 * stay as they are, and those that were deleted since stay away.
 */
export function applyAnswer(board: BoardStart, answer: DesignAnswer, font: string): BoardContent {
  const background = answer.background ?? board.background;
  const removed = descendantIds(board.nodes, answer.remove);
  // A removed frame takes along what lies in it; the named ids join their descendants in one set.
  for (const id of answer.remove) removed.add(id);
  let layers: Layers = board.nodes.filter(({ id }) => !removed.has(id));
  const touched = new Set<string>();

  for (const { id, ...look } of answer.change) {
    const layer = layers.find((other) => other.id === id);
    // A layer may have been deleted or locked since the answer was asked for; its change is then
    // dropped without an error.
    if (!layer || layer.locked) continue;
    // What lies in a frame goes along.
    layers = moveLayers(layers, [id], (look.x ?? layer.x) - layer.x, (look.y ?? layer.y) - layer.y);
    layers = changeLayers(layers, (other) =>
      other.id === id ? withFields(other, fieldsOf(look, layer.type)) : other,
    );
    // Only the named layer counts as touched. What moved along with its frame keeps its text size
    // and color.
    touched.add(id);
  }
  for (const { type, in: parent, above, ...look } of answer.add) {
    if (layers.length >= MAX_LAYERS) break;
    const frame = layers.find(({ id }) => id === parent);
    const start: BoardLayer = {
      id: randomId(),
      type,
      x: frame?.x ?? 0,
      y: frame?.y ?? 0,
      w: frame?.w ?? Math.round(board.width / 3),
      h: type === "line" ? 0 : 100,
      ...(type === "text" && { font_size: DEFAULT_SIZE, font_family: font }),
      ...(frame && { parent: frame.id }),
    };
    const layer = withFields(start, fieldsOf(look, type));
    // With the named layer at index 2, the new one goes to 3. Without "above", or when that layer
    // is gone, findIndex gives -1, the sum is 0, and the new layer lands on top.
    const place =
      above === "background" ? 0 : layers.findIndex(({ id }) => id === above) + 1 || layers.length;
    layers = layers.toSpliced(place, 0, layer);
    touched.add(layer.id);
  }

  // Fitting comes before the colors, because the ground is looked up at a point that depends on
  // the size and place of the fitted box.
  const nodes = fitTexts(board, layers, ({ id }) => touched.has(id));
  const finished = changeLayers(nodes, (layer) =>
    touched.has(layer.id) ? makeLegible(layer, { background, nodes }) : layer,
  );
  return { title: answer.title || board.title, background, nodes: [...finished] };
}

/** Only what the answer gives. */
function fieldsOf(look: Look, type: BoardLayer["type"]): Partial<BoardLayer> {
  const { size, weight, font, color, border, text, ...rest } = look;
  const fields = {
    ...rest,
    // A line has nothing but its stroke.
    ...(type === "line" ? { stroke: border ?? color } : { fill: color, stroke: border }),
    ...(type === "text" && { text, font_size: size, font_weight: weight, font_family: font }),
  };
  // Fields left undefined are dropped, so that they can't stand in for a value the layer already
  // has.
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined));
}

/** Below this, a text is as good as invisible. */
const LEAST_CONTRAST = 1.8;

/** Models don't see their colors. */
function makeLegible(layer: BoardLayer, board: { background: string; nodes: Layers }): BoardLayer {
  if (layer.type !== "text") return layer;
  const ground = groundOf(board, layer);
  // Over a picture the ground is null and the text stays as it is. A fill that is no color, such
  // as "none", counts as illegible on any known ground.
  const isLegible = !ground || (isColor(layer.fill) && contrast(layer.fill, ground) >= LEAST_CONTRAST);
  return isLegible ? layer : { ...layer, fill: legibleOn(ground) };
}
