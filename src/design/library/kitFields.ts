/** What was typed as colors, in the form in which they are kept: "0b1f3a red" → ["#0B1F3A"]. */
export const parseHexColors = (text: string): string[] =>
  text
    .split(/[\s,]+/)
    .filter(Boolean)
    .map((piece) => (piece.startsWith("#") ? piece : `#${piece}`).toUpperCase())
    .filter((color) => /^#[0-9A-F]{6}$/.test(color));

export const parseFonts = (text: string): string[] =>
  text
    .split(",")
    .map((font) => font.trim())
    .filter(Boolean);
