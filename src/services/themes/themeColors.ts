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

export function themeColorsToVars(colors: Record<string, unknown>): Record<string, string> {
  const vars: Record<string, string> = {};
  for (const [name, keys] of Object.entries(PALETTE_SOURCES)) {
    const color = keys.map((key) => isHexColor(colors[key])).find(Boolean);
    if (color) vars[name] = color;
  }
  if (vars["--accent"]) vars["--accent-soft"] = "color-mix(in srgb, var(--accent) 14%, transparent)";
  return vars;
}

export function tokenColorsToRules(tokenColors: unknown): EditorTokenRule[] {
  if (!Array.isArray(tokenColors)) return [];
  return tokenColors.flatMap((entry: unknown) => {
    if (typeof entry !== "object" || entry === null) return [];
    const { scope, settings } = entry as { scope?: unknown; settings?: unknown };
    const { foreground, fontStyle } = (settings ?? {}) as { foreground?: unknown; fontStyle?: unknown };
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
  return [""];
}

/** Six lower-case digits of "#rgb", "#rrggbb" and their forms with alpha; the alpha is dropped. */
export function normalizeHex6(value: unknown): string | undefined {
  if (typeof value !== "string") return undefined;
  const digits = value.trim().replace(/^#/, "").toLowerCase();
  if (!/^[0-9a-f]+$/.test(digits)) return undefined;
  if (digits.length === 3 || digits.length === 4) return digits.slice(0, 3).replace(/./g, "$&$&");
  return digits.length === 6 || digits.length === 8 ? digits.slice(0, 6) : undefined;
}

/** The colour in lower case when it is one. */
export function isHexColor(value: unknown): string | undefined {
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

const hexColorText = (value: unknown): string | undefined =>
  typeof value === "string" && /^#[0-9a-f]{3,8}$/i.test(value.trim()) ? value.trim() : undefined;
