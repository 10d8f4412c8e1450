/** The font of new texts comes with the application: a board looks the same on every computer, and so do its files. */
import unicodeRanges from "@fontsource-variable/inter/unicode.json";

export interface FontFile {
  family: string;
  style: "normal" | "italic";
  /** The characters in it: "U+0000-00FF,U+0131". */
  ranges: string;
  url: string;
}

const urls = import.meta.glob<string>(
  "../../../node_modules/@fontsource-variable/inter/files/inter-*-wght-*.woff2",
  { query: "?url", import: "default", eager: true },
);
const NAME = /inter-([\w-]+)-wght-(normal|italic)\.woff2$/;

export const FONT_WEIGHTS = "100 900";
export const FONT_FILES: readonly FontFile[] = Object.entries(urls).map(([file, url]) => {
  const [, script = "", style = "normal"] = NAME.exec(file) ?? [];
  const ranges = (unicodeRanges as Record<string, string>)[script] ?? "";
  return { family: "Inter", style: style as FontFile["style"], ranges, url };
});

let areAdded = false;

/** Each file is loaded once a text needs it. */
export function addBoardFonts(): void {
  if (areAdded) return;
  areAdded = true;
  for (const { family, style, ranges, url } of FONT_FILES) {
    const font = new FontFace(family, `url("${url}")`, { style, weight: FONT_WEIGHTS, unicodeRange: ranges });
    document.fonts.add(font);
  }
}
