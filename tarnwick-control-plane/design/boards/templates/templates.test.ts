/*
 * Draws all templates with several palettes and checks the results as data, without rendering
 * them. The brand check must find nothing in a design made from the same kit, and mending a design
 * for another brand must keep it legible. A last test looks at the layers themselves: valid, with
 * unique ids, and with texts that stay on the canvas and apart from one another.
 */
import { expect, test } from "vitest";
import { contrast, isColor } from "../../../../src/lib/color.ts";
import { parseLayer } from "../../../../src/lib/design/boardOps.ts";
import type { BoardLayer, BrandKit } from "../../../../src/lib/design/records.ts";
import type { BoardContent } from "../boards.ts";
import { checkBrand } from "../brand.ts";
import { groundOf } from "../layout/ground.ts";
import { drawTemplate, TEMPLATES } from "./templates.ts";

/**
 * Its first color is too light for text on white, so `styleOf` falls back to the dark ink. Its one
 * font serves headings and body.
 */
const kit: BrandKit = {
  id: "kit",
  name: "Light",
  colors: ["#FFE9A8", "#F4B942"],
  fonts: ["Lora"],
  voice: "",
  is_default: true,
};
/**
 * Boxes that merely share an edge don't touch: one that ends at y 50 and one that starts there
 * pass.
 */
const touch = (one: BoardLayer, other: BoardLayer) =>
  one.x < other.x + other.w &&
  other.x < one.x + one.w &&
  one.y < other.y + other.h &&
  other.y < one.y + one.h;

/**
 * The palette with a single color makes `styleOf` fill in its default accent.
 */
const PALETTES = [
  ["#0B1F3A", "#F5A623"],
  ["#FFE9A8", "#F4B942"],
  ["#7A1FA2"],
  ["#FF0000", "#00AA55", "#0000FF"],
  ["#222222", "#EEEEEE"],
];

test.each(PALETTES)(
  "nothing of a template is foreign to the kit that it was made from: %s %s %s",
  (...colors) => {
    for (const template of TEMPLATES) {
      const brand = { ...kit, colors };
      expect(checkBrand(drawTemplate(template, brand), brand).issues, template.name).toEqual([]);
    }
  },
);

test.each(PALETTES)("a design of another brand stays legible when it is mended: %s %s %s", (...colors) => {
  const brand = { ...kit, colors };
  const contrastOf = (board: BoardContent, layer: BoardLayer) =>
    contrast(layer.fill ?? "", groundOf(board, layer) ?? "");
  for (const other of PALETTES) {
    for (const template of TEMPLATES) {
      const board = drawTemplate(template, { ...kit, colors: other });
      const { mended } = checkBrand(board, brand);
      expect(checkBrand(mended, brand).issues).toEqual([]);
      // Layers are paired by index, so mending has to keep their number and order.
      mended.nodes.forEach((layer, index) => {
        const before = board.nodes[index] as BoardLayer;
        if (!isColor(before.fill)) return;
        const [was, is] = [contrastOf(board, before), contrastOf(mended, layer)];
        // Text may lose contrast down to 3, but not below what it had if that was less: from 7 to
        // 3 is fine, from 2.4 to 2.3 is not. A shape that stood out from its ground must still
        // differ from it a little.
        const least = layer.type === "text" ? Math.min(3, was) : was > 1 ? 1.001 : 1;
        expect(is, `${template.name} ${other}: ${layer.id}`).toBeGreaterThanOrEqual(least);
      });
    }
  }
});

test.each(TEMPLATES)("the template $name is ready to work with, in any brand", (template) => {
  for (const brand of [null, kit]) {
    const { width, height, nodes } = drawTemplate(template, brand);
    // `toBe` wants the very same object, so a layer that the parser had to replace fails.
    for (const layer of nodes) expect(parseLayer(layer)).toBe(layer);
    expect(new Set(nodes.map(({ id }) => id)).size).toBe(nodes.length);
    const texts = nodes.filter(({ type }) => type === "text");
    for (const text of texts) {
      expect(
        [text.x >= 0, text.y >= 0, text.x + text.w <= width, text.y + text.h <= height],
        text.id,
      ).toEqual([true, true, true, true]);
      expect(texts.filter((other) => other !== text && touch(text, other)).map(({ id }) => id)).toEqual([]);
    }
  }
});
