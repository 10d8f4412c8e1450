/** Whether a board keeps to the brand kit, and what would bring it back. Black, white and greys go with every brand. */
import { colorDistance, contrast, isColor, isNeutral } from "../../../src/lib/color.ts";
import { labelOf } from "../../../src/lib/design/layers/index.ts";
import type { BoardLayer, BrandIssue, BrandKit } from "../../../src/lib/design/records.ts";
import type { BoardContent } from "./boards.ts";
import { groundOf, layerBehind } from "./layout/ground.ts";
import { colorsOf, DARK } from "./templates/parts.ts";

const DEFAULT_FONT = "Inter";

/** Issues, and the board without them: what is listed is exactly what gets mended. */
export function checkBrand(
  board: BoardContent,
  kit: BrandKit,
): { issues: BrandIssue[]; mended: BoardContent } {
  const issues: BrandIssue[] = [];
  const { isForeign, choose } = paletteOf(kit);
  const standsOn = new Map(board.nodes.map((layer) => [layer, layerBehind(board.nodes, layer)]));
  /** Whether what lies on a surface, and keeps its color, can still be seen on another color. */
  const carries = (surface: BoardLayer | undefined, before: string) => (after: string) =>
    board.nodes.every((layer) => {
      const color = standsOn.get(layer) === surface ? shownColor(layer, mainField(layer)) : undefined;
      return !color || isForeign(color) || staysVisible(layer, [color, before], [color, after]);
    });

  let { background } = board;
  const ground = isForeign(background) && choose(background, [carries(undefined, background)]);
  if (ground) {
    issues.push({
      name: "Background",
      problem: "color",
      field: "background",
      value: background,
      suggest: ground,
    });
    background = ground;
  }

  const nodes = [...board.nodes];
  // From the ground up: a color depends on what it will stand on.
  board.nodes.forEach((layer, index) => {
    const name = labelOf(layer);
    const font = layer.type === "text" ? otherFont(layer, kit) : undefined;
    if (font) {
      issues.push({ name, problem: "font", value: layer.font_family ?? "", suggest: font });
      nodes[index] = { ...layer, font_family: font };
    }
    const [before, behind] = [groundOf(board, layer), groundOf({ background, nodes }, layer)];
    for (const field of ["fill", "stroke"] as const) {
      const color = shownColor(layer, field);
      if (!color) continue;
      const isVisible = (next: string) => {
        if (!before || !behind) return true;
        // A text that is painted anew should be legible, also when it wasn't.
        if (layer.type === "text" && next !== color) return contrast(next, behind) >= TEXT.enough;
        return staysVisible(layer, [color, before], [next, behind]);
      };
      if (!isForeign(color) && isVisible(color)) continue;
      const wishes = [isVisible];
      if (field === "fill" && layer.type !== "text") wishes.push(carries(layer, color));
      const suggest = choose(color, wishes);
      if (!suggest) continue;
      issues.push({ name, problem: "color", field, value: layer[field] ?? "", suggest });
      nodes[index] = { ...(nodes[index] as BoardLayer), [field]: suggest };
    }
  });
  return { issues, mended: { ...board, background, nodes } };
}

function paletteOf(kit: BrandKit) {
  const colors = colorsOf(kit);
  const known = new Set(colors.map((color) => color.toUpperCase()));
  // Templates mix others from the kit's colors. These may stay, but nobody wants to be given them.
  const offered = colors.filter((color) => kit.colors.includes(color) || isNeutral(color));
  return {
    isForeign: (color: string) =>
      colors.length > 0 && isColor(color) && !isNeutral(color) && !known.has(color.toUpperCase()),
    /** The nearest that fulfils all wishes, else the first one; black and white only where no real color does. */
    choose(color: string, wishes: readonly ((next: string) => boolean)[]): string | undefined {
      const choices = offered.toSorted(
        (one, other) =>
          Number(isNeutral(one)) - Number(isNeutral(other)) ||
          colorDistance(one, color) - colorDistance(other, color),
      );
      return (
        choices.find((next) => wishes.every((isMet) => isMet(next))) ?? choices.find(wishes[0] ?? Boolean)
      );
    },
  };
}

const mainField = ({ type }: BoardLayer) => (type === "line" ? "stroke" : "fill");

/** Texts and lines are drawn in any case. */
function shownColor(layer: BoardLayer, field: "fill" | "stroke"): string | undefined {
  const isDrawn = layer.type === "text" || layer.type === "line";
  if (isDrawn && field !== mainField(layer)) return undefined;
  return isColor(layer[field]) ? layer[field] : isDrawn ? DARK : undefined;
}

/** What can't be told from its ground, and what is enough: contrast for texts, for all else how far colors differ. */
const TEXT = { least: 1.8, enough: 3, clarity: contrast };
const SHAPE = { least: 1, enough: 1000, clarity: colorDistance };

type OnGround = readonly [color: string, ground: string];
function staysVisible({ type }: BoardLayer, before: OnGround, after: OnGround): boolean {
  const { least, enough, clarity } = type === "text" ? TEXT : SHAPE;
  const was = clarity(...before);
  return was < least || clarity(...after) >= Math.min(was, enough);
}

/** The one to take instead of a font that isn't the kit's. */
function otherFont({ font_family }: BoardLayer, { fonts }: BrandKit): string | undefined {
  const first = (font_family || DEFAULT_FONT).split(",")[0]?.replace(/['"]/g, "").trim().toLowerCase();
  return fonts.some((known) => known.trim().toLowerCase() === first) ? undefined : fonts[0];
}
