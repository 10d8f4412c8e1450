/** How a layer is drawn, on the canvas and in exports. Only numbers, safe colours and escaped texts get into the markup. */
import type { BoardLayer } from "./records.ts";

const PLACEHOLDER = "#E3E3EA";
const TEXT_COLOR = "#111116";

/** XML can't hold these, however they are written; slide programs paste some of them. */
const FORBIDDEN = /[^\t\n\r\u0020-\uD7FF\uE000-\uFFFD\u{10000}-\u{10FFFF}]/gu;

/**
 * The ampersand has to be replaced first: done later, it would turn the "&lt;" made from "<" into
 * "&amp;lt;".
 */
export const escapeXml = (text: string): string =>
  text
    .replace(FORBIDDEN, "")
    .replaceAll("&", "&amp;")
    .replaceAll("<", "&lt;")
    .replaceAll(">", "&gt;")
    .replaceAll('"', "&quot;");

/**
 * Takes six hex digits after a "#" and nothing else: "#fff", "red" and a missing value all give
 * the fallback.
 */
export const safeColor = (value: string | undefined, fallback = "none"): string =>
  value && /^#[0-9a-f]{6}$/i.test(value) ? value : fallback;

/**
 * Number.isFinite converts nothing, so a string such as "5" gets the fallback, just like NaN,
 * Infinity and undefined.
 */
const numberOr = (value: number | undefined, fallback: number) =>
  Number.isFinite(value) ? (value as number) : fallback;

/**
 * Writes values and content as they come, so callers must escape texts beforehand. Without content
 * the tag closes itself; an empty string still gives an opening and a closing tag.
 */
const element = (name: string, attributes: Record<string, string | number>, content?: string): string => {
  const written = Object.entries(attributes).map(([key, value]) => ` ${key}="${value}"`);
  return `<${name}${written.join("")}${content === undefined ? "/>" : `>${content}</${name}>`}`;
};

/** `picture` is the address or the data of an image layer's file. */
export function layerToSvg(layer: BoardLayer, picture?: string): string {
  const opacity = layerOpacity(layer);
  // The key is left out when there is no opacity, since element would write opacity="undefined".
  const attributes = { transform: layerTransform(layer), ...(opacity !== undefined && { opacity }) };
  return element("g", attributes, layerContentToSvg(layer, picture));
}

export function layerTransform({ x, y, w, h, rotation }: BoardLayer): string {
  const place = `translate(${numberOr(x, 0)} ${numberOr(y, 0)})`;
  const angle = numberOr(rotation, 0);
  // The translation comes first, so the centre of the turn is given in the layer's own
  // coordinates: 15 20 for a layer of 30 by 40, wherever it lies.
  return angle === 0 ? place : `${place} rotate(${angle} ${numberOr(w, 0) / 2} ${numberOr(h, 0) / 2})`;
}

/** Undefined for a layer that covers what is behind it. */
export const layerOpacity = ({ opacity }: BoardLayer): number | undefined =>
  numberOr(opacity, 1) < 1 ? opacity : undefined;

/** The layer without its place: it stays the same while the layer is moved. */
export function layerContentToSvg(layer: BoardLayer, picture?: string): string {
  const [w, h] = [numberOr(layer.w, 0), numberOr(layer.h, 0)];
  const stroke = safeColor(layer.stroke);
  const paint = {
    fill: safeColor(layer.fill),
    stroke,
    "stroke-width": stroke === "none" ? 0 : numberOr(layer.stroke_width, 1),
  };
  switch (layer.type) {
    case "text":
      return textLayerToSvg(layer);
    // A line without a usable colour would vanish with "none", so it falls back to the text colour
    // and width 2 instead of using paint.
    case "line":
      return element("line", {
        x1: 0,
        y1: 0,
        x2: w,
        y2: h,
        stroke: safeColor(layer.stroke, TEXT_COLOR),
        "stroke-width": numberOr(layer.stroke_width, 2),
        "stroke-linecap": "round",
      });
    case "ellipse":
      return element("ellipse", { cx: w / 2, cy: h / 2, rx: w / 2, ry: h / 2, ...paint });
    case "image":
      // "slice" scales the picture until it covers the box and cuts off what sticks out.
      return picture
        ? element("image", {
            href: escapeXml(picture),
            width: w,
            height: h,
            preserveAspectRatio: "xMidYMid slice",
          })
        : element("rect", { width: w, height: h, fill: PLACEHOLDER });
    default:
      return element("rect", { width: w, height: h, rx: numberOr(layer.radius, 0), ...paint });
  }
}

const ANCHORS = { left: "start", center: "middle", right: "end" };

export function textLayerToSvg(layer: BoardLayer): string {
  // The || also replaces 0, so size and line distance can't collapse to nothing.
  const size = numberOr(layer.font_size, 0) || 32;
  const lineDistance = (numberOr(layer.line_height, 0) || 1.2) * size;
  const anchor = ANCHORS[layer.align ?? "left"] ?? "start";
  const width = numberOr(layer.w, 0);
  // x has to fit the anchor: in a box 30 wide, centred text hangs at 15, text aligned to the end
  // at 30.
  const x = anchor === "middle" ? width / 2 : anchor === "end" ? width : 0;
  // Every line starts again at x and goes down by dy. An empty line gets a space, because dy needs
  // a character to act on; without one the lines below would move up.
  const lines = (layer.text ?? "")
    .split("\n")
    .map((line, index) =>
      element("tspan", { x, ...(index > 0 && { dy: lineDistance }) }, escapeXml(line) || " "),
    );
  return element(
    "text",
    {
      x,
      // The first baseline.
      y: size,
      fill: safeColor(layer.fill, TEXT_COLOR),
      "font-size": size,
      "font-family": `${escapeXml(layer.font_family || "Inter")}, system-ui, sans-serif`,
      "font-weight": escapeXml(layer.font_weight || "400"),
      ...(layer.italic === true && { "font-style": "italic" }),
      "text-anchor": anchor,
    },
    lines.join(""),
  );
}
