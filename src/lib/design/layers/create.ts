import type { BoardLayer, LayerType } from "../records.ts";
import { randomId } from "./randomId.ts";

/** A new layer with the first two colours of the brand kit: the one for text, and the accent. */
export function createLayer(
  type: LayerType,
  x: number,
  y: number,
  colors: readonly string[] = [],
): BoardLayer {
  const [dark = "#111116", accent = "#7C5CFF"] = colors;
  const base = { id: randomId(), type, x, y, w: 240, h: 160 };
  switch (type) {
    case "text":
      return {
        ...base,
        w: 420,
        h: 60,
        text: "Text",
        font_size: 40,
        font_family: "Inter",
        font_weight: "600",
        fill: dark,
        align: "left",
      };
    case "line":
      return { ...base, h: 0, stroke: dark, stroke_width: 4 };
    case "frame":
      return { ...base, w: 480, h: 320, fill: "#FFFFFF", stroke: "#E3E3EA" };
    case "image":
      return { ...base, w: 320, h: 320 };
    default:
      return { ...base, fill: accent };
  }
}
