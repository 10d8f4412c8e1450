/** How a board is told to a model, and how the model says what to change: few fields with short names. */
import { z } from "zod";
import { isColor } from "../../../../src/lib/color.ts";
import { type Layers, MAX_LAYERS, MAX_TEXT } from "../../../../src/lib/design/layers/index.ts";
import type { Board, BoardLayer } from "../../../../src/lib/design/records.ts";

type Box = Pick<BoardLayer, "id" | "type" | "x" | "y" | "w" | "h">;
export interface ToldLayer extends Box {
  text?: string | undefined;
  size?: number | undefined;
  weight?: string | undefined;
  font?: string | undefined;
  color?: string | undefined;
  border?: string | undefined;
  /** The frame it lies in. */
  in?: string | undefined;
  /** How a frame places what lies in it. */
  places?: "row" | "column" | undefined;
}

export interface ToldBoard extends Pick<Board, "width" | "height" | "background"> {
  layers: ToldLayer[];
}

/** Enough to know a text by. */
const TOLD_TEXT = 500;

/** Hidden and locked layers aren't told: the user has put them aside. */
export function tellBoard({
  width,
  height,
  background,
  nodes,
}: Omit<ToldBoard, "layers"> & { nodes: Layers }): ToldBoard {
  const layers = nodes
    .filter(({ hidden, locked }) => !hidden && !locked)
    .map(({ id, type, x, y, w, h, ...layer }) => ({
      id,
      type,
      x,
      y,
      w,
      h,
      text: layer.text?.slice(0, TOLD_TEXT),
      size: layer.font_size,
      weight: layer.font_weight,
      font: layer.font_family,
      color: layer.fill,
      border: layer.stroke,
      in: layer.parent,
      places: layer.layout?.dir,
    }));
  return { width, height, background, layers };
}

const color = z
  .string()
  .refine((value) => value === "none" || isColor(value), 'Colors are written "#RRGGBB", or "none".')
  .transform((value) => (value === "none" ? value : value.toUpperCase()));

const WEIGHTS = [400, 500, 600, 700, 800];
const weight = z
  .union([z.number(), z.enum(["normal", "bold", ...WEIGHTS.map(String)])])
  .transform((value) => {
    const wanted = value === "normal" ? 400 : value === "bold" ? 700 : Number(value);
    const distance = (one: number) => Math.abs(one - wanted);
    return String(WEIGHTS.toSorted((one, other) => distance(one) - distance(other))[0]);
  });

const place = z.number().min(-10_000).max(10_000);
const length = z.number().min(0).max(10_000);
const look = z
  .object({
    x: place,
    y: place,
    w: length,
    h: length,
    text: z.string().max(MAX_TEXT),
    size: z.number().min(4).max(2000),
    weight,
    font: z.string().max(60),
    color,
    border: color,
    radius: length,
    opacity: z.number().min(0).max(1),
    align: z.enum(["left", "center", "right"]),
  })
  .partial();
export type Look = z.infer<typeof look>;

/** Whether enough of what begins and ends there lies within the board for people to see what it is. */
function isMostlyIn(start: number, length: number, room: number): boolean {
  const [from, to] = [Math.min(start, start + length), Math.max(start, start + length)];
  return Math.min(to, room) - Math.max(from, 0) >= (to - from) / 4;
}

/** The form of the answer for one board: it can only name layers that were told, and add what can be seen. */
export function answerSchema({ width, height, layers }: ToldBoard) {
  const byId = new Map(layers.map((layer) => [layer.id, layer]));
  const isInSight = ({ x = 0, y = 0, w = width / 3, h = 0, in: frame = "" }: Partial<Box & { in: string }>) =>
    byId.get(frame)?.places !== undefined || (isMostlyIn(x, w, width) && isMostlyIn(y, h, height));
  const outside = `This lies outside of the board, which is ${width} wide and ${height} high.`;
  const id = z.string().refine((name) => byId.has(name), "There is no layer with this id.");
  const changed = look.extend({ id }).refine((change) => {
    const layer = byId.get(change.id);
    return !layer || !isInSight(layer) || isInSight({ ...layer, ...change });
  }, outside);
  const added = look
    .extend({
      type: z.enum(["text", "rect", "ellipse", "line"]),
      in: id.optional(),
      above: z.union([z.literal("background"), id]).optional(),
    })
    .refine(({ type, text }) => type !== "text" || text?.trim(), "A text layer needs a text.")
    .refine(
      ({ x, y, in: frame }) => frame !== undefined || (x !== undefined && y !== undefined),
      'A layer needs x and y, or a frame to lie "in".',
    )
    .refine(isInSight, outside);
  return z
    .object({
      title: z.string().trim().max(120).optional(),
      background: color.optional(),
      change: z.array(changed).default([]),
      add: z.array(added).default([]),
      remove: z.array(id).default([]),
      summary: z.string().trim().min(1).max(600),
    })
    .refine(
      ({ add, remove }) => layers.length + add.length - remove.length <= MAX_LAYERS,
      `A board holds at most ${MAX_LAYERS} layers.`,
    );
}
export type DesignAnswer = z.infer<ReturnType<typeof answerSchema>>;
