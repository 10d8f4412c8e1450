/** Text attributes that command output switches on and off. */
import { ANSI_DARK_PALETTE, ANSI_LIGHT_PALETTE, ansi256Color, rgbHex } from "./colors.ts";

/**
 * An absent key means the attribute is off or the colour is the default. With `fgIdx` or `bgIdx`
 * set, the colour beside it is the dark palette's, and `ansiStyleToCss` goes by the index.
 */
export interface AnsiStyle {
  fg?: string;
  /** Place in the palette, for colours that follow the theme. */
  fgIdx?: number;
  bg?: string;
  bgIdx?: number;
  bold?: boolean;
  dim?: boolean;
  italic?: boolean;
  underline?: boolean;
  strike?: boolean;
  inverse?: boolean;
}

const ATTRIBUTES: Record<number, AnsiStyle> = {
  1: { bold: true },
  2: { dim: true },
  3: { italic: true },
  4: { underline: true },
  7: { inverse: true },
  9: { strike: true },
};
/**
 * Code 22 ends bold and dim together. 39 and 49 must drop the index along with the colour, or the
 * palette colour would stay.
 */
const CLEARED: Record<number, (keyof AnsiStyle)[]> = {
  22: ["bold", "dim"],
  23: ["italic"],
  24: ["underline"],
  27: ["inverse"],
  29: ["strike"],
  39: ["fg", "fgIdx"],
  49: ["bg", "bgIdx"],
};

const foreground = (fg: string, fgIdx?: number): AnsiStyle => ({ fg, ...(fgIdx !== undefined && { fgIdx }) });
const background = (bg: string, bgIdx?: number): AnsiStyle => ({ bg, ...(bgIdx !== undefined && { bgIdx }) });

function without(style: AnsiStyle, keys: readonly (keyof AnsiStyle)[]): AnsiStyle {
  const rest = { ...style };
  for (const key of keys) delete rest[key];
  return rest;
}

/** The colour behind 38 or 48 at `codes[at]`, and where its last code stands. */
function parseExtendedColor(codes: readonly number[], at: number): { color: string; end: number } | null {
  // The slice starts with the 38 or 48 itself, which is skipped. A sequence cut short leaves
  // undefined parts and gives null.
  const [, selector, a, b, c] = codes.slice(at, at + 5);
  if (selector === 5 && a !== undefined) return { color: ansi256Color(a), end: at + 2 };
  if (selector === 2 && a !== undefined && b !== undefined && c !== undefined)
    return { color: rgbHex(a, b, c), end: at + 4 };
  return null;
}

/** Place in the palette of a 16-colour code; null for other codes. */
function paletteIndex(code: number, normal: number, bright: number): number | null {
  // With 30 and 90 as starts, 31 gives 1 and 91 gives 9; 38 and 39 lie outside both ranges.
  if (code >= normal && code < normal + 8) return code - normal;
  return code >= bright && code < bright + 8 ? code - bright + 8 : null;
}

export function applySgrCodes(style: AnsiStyle, codes: readonly number[]): AnsiStyle {
  // `Object.assign` below writes into `next`, so the copy keeps the caller's style as it was.
  let next = { ...style };
  for (let i = 0; i < codes.length; i++) {
    const code = codes[i] as number;
    const extended = code === 38 || code === 48 ? parseExtendedColor(codes, i) : null;
    const fg = paletteIndex(code, 30, 90);
    const bg = paletteIndex(code, 40, 100);
    if (code === 0) next = {};
    else if (extended) {
      const { color, end } = extended;
      // The old index has to go, since it would win over the new colour in `ansiStyleToCss`.
      next =
        code === 38
          ? { ...without(next, ["fgIdx"]), ...foreground(color) }
          : { ...without(next, ["bgIdx"]), ...background(color) };
      // Skips the colour's parameters: in 38;5;196;1 the end is 2, so the loop goes on at 3 and
      // reads the 1 as bold.
      i = end;
    } else if (fg !== null) Object.assign(next, foreground(ANSI_DARK_PALETTE[fg] as string, fg));
    else if (bg !== null) Object.assign(next, background(ANSI_DARK_PALETTE[bg] as string, bg));
    else next = without({ ...next, ...ATTRIBUTES[code] }, CLEARED[code] ?? []);
  }
  return next;
}

export interface AnsiCss {
  color?: string;
  backgroundColor?: string;
  fontWeight?: number;
  opacity?: number;
  fontStyle?: "italic";
  textDecoration?: string;
}

const GROUND = {
  light: { text: "#1f2328", page: "#ffffff" },
  dark: { text: "#c9d1d9", page: "#0b0e14" },
};

export function ansiStyleToCss(style: AnsiStyle, theme: "light" | "dark" = "dark"): AnsiCss {
  const palette = theme === "light" ? ANSI_LIGHT_PALETTE : ANSI_DARK_PALETTE;
  // Compared with undefined because index 0 is a valid place.
  const fg = style.fgIdx === undefined ? style.fg : palette[style.fgIdx];
  const bg = style.bgIdx === undefined ? style.bg : palette[style.bgIdx];
  // Inverse swaps the two colours, and a default one must then be named: without any colours, the
  // dark theme gives #0b0e14 on #c9d1d9.
  const color = style.inverse ? (bg ?? GROUND[theme].page) : fg;
  const backgroundColor = style.inverse ? (fg ?? GROUND[theme].text) : bg;
  // Both lines share one CSS property, so they are joined: "underline line-through".
  const lines = [style.underline && "underline", style.strike && "line-through"].filter(Boolean);
  return {
    ...(color && { color }),
    ...(backgroundColor && { backgroundColor }),
    ...(style.bold && { fontWeight: 700 }),
    ...(style.dim && { opacity: 0.6 }),
    ...(style.italic && { fontStyle: "italic" }),
    ...(lines.length > 0 && { textDecoration: lines.join(" ") }),
  };
}
