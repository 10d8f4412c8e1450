import { expect, test } from "vitest";
import { parseLayer } from "../../../../src/lib/design/boardOps.ts";
import type { BoardLayer, BrandKit } from "../../../../src/lib/design/records.ts";
import { drawTemplate, TEMPLATES } from "./templates.ts";

const kit: BrandKit = {
  id: "kit",
  name: "Light",
  colors: ["#FFE9A8", "#F4B942"],
  fonts: ["Lora"],
  voice: "",
  is_default: true,
};
const touch = (one: BoardLayer, other: BoardLayer) =>
  one.x < other.x + other.w &&
  other.x < one.x + one.w &&
  one.y < other.y + other.h &&
  other.y < one.y + one.h;

test.each(TEMPLATES)("the template $name is ready to work with, in any brand", (template) => {
  for (const brand of [null, kit]) {
    const { width, height, nodes } = drawTemplate(template, brand);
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
