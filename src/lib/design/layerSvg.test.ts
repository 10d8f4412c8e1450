/*
 * Compares the markup layerToSvg returns with whole strings, so a changed default, attribute order
 * or escape shows up here. A second test fills number, colour and font fields with markup text and
 * looks for traces of it in the result.
 */
import { expect, test } from "vitest";
import { layerToSvg } from "./layerSvg.ts";
import type { BoardLayer } from "./records.ts";

const layer = (fields: Partial<BoardLayer>): BoardLayer => ({
  id: "a",
  type: "rect",
  x: 1,
  y: 2,
  w: 30,
  h: 40,
  ...fields,
});

// Each case lays its fields over the base layer at 1, 2 with 30 by 40. The line has h 0, so it
// turns about 15 0; the text lines lie 32 * 1.2 = 38.4 apart.
test.each<[Partial<BoardLayer>, string]>([
  [
    { stroke: "none", stroke_width: 5, rotation: 0, opacity: 1 },
    '<g transform="translate(1 2)"><rect width="30" height="40" rx="0" fill="none" stroke="none" stroke-width="0"/></g>',
  ],
  [
    { type: "line", h: 0, stroke: "none", rotation: 45, opacity: 0.5 },
    '<g transform="translate(1 2) rotate(45 15 0)" opacity="0.5"><line x1="0" y1="0" x2="30" y2="0" stroke="#111116" stroke-width="2" stroke-linecap="round"/></g>',
  ],
  [
    { type: "image", fill: '"/><script>' },
    '<g transform="translate(1 2)"><rect width="30" height="40" fill="#E3E3EA"/></g>',
  ],
  [
    { type: "text", text: `Hi\u000b "you"\n\n<b> 'it'`, align: "center" },
    '<g transform="translate(1 2)"><text x="15" y="32" fill="#111116" font-size="32" font-family="Inter, system-ui, sans-serif" font-weight="400" text-anchor="middle">' +
      '<tspan x="15">Hi &quot;you&quot;</tspan><tspan x="15" dy="38.4"> </tspan><tspan x="15" dy="38.4">&lt;b&gt; \'it\'</tspan></text></g>',
  ],
])("%j is drawn as it is exported", (fields, svg) => {
  expect(layerToSvg(layer(fields))).toBe(svg);
});

test("nothing but its own kind of value gets from a field into the markup", () => {
  const hostile = '"><script>alert(1)</script>';
  const fields = {
    x: hostile,
    rotation: hostile,
    fill: hostile,
    stroke: hostile,
    stroke_width: hostile,
    radius: hostile,
    font_size: hostile,
    font_family: hostile,
    font_weight: hostile,
    text: hostile,
  } as unknown as Partial<BoardLayer>;
  // The hostile string is handed in as the picture too, which covers the href of an image. The
  // pattern also finds a quote left raw, and fallbacks that ended up as undefined or NaN.
  for (const type of ["rect", "text", "line", "ellipse", "image"] as const)
    expect(layerToSvg(layer({ ...fields, type }), hostile)).not.toMatch(/<script|"">|undefined|NaN/);
});
