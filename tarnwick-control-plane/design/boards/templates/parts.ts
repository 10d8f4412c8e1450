/** What templates are made of: texts in stacks that make room for longer ones. */
import { contrast, isColor, mixColors } from "../../../../src/lib/color.ts";
import { DEFAULT_LAYOUT } from "../../../../src/lib/design/layers/index.ts";
import type { BoardLayer, BrandKit, FrameLayout } from "../../../../src/lib/design/records.ts";

/** Colors and fonts of a design. */
export interface Style {
  /** For text on light ground, and for dark grounds. */
  ink: string;
  paper: string;
  accent: string;
  /** The accent for text on light ground, where it can be read there. */
  strong: string;
  /** Legible on the accent. */
  onAccent: string;
  /** Close to white, and between it and the accent. */
  tint: string;
  soft: string;
  /** For text that matters less. */
  muted: string;
  heading: string;
  body: string;
}

/** The colour on light ground, which texts and lines also have that name none. */
export const DARK = "#111116";
const WHITE = "#FFFFFF";

/** Whichever of dark and white can be read on the ground. */
export const legibleOn = (ground: string, dark = DARK): string =>
  contrast(ground, WHITE) >= Math.min(3.5, contrast(ground, dark)) ? WHITE : dark;

export function styleOf(kit: Pick<BrandKit, "colors" | "fonts"> | null): Style {
  const [first = DARK, accent = "#7C5CFF"] = kit?.colors ?? [];
  // A kit may begin with a light color.
  const ink = contrast(first, WHITE) >= 4.5 ? first : DARK;
  const [heading = "Inter", body = heading] = kit?.fonts ?? [];
  return {
    ink,
    paper: WHITE,
    accent,
    strong: contrast(accent, WHITE) >= 3 ? accent : ink,
    onAccent: legibleOn(accent, ink),
    tint: mixColors(accent, WHITE, 0.9),
    soft: mixColors(accent, WHITE, 0.65),
    muted: mixColors(ink, WHITE, 0.35),
    heading,
    body,
  };
}

/** All that belong to a kit: its own colors, and those that templates make of them. Without own ones, there are none. */
export function colorsOf(kit: Pick<BrandKit, "colors" | "fonts">): string[] {
  const own = kit.colors.filter(isColor);
  const { heading: _, body: __, ...tints } = styleOf(kit);
  return own.length > 0 ? [...own, ...Object.values(tints), DARK] : [];
}

type Fields = Partial<Omit<BoardLayer, "id" | "type" | "layout">>;

/** "product-name" → "Product name": people see it in the list of layers, and models know by it what it is for. */
const nameOf = (id: string) => id.charAt(0).toUpperCase() + id.slice(1).replaceAll("-", " ");

const layer = (
  type: BoardLayer["type"],
  id: string,
  fields: Fields & { layout?: FrameLayout },
): BoardLayer => ({
  id,
  type,
  name: nameOf(id),
  x: 0,
  y: 0,
  w: 100,
  h: 100,
  ...fields,
});

export const rect = (id: string, fields: Fields) => layer("rect", id, fields);
export const ellipse = (id: string, fields: Fields) => layer("ellipse", id, fields);
export const line = (id: string, fields: Fields) => layer("line", id, { h: 0, stroke_width: 2, ...fields });

/** In the stack it lies in, or where `fields` say. */
export const text = (id: string, content: string, font_size: number, fields: Fields): BoardLayer =>
  layer("text", id, { text: content, font_size, font_weight: "400", align: "left", ...fields });

/** A frame and what lies in it. The content moves along and gets its place from the frame's layout. */
export function frame(
  id: string,
  fields: Fields & { layout: Partial<FrameLayout> },
  ...content: readonly (BoardLayer | BoardLayer[])[]
): BoardLayer[] {
  const layout: FrameLayout = { ...DEFAULT_LAYOUT, dir: "column", pad: 0, hug: true, ...fields.layout };
  const inside = content.flat().map((inner) => (inner.parent ? inner : { ...inner, parent: id }));
  return [layer("frame", id, { ...fields, layout }), ...inside];
}

export const button = (id: string, label: string, size: number, { fill, color, font }: ButtonStyle) =>
  frame(
    id,
    { fill, radius: Math.round(size * 0.5), layout: { dir: "row", pad: Math.round(size * 0.75) } },
    text(`${id}-label`, label, size, { fill: color, font_family: font, font_weight: "700", align: "center" }),
  );
interface ButtonStyle {
  fill: string;
  color: string;
  font: string;
}

/** A text, its size, and what differs from the usual look of its kind. */
type Line = readonly [content: string, size: number, fields?: Fields];
interface Message {
  x: number;
  y: number;
  w: number;
  gap: number;
  /** Of all that doesn't say otherwise. */
  color: string;
  eyebrow?: Line;
  headline: Line;
  details?: Line;
}

/** What most designs come down to: a few words before, one large line, what else is to be known, and `more` below. */
export function message(
  { heading, body }: Style,
  { x, y, w, gap, color, eyebrow, headline, details }: Message,
  ...more: readonly (BoardLayer | BoardLayer[])[]
): BoardLayer[] {
  const write = (id: string, [content, size, fields]: Line, look: Fields) =>
    text(id, content, size, { w, fill: color, font_family: body, ...look, ...fields });
  const texts = [
    eyebrow && write("eyebrow", eyebrow, { font_weight: "700" }),
    write("headline", headline, { font_family: heading, font_weight: "800", line_height: 1.04 }),
    details && write("details", details, { line_height: 1.35 }),
  ];
  return frame(
    "message",
    { x, y, layout: { gap } },
    ...texts.filter((layer) => layer !== undefined),
    ...more,
  );
}
