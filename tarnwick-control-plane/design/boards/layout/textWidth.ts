/**
 * How wide a text becomes, by and large: there are no fonts here to measure with. Rather a little too wide, so that a
 * text stays in its place with most sans-serif fonts.
 */

import type { BoardLayer } from "../../../../src/lib/design/records.ts";

/** Widths in parts of the font size. */
const WIDTHS: readonly (readonly [string, number])[] = [
  ["iljI.,:;'|!`", 0.3],
  ['ftr()[]{}/\\-"* ', 0.38],
  ["mMW@%—", 0.93],
  ["wCDGHNOQU&+=<>~", 0.76],
  ["ABEFKLPRSTVXYZ", 0.68],
];
const WIDTH_OF = new Map(WIDTHS.flatMap(([letters, width]) => [...letters].map((letter) => [letter, width])));
const OTHER = 0.62;
/** Chinese, Japanese, Korean and most pictograms. */
const WIDE = /[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\uff00-\uff60]|\p{Extended_Pictographic}/u;

/** Another font, or the one that a computer takes for it, may be so much wider. */
const RESERVE = 1.15;

type Look = Pick<BoardLayer, "font_weight" | "font_family">;

export function textWidth(
  text: string,
  size: number,
  { font_weight = "400", font_family = "Inter" }: Look,
): number {
  let width = 0;
  for (const letter of text) width += WIDTH_OF.get(letter) ?? (WIDE.test(letter) ? 1.05 : OTHER);
  const reserve = /^\W*inter\b/i.test(font_family) ? 1 : RESERVE;
  return width * size * reserve * (Number(font_weight) >= 600 ? 1.05 : 1);
}

/** After a blank, and after each letter of scripts that are written without. */
const BREAKS = /(?<= )|(?<=[\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff])/u;

/** Text layers don't break by themselves. */
export function wrapText(text: string, width: number, size: number, look: Look): string {
  const wrapped = text.split("\n").flatMap((paragraph) => {
    const lines = [""];
    for (const piece of paragraph.split(BREAKS)) {
      const line = lines.at(-1) ?? "";
      const fits = textWidth((line + piece).trimEnd(), size, look) <= width;
      if (fits || line === "") lines[lines.length - 1] = line + piece;
      else lines.push(piece);
    }
    return lines.map((line) => line.trimEnd());
  });
  return wrapped.join("\n");
}

/** Of the pieces that can't be broken. */
export const longestWord = (text: string, size: number, look: Look): number =>
  Math.max(
    0,
    ...text
      .split(/\n/)
      .flatMap((line) => line.split(BREAKS))
      .map((word) => textWidth(word.trimEnd(), size, look)),
  );
