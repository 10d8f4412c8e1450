import type { BoardLayer } from "../../../lib/design/records.ts";
import { readAsDataUrl } from "../../../services/images.ts";
import { FONT_FILES, FONT_WEIGHTS, type FontFile } from "../fonts.ts";

export interface EmbeddedFont {
  /** The rule that holds the font's data. */
  rule: string;
  /** A text that is drawn with it. */
  sample: Pick<BoardLayer, "text" | "font_family" | "italic">;
}

/**
 * All fonts of the application that the texts need. A picture drawn from an SVG sees no fonts of the page, and other
 * computers may not have them.
 */
export async function embedFonts(layers: readonly BoardLayer[]): Promise<EmbeddedFont[]> {
  const texts = layers.filter(({ type, hidden }) => type === "text" && !hidden);
  const fonts = FONT_FILES.map(async (file) => {
    const character = characterFor(file, texts);
    if (!character) return [];
    const { family, style, ranges, url } = file;
    const data = await readAsDataUrl(await (await fetch(url)).blob());
    const rule = `@font-face{font-family:${family};font-style:${style};font-weight:${FONT_WEIGHTS};unicode-range:${ranges};src:url("${data}")}`;
    return [{ rule, sample: { text: character, font_family: family, italic: style === "italic" } }];
  });
  return (await Promise.all(fonts)).flat();
}

function characterFor({ family, style, ranges }: FontFile, texts: readonly BoardLayer[]): string | undefined {
  const isCovered = coverageOf(ranges);
  return texts
    .filter(({ italic }) => (italic === true) === (style === "italic"))
    .filter(({ font_family }) => (font_family || family).toLowerCase().includes(family.toLowerCase()))
    .flatMap(({ text = "" }) => [...text])
    .find((character) => character.trim() && isCovered(character));
}

function coverageOf(ranges: string): (character: string) => boolean {
  const limits = ranges.split(",").map((range) => {
    const [first = "", last = first] = range.trim().replace("U+", "").split("-");
    return [Number.parseInt(first, 16), Number.parseInt(last, 16)] as const;
  });
  return (character) => {
    const code = character.codePointAt(0) ?? 0;
    return limits.some(([first, last]) => code >= first && code <= last);
  };
}
