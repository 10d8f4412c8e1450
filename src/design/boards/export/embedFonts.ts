import type { BoardLayer } from "../../../lib/design/records.ts";
import { readAsDataUrl } from "../../../services/images.ts";
import { FONT_FILES, FONT_WEIGHTS, type FontFile } from "../fonts.ts";

/**
 * Rules with the data of all fonts that the texts need. A picture drawn from an SVG sees no fonts of the page, and
 * other computers may not have them.
 */
export async function embedFonts(layers: readonly BoardLayer[]): Promise<string> {
  const texts = layers.filter(({ type, hidden }) => type === "text" && !hidden);
  const rules = FONT_FILES.filter((file) => texts.some((layer) => isNeeded(file, layer))).map(
    async (file) => {
      const { family, style, ranges, url } = file;
      const data = await readAsDataUrl(await (await fetch(url)).blob());
      return `@font-face{font-family:${family};font-style:${style};font-weight:${FONT_WEIGHTS};unicode-range:${ranges};src:url("${data}")}`;
    },
  );
  return (await Promise.all(rules)).join("");
}

function isNeeded({ family, style, ranges }: FontFile, layer: BoardLayer): boolean {
  if ((layer.italic === true) !== (style === "italic")) return false;
  const families = (layer.font_family || family).toLowerCase();
  return families.includes(family.toLowerCase()) && hasCharacterIn(layer.text ?? "", ranges);
}

export function hasCharacterIn(text: string, ranges: string): boolean {
  const limits = ranges.split(",").map((range) => {
    const [first = "", last = first] = range.replace("U+", "").split("-");
    return [Number.parseInt(first, 16), Number.parseInt(last, 16)] as const;
  });
  return [...text].some((character) => {
    const code = character.codePointAt(0) ?? 0;
    return limits.some(([first, last]) => code >= first && code <= last);
  });
}
