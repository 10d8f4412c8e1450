/** Whether a board keeps to the brand kit, and what would bring it back. Black, white and greys go with every brand. */
import { colorDistance, contrast, isColor, isNeutral } from "../../../src/lib/color.ts";
import { changeLayers, labelOf } from "../../../src/lib/design/layers/index.ts";
import type { BoardLayer, BrandKit } from "../../../src/lib/design/records.ts";
import type { BoardContent } from "./boards.ts";
import { groundOf } from "./layout/ground.ts";
import { legibleOn } from "./templates/parts.ts";

/** As the application reads it. */
export interface BrandIssue {
  name: string;
  problem: "font" | "color";
  field?: "fill" | "stroke" | "background";
  value: string;
  suggest: string;
}

const COLOR_FIELDS = ["fill", "stroke"] as const;
const DEFAULT_FONT = "Inter";

/** Issues, and the board without them: what is listed is exactly what gets mended. */
export function checkBrand(
  board: BoardContent,
  kit: BrandKit,
): { issues: BrandIssue[]; mended: BoardContent } {
  const issues: BrandIssue[] = [];
  const colors = kit.colors.filter(isColor);
  const [font] = kit.fonts;
  const isForeign = (color: string | undefined): color is string =>
    isColor(color) &&
    !isNeutral(color) &&
    colors.length > 0 &&
    !colors.some((known) => known.toUpperCase() === color.toUpperCase());
  const nearest = (color: string, among = colors) =>
    among.toSorted((one, other) => colorDistance(one, color) - colorDistance(other, color))[0];

  let { background } = board;
  const ground = isForeign(background) && nearest(background);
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

  const mendColor = (
    layer: BoardLayer,
    field: "fill" | "stroke",
    suggest: string | undefined,
  ): BoardLayer => {
    const value = layer[field];
    if (!isForeign(value) || !suggest) return layer;
    issues.push({ name: labelOf(layer), problem: "color", field, value, suggest });
    return { ...layer, [field]: suggest };
  };
  // Shapes first: the color of a text depends on what it will stand on.
  const shapes = changeLayers(board.nodes, (layer) =>
    layer.type === "text"
      ? layer
      : COLOR_FIELDS.reduce(
          (mended, field) => mendColor(mended, field, nearest(layer[field] ?? "#000000")),
          layer,
        ),
  );
  const mendText = (layer: BoardLayer): BoardLayer => {
    if (layer.type !== "text") return layer;
    let mended = layer;
    const { font_family = "" } = layer;
    if (font && !usesFont(font_family || DEFAULT_FONT, kit.fonts)) {
      issues.push({ name: labelOf(layer), problem: "font", value: font_family, suggest: font });
      mended = { ...mended, font_family: font };
    }
    const behind = groundOf({ background, nodes: shapes }, layer);
    const legible = behind ? colors.filter((color) => contrast(color, behind) >= 3) : colors;
    return mendColor(
      mended,
      "fill",
      nearest(layer.fill ?? "#000000", legible) ?? (behind ? legibleOn(behind) : undefined),
    );
  };
  return { issues, mended: { ...board, background, nodes: [...changeLayers(shapes, mendText)] } };
}

const usesFont = (families: string, fonts: readonly string[]): boolean => {
  const first = families.split(",")[0]?.replace(/['"]/g, "").trim().toLowerCase();
  return fonts.some((known) => known.trim().toLowerCase() === first);
};
