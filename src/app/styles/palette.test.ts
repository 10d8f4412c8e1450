/** Text stays readable in every built-in palette: 4.5:1, as WCAG AA asks for text of normal size. */
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";

type Rgb = [number, number, number];
type Palette = Record<string, string>;

const css = readFileSync(new URL("./palette.css", import.meta.url), "utf8");
const declarationsOf = (selector: string): Palette => {
  const block = css.slice(css.indexOf(selector)).match(/\{([^}]*)\}/)?.[1] ?? "";
  // Takes only custom properties written as six-digit hex colours; other declarations in the block
  // are passed over.
  return Object.fromEntries(
    [...block.matchAll(/(--[\w-]+): (#\w{6});/g)].map(([, name, value]) => [name, value]),
  );
};
const dark = declarationsOf(":root {");
/**
 * As in the cascade, a colour that light or grey doesn't set keeps its dark value.
 */
const palettes: Record<string, Palette> = {
  dark,
  light: { ...dark, ...declarationsOf(':root[data-theme="light"]') },
  grey: { ...dark, ...declarationsOf(':root[data-theme="grey"]') },
};
/** The accent setting's defaults stand over every palette's own accent: hsl(217 84% 57%) and 49%. */
const ACCENT: Rgb = [53, 128, 237];
const ACCENT_STRONG: Rgb = [20, 101, 230];

/**
 * "#3580ed" is cut at 1, 3 and 5 into 35, 80 and ed, which gives [53, 128, 237].
 */
const rgb = (hex: string): Rgb => [1, 3, 5].map((at) => Number.parseInt(hex.slice(at, at + 2), 16)) as Rgb;
/**
 * The share belongs to the first colour: 53 and 255 at 0.5 give 154. The result isn't rounded.
 */
const mix = (a: Rgb, b: Rgb, share: number) =>
  a.map((v, at) => v * share + (b[at] ?? 0) * (1 - share)) as Rgb;
/**
 * Relative luminance as WCAG defines it, from 0 for black to 1 for white. The channels have to be
 * made linear before they are weighted.
 */
function luminance(color: Rgb): number {
  const [r, g, b] = color.map((value) => {
    const part = value / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  }) as Rgb;
  return 0.2126 * r + 0.7152 * g + 0.0722 * b;
}
function contrast(a: Rgb, b: Rgb): number {
  // Sorted by brightness, so the order of the arguments doesn't matter and the ratio is never
  // below 1. Black and white give 1.05 / 0.05 = 21.
  const [dim, bright] = [luminance(a), luminance(b)].sort((x, y) => x - y) as [number, number];
  return (bright + 0.05) / (dim + 0.05);
}

test.each(Object.entries(palettes))("text of the %s palette", (_name, palette) => {
  // A name that the palette lacks makes `rgb` throw, so a missing colour fails the test instead of
  // being skipped.
  const color = (name: string) => rgb(palette[name] as string);
  const text = color("--text");
  // Each entry is a name for the report, the text colour, and the surfaces it is checked on. The
  // accent text isn't read from the palette but mixed, half accent and half text.
  const pairs: [string, Rgb, string[]][] = [
    ["--text", text, ["--bg", "--panel", "--panel-2", "--panel-3"]],
    ["--accent-text", mix(ACCENT, text, 0.5), ["--bg", "--panel", "--panel-2", "--panel-3"]],
    ["--muted", color("--muted"), ["--bg", "--panel", "--panel-2", "--panel-3"]],
    ...["--ok", "--warn", "--fail"].map((name): [string, Rgb, string[]] => [
      name,
      color(name),
      ["--bg", "--panel", "--panel-2", "--panel-3"],
    ]),
    ["--merged", color("--merged"), ["--bg", "--panel"]],
    ["--term-stderr-fg", color("--term-stderr-fg"), ["--term-bg"]],
    ["--term-prompt-fg", color("--term-prompt-fg"), ["--term-bg"]],
    ["--code-fg", color("--code-fg"), ["--code-bg"]],
  ];
  // Gathers the failing pairs with their ratios, so that one run reports them together.
  const weak = pairs.flatMap(([name, front, surfaces]) =>
    surfaces
      .map((surface) => ({ name, surface, ratio: contrast(front, color(surface)) }))
      .filter(({ ratio }) => ratio < 4.5),
  );
  expect(weak).toEqual([]);
  expect(contrast(color("--on-accent"), ACCENT_STRONG)).toBeGreaterThan(4.5);
});
