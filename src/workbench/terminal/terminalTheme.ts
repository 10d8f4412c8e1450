import type { ITheme } from "@xterm/xterm";
import type { ThemeBase } from "../../app/theme/theme.ts";

const DARK: ITheme = { foreground: "#e6edf3", selectionBackground: "#284670" };
/** The emulator's own colours are made for dark backgrounds. As text these become darker where they have to. */
const LIGHT: ITheme = {
  foreground: "#1f2328",
  selectionBackground: "#b6d7ff",
  selectionForeground: "#1f2328",
  black: "#24292f",
  red: "#cf222e",
  green: "#2da44e",
  yellow: "#d4a72c",
  blue: "#0969da",
  magenta: "#8250df",
  cyan: "#1b7c83",
  white: "#6e7781",
  brightBlack: "#57606a",
  brightRed: "#a40e26",
  brightGreen: "#4ac26b",
  brightYellow: "#eac54f",
  brightBlue: "#218bff",
  brightMagenta: "#a475f9",
  brightCyan: "#3192aa",
  brightWhite: "#8c959f",
};

/** The background is the palette's, which an imported theme may have changed. */
export function terminalTheme(base: ThemeBase): ITheme {
  const colors = base === "light" ? LIGHT : DARK;
  const background = getComputedStyle(document.documentElement).getPropertyValue("--term-bg").trim();
  return { ...colors, background, cursor: colors.foreground, cursorAccent: background };
}
