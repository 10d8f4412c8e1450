/*
 * Pins down how command output with escape sequences becomes styled segments, plain text, colours
 * and CSS. The cases follow the layers: first the parser with its chunks and rewritten lines, then
 * the style codes, the stripping of sequences, and the colours with their themes.
 */
import { expect, test } from "vitest";
import { cpuTime } from "../../../system/testing/cpuTime.ts";
import { ansi256Color } from "./colors.ts";
import { parseAnsi, terminalText } from "./parseAnsi.ts";
import { stripAnsi } from "./stripAnsi.ts";
import { ansiStyleToCss, applySgrCodes } from "./style.ts";

/**
 * Each text becomes a chunk of its own, so a case with two texts shows what is carried from one to
 * the next.
 */
const parse = (...texts: string[]) =>
  parseAnsi(texts.map((text) => ({ text, stream: "stdout" }))).map(({ text, style }) => [text, style]);

// Segments end with their chunk, even where the style stays the same. In the case of erased
// characters, the second chunk's backspace therefore has to reach back into the segment "ac" of
// the first and leaves "a".
test.each<[string, string[], unknown[]]>([
  [
    "colours and attributes end with a reset",
    ["\x1b[1;31mred \x1b[0mplain"],
    [
      ["red ", { bold: true, fg: "#cd3131", fgIdx: 1 }],
      ["plain", {}],
    ],
  ],
  [
    "an empty parameter is a reset",
    ["\x1b[1mA\x1b[mB\x1b[3mC\x1b[;1mD"],
    [
      ["A", { bold: true }],
      ["B", {}],
      ["C", { italic: true }],
      ["D", { bold: true }],
    ],
  ],
  [
    "a sequence goes on in the next chunk",
    ["a\x1b[3", "1mX"],
    [
      ["a", {}],
      ["X", { fg: "#cd3131", fgIdx: 1 }],
    ],
  ],
  [
    "a lone escape too",
    ["a\x1b", "[4mX"],
    [
      ["a", {}],
      ["X", { underline: true }],
    ],
  ],
  ["an unfinished one at the end is dropped", ["a\x1b]0;title"], [["a", {}]]],
  [
    "erased characters are gone",
    ["ab\bc", "\bd"],
    [
      ["a", {}],
      ["d", {}],
    ],
  ],
  ["titles leave no text", ["\x1b]0;t\x07a\x1b]0;t\x1b\\b"], [["ab", {}]]],
  ["other cursor movements are dropped", ["a\x1b[2Ab\n\tx\x1b7"], [["ab\n\tx", {}]]],
])("%s", (_name, texts, expected) => {
  expect(parse(...texts)).toEqual(expected);
});

// A carriage return erases nothing by itself: "short" covers five signs of "long line", and "line"
// remains. Before a line break or the end of the text nothing is covered, so the old line stays
// whole.
test.each([
  ["progress 1%\rprogress 2%\rprogress 10%\nDone", "progress 10%\nDone"],
  ["first\nlong line\rshort\n", "first\nshortline\n"],
  ["one\r\ntwo\r\n", "one\ntwo\n"],
  ["a long text\r\x1b[Kok", "ok"],
  ["loading\x1b[2K\x1b[1Gready\n", "ready\n"],
  ["10%\r", "10%"],
])("a line that is written anew stands there once: %j", (text, shown) => {
  expect(terminalText(text)).toBe(shown);
  // Sign by sign, each sequence is cut and each rewritten line spans chunks, yet the text must
  // come out the same. Only the joined text is compared, as the segments differ.
  const pieces = [...text].map((sign) => ({ text: sign, stream: "stdout" as const }));
  expect(
    parseAnsi(pieces)
      .map((segment) => segment.text)
      .join(""),
  ).toBe(shown);
});

// Later codes win: 38;2 replaces the red of 31, with 300 and -5 brought to 255 and 0. After 38
// with the unknown mode 9, the 9 and the 1 count as codes themselves. 22 ends both bold and dim,
// and 39 takes back the foreground only.
test.each<[number[], object]>([
  [[38, 5, 196], { fg: "#ff0000" }],
  [[31, 38, 2, 300, 0, -5], { fg: "#ff0000" }],
  [[38, 9, 1], { strike: true, bold: true }],
  [[1, 2, 3, 22], { italic: true }],
  [[97, 104, 39], { bg: "#3b8eea", bgIdx: 12 }],
])("codes %j", (codes, style) => {
  expect(applySgrCodes({}, codes)).toEqual(style);
});

test("plain text, also of output that begins sequences and never ends them", async () => {
  expect(
    stripAnsi("\x1b]0;t\x07a\x1b[1;31mb\x1b[0m\x1b(B c\x1b]8;;http://x\x1b\\d\x1b]8;;\x1b\\\x1b[2K"),
  ).toBe("ab cd");
  // Beginnings without an end tempt a pattern to scan the rest of the text from each of them; at
  // 200,000 repeats, time that grows with the square would break the limit.
  for (const piece of ["\x1b[", "\x1b]", "\x1b]0;", "\x1b[1;", "\x1b "])
    expect(await cpuTime(() => stripAnsi(piece.repeat(200_000)))).toBeLessThan(1000);
});

test("colours by number", () => {
  // 2 is a named colour. 21 is place 5 in the cube, steps 0, 0, 5, so pure blue; 196 is place 180,
  // steps 5, 0, 0. The greys run from 8 at 232 to 238 at 255.
  expect([2, 21, 196, 232, 255].map(ansi256Color)).toEqual([
    "#0dbc79",
    "#0000ff",
    "#ff0000",
    "#080808",
    "#eeeeee",
  ]);
});

test("named colours follow the theme, fixed ones don't", () => {
  const css = (codes: number[], theme?: "light") => ansiStyleToCss(applySgrCodes({}, codes), theme);
  expect(css([32], "light")).toEqual({ color: "#00bc00" });
  // The same green by number keeps its fixed value, though the theme is light.
  expect(css([38, 5, 2], "light")).toEqual({ color: "#0dbc79" });
  // Inverse without colours of its own has to swap the default ones.
  expect(css([7])).toEqual({ color: "#0b0e14", backgroundColor: "#c9d1d9" });
  expect(css([2, 4, 9])).toEqual({ opacity: 0.6, textDecoration: "underline line-through" });
});
