/** How a board is drawn, on the canvas as in its files. */

import { isColor } from "../../../lib/color.ts";
import type { Board, BoardLayer } from "../../../lib/design/records.ts";
import { escapeHtmlAttr } from "../../../lib/escapeHtml.ts";

/** Slide programs leave such characters in texts that are pasted; not even escaped may they stand in XML. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for.
const NO_XML = /[\0-\x08\x0b\x0c\x0e-\x1f\ufffe\uffff]/g;

export const escapeXml = (text: string): string => escapeHtmlAttr(text.toWellFormed().replace(NO_XML, ""));

export const safeColor = (value: unknown, fallback = "none"): string => (isColor(value) ? value : fallback);

type Attributes = Record<string, string | number | undefined>;

/** `content` is markup; attributes that are undefined are left out. */
function element(name: string, attributes: Attributes, content = ""): string {
  const written = Object.entries(attributes)
    .filter(([, value]) => value !== undefined)
    .map(([key, value]) => ` ${key}="${escapeXml(String(value))}"`);
  return `<${name}${written.join("")}>${content}</${name}>`;
}

const numberOr = (value: unknown, otherwise: number): number =>
  Number.isFinite(value) ? (value as number) : otherwise;

/** `picture`: address of what an image layer shows. */
export const layerToSvg = (layer: BoardLayer, picture?: string): string =>
  element("g", layerPlace(layer), layerShapeToSvg(layer, picture));

/** Attributes of the group around the layer's shape: all that changes while it is moved. */
export function layerPlace(layer: BoardLayer): { transform: string; opacity: number | undefined } {
  const [x, y] = [numberOr(layer.x, 0), numberOr(layer.y, 0)];
  const [w, h] = [numberOr(layer.w, 0), numberOr(layer.h, 0)];
  const rotation = numberOr(layer.rotation, 0);
  const opacity = numberOr(layer.opacity, 1);
  const turn = rotation === 0 ? "" : ` rotate(${rotation} ${w / 2} ${h / 2})`;
  return { transform: `translate(${x} ${y})${turn}`, opacity: opacity < 1 ? opacity : undefined };
}

export const DEFAULT_FONT_SIZE = 32;

/** Of a layer that doesn't say: lines are always seen, the edge of a shape only when it has a colour. */
export const usualStrokeWidth = ({ type, stroke }: BoardLayer): number =>
  type === "line" ? 2 : safeColor(stroke) === "none" ? 0 : 1;

export function layerShapeToSvg(layer: BoardLayer, picture?: string): string {
  const [w, h] = [numberOr(layer.w, 0), numberOr(layer.h, 0)];
  const { type, fill, stroke_width } = layer;
  const stroke = safeColor(layer.stroke);
  const paint = {
    fill: safeColor(fill),
    stroke,
    "stroke-width": stroke === "none" ? 0 : numberOr(stroke_width, usualStrokeWidth(layer)),
  };
  switch (type) {
    case "text":
      return textLayerToSvg(layer);
    case "ellipse":
      return element("ellipse", { cx: w / 2, cy: h / 2, rx: w / 2, ry: h / 2, ...paint });
    case "line":
      return element("line", {
        x1: 0,
        y1: 0,
        x2: w,
        y2: h,
        stroke: safeColor(stroke, "#111116"),
        "stroke-width": numberOr(stroke_width, usualStrokeWidth(layer)),
        "stroke-linecap": "round",
      });
    case "image":
      if (!picture) return element("rect", { width: w, height: h, fill: "#E3E3EA" });
      return element("image", { href: picture, width: w, height: h, preserveAspectRatio: "xMidYMid slice" });
    default:
      return element("rect", { width: w, height: h, rx: numberOr(layer.radius, 0), ...paint });
  }
}

export function textLayerToSvg(layer: BoardLayer): string {
  // A field that is emptied to type another number holds 0 meanwhile.
  const size = numberOr(layer.font_size, 0) || DEFAULT_FONT_SIZE;
  const distance = (numberOr(layer.line_height, 0) || 1.2) * size;
  const w = numberOr(layer.w, 0);
  const [anchor, x] =
    layer.align === "center" ? ["middle", w / 2] : layer.align === "right" ? ["end", w] : ["start", 0];
  const lines = (layer.text ?? "").split("\n").map((line, index) => {
    const text = escapeXml(line);
    return element("tspan", { x, dy: index > 0 ? distance : undefined }, text || " ");
  });
  return element(
    "text",
    {
      x,
      y: size,
      fill: safeColor(layer.fill, "#111116"),
      "font-size": size,
      "font-family": `${fontList(layer.font_family || "Inter")}, system-ui, sans-serif`,
      "font-weight": layer.font_weight || "400",
      "font-style": layer.italic === true ? "italic" : undefined,
      "text-anchor": anchor,
    },
    lines.join(""),
  );
}

const PLAIN_NAME = /^-?[a-z_][\w-]*( +-?[a-z_][\w-]*)*$/i;

/** A name such as "Source Sans 3" counts only in quotes; without them the whole list would. */
const fontList = (families: string): string =>
  families
    .split(",")
    .map((name) => name.trim().replace(/^(['"])(.*)\1$/, "$2"))
    .filter(Boolean)
    .map((name) => (PLAIN_NAME.test(name) ? name : `'${name.replace(/['"\\]/g, "")}'`))
    .join(", ");

export interface BoardToSvg extends Pick<Board, "width" | "height" | "background"> {
  nodes: readonly BoardLayer[];
}

/** `pictures`: data by file id. `styles`: rules for the fonts, so that the file stands alone. */
export function boardToSvg(
  { width, height, background, nodes }: BoardToSvg,
  pictures: ReadonlyMap<string, string>,
  styles = "",
): string {
  const fill = safeColor(background);
  return element(
    "svg",
    { xmlns: "http://www.w3.org/2000/svg", width, height, viewBox: `0 0 ${width} ${height}` },
    [
      styles && element("style", {}, escapeXml(styles)),
      fill !== "none" && element("rect", { width: "100%", height: "100%", fill }),
      ...nodes
        .filter(({ hidden }) => !hidden)
        .map((layer) => layerToSvg(layer, pictures.get(layer.file_id ?? ""))),
    ]
      .filter(Boolean)
      .join(""),
  );
}
