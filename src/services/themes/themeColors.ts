/** Turns the colours of an editor theme into palette variables and code-editor rules. */
import type { EditorTokenRule } from "./customThemes.ts";

/** For each palette variable the keys that can supply it, best first. */
const PALETTE_SOURCES: Record<string, readonly string[]> = {
  "--bg": ["editor.background"],
  "--panel": ["sideBar.background", "editor.background"],
  "--panel-2": ["editorGroupHeader.tabsBackground", "tab.inactiveBackground", "sideBar.background"],
  "--panel-3": ["input.background", "list.hoverBackground", "menu.background"],
  "--border": ["panel.border", "editorGroup.border", "sideBar.border", "contrastBorder"],
  "--border-strong": ["focusBorder", "contrastActiveBorder"],
  "--text": ["editor.foreground", "foreground"],
  "--muted": ["descriptionForeground", "disabledForeground", "editorLineNumber.foreground"],
  "--accent": ["button.background", "focusBorder", "textLink.foreground", "progressBar.background"],
  "--accent-strong": ["button.hoverBackground", "button.background", "focusBorder"],
  "--on-accent": ["button.foreground"],
  "--ok": ["gitDecoration.addedResourceForeground", "charts.green", "terminal.ansiGreen"],
  "--warn": ["editorWarning.foreground", "terminal.ansiYellow"],
  "--fail": ["editorError.foreground", "terminal.ansiRed"],
  "--merged": ["charts.purple", "terminal.ansiMagenta"],
  "--term-bg": ["terminal.background", "editor.background"],
};

/**
 * Goes through PALETTE_SOURCES, not through the theme, so keys that the table doesn't list are
 * ignored. A theme with only "sideBar.background" gets "--panel" and "--panel-2" from it;
 * variables without a source stay out of the result.
 */
export function themeColorsToVars(colors: Record<string, unknown>): Record<string, string> {
  const vars: Record<string, string> = {};
  for (const [name, keys] of Object.entries(PALETTE_SOURCES)) {
    // A missing or malformed value becomes undefined here, which lets the next key in the list
    // take its place.
    const color = keys.map((key) => isHexColor(colors[key])).find(Boolean);
    if (color) vars[name] = color;
  }
  // Mixed from the variable itself, so it is set only when this theme supplies an accent to refer
  // to.
  if (vars["--accent"]) vars["--accent-soft"] = "color-mix(in srgb, var(--accent) 14%, transparent)";
  return vars;
}

/**
 * Gives one rule per scope, in the theme's order: scope "comment, string" with foreground "#ABC"
 * becomes two rules, for "comment" and "string", both with foreground "aabbcc".
 */
export function tokenColorsToRules(tokenColors: unknown): EditorTokenRule[] {
  if (!Array.isArray(tokenColors)) return [];
  return tokenColors.flatMap((entry: unknown) => {
    if (typeof entry !== "object" || entry === null) return [];
    const { scope, settings } = entry as { scope?: unknown; settings?: unknown };
    // Settings can be null or absent, and taking fields out of either would throw.
    const { foreground, fontStyle } = (settings ?? {}) as { foreground?: unknown; fontStyle?: unknown };
    // Spreading undefined, false or "" adds no key, so an entry without a usable style ends up
    // with an empty object and is dropped below.
    const style = {
      ...(normalizeHex6(foreground) && { foreground: normalizeHex6(foreground) }),
      ...(typeof fontStyle === "string" && fontStyle && { fontStyle }),
    };
    if (Object.keys(style).length === 0) return [];
    return scopesOf(scope).map((token) => ({ token: token.trim(), ...style }));
  });
}

function scopesOf(scope: unknown): string[] {
  if (typeof scope === "string") return scope.split(",");
  if (Array.isArray(scope)) return scope.filter((member) => typeof member === "string");
  // One empty token, not an empty list: the caller maps over the scopes, and without any the
  // entry's style would be lost.
  return [""];
}

/** All six or eight lower-case digits of "#rgb", "#rrggbb" and their forms with alpha. */
function digitsOf(color: string): string | undefined {
  const digits = color.trim().replace(/^#/, "").toLowerCase();
  if (!/^([\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/.test(digits)) return undefined;
  // Doubles each digit of a short form, alpha included: "f0a8" becomes "ff00aa88".
  return digits.length < 6 ? digits.replace(/./g, "$&$&") : digits;
}

/** Without the alpha. */
export const normalizeHex6 = (value: unknown): string | undefined =>
  typeof value === "string" ? digitsOf(value)?.slice(0, 6) : undefined;

/** The code editor colours nothing at all when the ground is written in short. */
export const colorsForEditor = (colors: Record<string, string>): Record<string, string> =>
  Object.fromEntries(
    Object.entries(colors).flatMap(([place, color]) => {
      // Keeps the alpha, unlike normalizeHex6: "#0008" becomes "#00000088". A value that is no
      // colour loses its entry.
      const digits = digitsOf(color);
      return digits ? [[place, `#${digits}`]] : [];
    }),
  );

/** The colour in lower case when it is one. */
export function isHexColor(value: unknown): string | undefined {
  // Changes only the case and outer spaces; short forms stay short, so " #FFF " gives "#fff".
  return hexColorText(value)?.toLowerCase();
}

export function hexColorEntries(colors: Record<string, unknown>): Record<string, string> {
  return Object.fromEntries(
    Object.entries(colors).flatMap(([key, value]) => {
      const text = hexColorText(value);
      return text ? [[key, text]] : [];
    }),
  );
}

/**
 * The "#" is required here, while digitsOf also takes bare digits.
 */
const hexColorText = (value: unknown): string | undefined =>
  typeof value === "string" && /^#[0-9a-f]{3,8}$/i.test(value.trim()) ? value.trim() : undefined;
