// @vitest-environment jsdom
import { expect, test } from "vitest";
import type { BoardLayer } from "../../../lib/design/records.ts";
import { boardToSvg, layerToSvg } from "./svg.ts";

/**
 * A box of 100 by 50 at 10, 20, so its middle is at 50, 25 within its group; `fields` overrides
 * any of it.
 */
const layer = (type: BoardLayer["type"], fields: Partial<BoardLayer> = {}): BoardLayer => ({
  id: "a",
  type,
  x: 10,
  y: 20,
  w: 100,
  h: 50,
  ...fields,
});

test.each<[string, BoardLayer, string]>([
  [
    "a turned shape without stroke",
    layer("rect", { rotation: 45, opacity: 0.5, stroke: "none", stroke_width: 5, fill: "#AABBCC" }),
    '<g transform="translate(10 20) rotate(45 50 25)" opacity="0.5"><rect width="100" height="50" rx="0" fill="#AABBCC" stroke="none" stroke-width="0"></rect></g>',
  ],
  [
    "a line keeps a dark stroke",
    layer("line", { stroke: "none", h: -50, rotation: 0, opacity: 1 }),
    '<g transform="translate(10 20)"><line x1="0" y1="0" x2="100" y2="-50" stroke="#111116" stroke-width="2" stroke-linecap="round"></line></g>',
  ],
  [
    "text in lines",
    layer("text", { text: 'Hi\n\n<b>\u000b"it\'s"', align: "center" }),
    '<g transform="translate(10 20)"><text x="50" y="32" fill="#111116" font-size="32" font-family="Inter, system-ui, sans-serif" font-weight="400" text-anchor="middle">' +
      '<tspan x="50">Hi</tspan><tspan x="50" dy="38.4"> </tspan><tspan x="50" dy="38.4">&lt;b&gt;&quot;it\'s&quot;</tspan></text></g>',
  ],
  [
    "values from outside can't leave their attribute",
    layer("ellipse", { w: '1"/><script>' as never, fill: "url(#x)" }),
    '<g transform="translate(10 20)"><ellipse cx="0" cy="25" rx="0" ry="25" fill="none" stroke="none" stroke-width="0"></ellipse></g>',
  ],
])("%s", (_name, drawn, svg) => expect(layerToSvg(drawn)).toBe(svg));

test("a name of a font that isn't plain is quoted", () => {
  const family = (font_family: string) =>
    /font-family="(.*?), system-ui/.exec(layerToSvg(layer("text", { font_family })))?.[1];
  // "Source Sans 3" needs quotes because its last word starts with a digit. Quotes that are
  // already there are taken off first, so 'Inter' comes out bare.
  expect(["Playfair Display", "Source Sans 3, Arial", "'Inter'"].map(family)).toEqual([
    "Playfair Display",
    "'Source Sans 3', Arial",
    "Inter",
  ]);
});

test("a board is well-formed whatever is pasted into it, and leaves out what is hidden", () => {
  // All UTF-16 code units in order, with control characters, markup signs and surrogates that lack
  // their partner.
  const everything = Array.from({ length: 0x10000 }, (_, code) => String.fromCharCode(code)).join("");
  const nodes = [
    layer("text", { text: everything, font_family: everything }),
    layer("image", { file_id: "f" }),
    layer("image", { hidden: true }),
  ];
  const svg = boardToSvg({ width: 9, height: 8, background: "none", nodes }, new Map([["f", "data:,a&b"]]));
  // DOMParser doesn't throw on malformed XML; it answers with a document that holds a parsererror
  // element.
  const document = new DOMParser().parseFromString(svg, "image/svg+xml");
  expect(document.querySelector("parsererror")).toBeNull();
  // One group for each visible layer: the text and the first image.
  expect(document.querySelectorAll("g")).toHaveLength(2);
  // The ampersand is escaped in the markup, and parsing gives back the address as it was.
  expect(document.querySelector("image")?.getAttribute("href")).toBe("data:,a&b");
});
