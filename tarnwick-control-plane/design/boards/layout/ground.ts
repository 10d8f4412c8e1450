import { isColor } from "../../../../src/lib/color.ts";
import type { Layers } from "../../../../src/lib/design/layers/index.ts";
import type { BoardLayer } from "../../../../src/lib/design/records.ts";

const SOLID = 0.6;

interface Ground {
  background: string;
  nodes: Layers;
}

/** The color behind the middle of a layer; null where a picture lies there. */
export function groundOf({ background, nodes }: Ground, layer: BoardLayer): string | null {
  const ground = layerBehind(nodes, layer);
  if (ground?.type === "image") return null;
  return ground?.fill ?? (isColor(background) ? background : "#FFFFFF");
}

/** What covers the board behind the middle of a layer; undefined: nothing does. */
export function layerBehind(nodes: Layers, layer: BoardLayer): BoardLayer | undefined {
  // A line of text rarely fills its box.
  const [x, y] = [layer.x + Math.min(layer.w / 2, 40), layer.y + layer.h / 2];
  const below = nodes.slice(
    0,
    nodes.findIndex(({ id }) => id === layer.id),
  );
  const covers = ({ type, hidden, opacity = 1, fill, ...box }: BoardLayer) =>
    type !== "text" &&
    type !== "line" &&
    !hidden &&
    opacity >= SOLID &&
    (type === "image" || isColor(fill)) &&
    (type === "ellipse" ? isInEllipse(box, x, y) : isInBox(box, x, y));
  return below.findLast(covers);
}

type Box = Pick<BoardLayer, "x" | "y" | "w" | "h">;
const isInBox = (box: Box, x: number, y: number) =>
  x >= box.x && x <= box.x + box.w && y >= box.y && y <= box.y + box.h;
const isInEllipse = ({ x, y, w, h }: Box, atX: number, atY: number) =>
  ((atX - x - w / 2) / (w / 2)) ** 2 + ((atY - y - h / 2) / (h / 2)) ** 2 <= 1;
