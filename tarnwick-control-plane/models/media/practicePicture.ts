/** Small landscapes and still lifes, drawn by plain rules: what the prompt's words decide is scene and colors. */
import { createHash } from "node:crypto";
import { sharp } from "../../shared/pictures.ts";
import type { Size } from "./mediaServer.ts";

/** From the sky to what lies nearest. */
interface Palette {
  /**
   * The color at the top, then the one reached at three quarters of the height.
   */
  sky: [string, string];
  sun: string;
  /**
   * Farthest first. The scenes pick by index, and `blend` reads fixed positions, so write colors
   * as # and six digits.
   */
  layers: [string, string, string, string];
}

/**
 * `paletteFor` collects each entry that matches and drops the last two by position, so a new
 * palette belongs before them.
 */
const PALETTES: readonly [RegExp, Palette][] = [
  [
    /night|moon|dark|star|space/i,
    { sky: ["#0B1230", "#3A3F78"], sun: "#F4EFD9", layers: ["#3B4078", "#2A2F61", "#1B2048", "#10132E"] },
  ],
  [
    /sunset|evening|autumn|warm|orange|\bred\b/i,
    { sky: ["#3D2C5E", "#F59A6B"], sun: "#FFE2A8", layers: ["#C9657A", "#8F4A73", "#5B3562", "#33224A"] },
  ],
  [
    /forest|green|spring|garden|tree/i,
    { sky: ["#CFE9E5", "#F3F7E3"], sun: "#FFF3B8", layers: ["#A5CFB2", "#6FAE8B", "#3F8268", "#1F5347"] },
  ],
  [
    /snow|winter|\bice|cold|mountain/i,
    { sky: ["#7FA8D6", "#E6EFF7"], sun: "#FFFFFF", layers: ["#B8CDE4", "#86A6CB", "#547BA8", "#2D4F7C"] },
  ],
  [
    /./s,
    { sky: ["#F7C9A9", "#FCEBD2"], sun: "#F5866B", layers: ["#E9B08F", "#C98574", "#7F6A86", "#3F4A73"] },
  ],
  [
    /./s,
    { sky: ["#8FD0E8", "#F2F6E9"], sun: "#FFD56B", layers: ["#9CCFC0", "#5FA8A4", "#2F7C88", "#184F66"] },
  ],
];

/**
 * The first match wins: "a coffee table by the lake" becomes a sea, not a still life. The entry
 * for any text must stay last.
 */
const SCENES: readonly [RegExp, (draw: Sketch) => string][] = [
  [/\bsea|ocean|beach|boat|water|lake|ship|island/i, sea],
  [/city|street|building|office|skyline|town|tower/i, city],
  [/mug|cup|bottle|product|vase|perfume|coffee|\btea|table|jar|can\b|packag/i, stillLife],
  [/./s, hills],
];

/**
 * One sketch is shared by all parts of a picture. `random` moves on with each call, so adding,
 * removing or reordering calls changes what is drawn after them.
 */
interface Sketch extends Size {
  palette: Palette;
  /** The next of always the same numbers from 0 to 1. */
  random(): number;
}

/** The same words and `index` give the same picture. */
export function drawPracticePicture(prompt: string, size: Size, index: number): Promise<Buffer> {
  // The index is part of the seed, so several pictures for one prompt differ; the size is not.
  const random = numbersFrom(`${prompt} ${index}`);
  const [, scene] = SCENES.find(([words]) => words.test(prompt)) ?? [null, hills];
  const picture = scene({ ...size, palette: paletteFor(prompt, random), random });
  // The label comes last to lie on top of the scene. Of the prompt's own text only matched hex
  // colors get into the markup, so nothing needs escaping.
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${size.width}" height="${size.height}">${picture}${label(size)}</svg>`;
  return sharp(Buffer.from(svg)).png().toBuffer();
}

function numbersFrom(text: string): () => number {
  let state = createHash("sha256").update(text).digest().readUInt32LE();
  return () => {
    // The product stays below 2^53 and is therefore exact; a much larger multiplier would lose the
    // low digits. `>>> 0` keeps the lowest 32 bits as the next state.
    state = (state * 1_664_525 + 1_013_904_223) >>> 0;
    // Never reaches 1, so multiplying by a length and rounding down gives a valid index.
    return state / 2 ** 32;
  };
}

/** The colors that the prompt names, such as those of a brand, else those that go with its words. */
function paletteFor(prompt: string, random: () => number): Palette {
  const named = [...new Set(prompt.match(/#[0-9a-f]{6}\b/gi))];
  // Missing colors fall back on the one before: with two named, the second is also `third`; with
  // one, it plays all three parts.
  const [dark, accent = dark, third = accent] = named;
  if (dark && accent && third) {
    const mix = (color: string, share: number) => blend(color, "#FFFFFF", share);
    return {
      sky: [mix(third, 0.55), mix(accent, 0.88)],
      sun: accent,
      layers: [mix(accent, 0.45), mix(third, 0.25), mix(dark, 0.3), dark],
    };
  }
  // "a snowy forest at night" fits three palettes and the two general ones, so the choice is among
  // three. "a fox" fits just the general two, which then stay.
  const fitting = PALETTES.filter(([words]) => words.test(prompt)).map(([, palette]) => palette);
  // The last two fit everything.
  const choices = fitting.length > 2 ? fitting.slice(0, -2) : fitting;
  // Takes a number even when there is one choice; named colors return earlier and take none.
  return choices[Math.floor(random() * choices.length)] as Palette;
}

function blend(color: string, other: string, share: number): string {
  const part = (text: string, at: number) => Number.parseInt(text.slice(at, at + 2), 16);
  // With a share of 0.25 towards black, #1F5347 becomes #173e35: 31, 83 and 71 turn into 23, 62
  // and 53.
  const parts = [1, 3, 5].map((at) => Math.round(part(color, at) * (1 - share) + part(other, at) * share));
  return `#${parts.map((value) => value.toString(16).padStart(2, "0")).join("")}`;
}

/**
 * Opaque and as large as the picture, so it has to come before everything else in a scene.
 */
const sky = ({ width, height, palette }: Sketch) =>
  `<defs><linearGradient id="sky" x2="0" y2="1"><stop stop-color="${palette.sky[0]}"/>
   <stop offset=".75" stop-color="${palette.sky[1]}"/></linearGradient></defs>
   <rect width="${width}" height="${height}" fill="url(#sky)"/>`;

/**
 * `y` is the center's share of the height; the city passes a smaller one to lift the sun.
 */
function sun({ width, height, palette, random }: Sketch, y = 0.34): string {
  const [x, r] = [width * (0.25 + random() * 0.5), Math.min(width, height) * (0.08 + random() * 0.04)];
  const disc = (size: number, opacity: number) =>
    `<circle cx="${x}" cy="${height * y}" r="${r * size}" fill="${palette.sun}" opacity="${opacity}"/>`;
  // The two faint, larger discs make a glow and go beneath the solid one.
  return disc(2.1, 0.14) + disc(1.5, 0.22) + disc(1, 1);
}

/** A soft ridge from edge to edge, filled down to the bottom. */
function ridge({ width, height, random }: Sketch, y: number, rise: number, color: string): string {
  // Eight points, from a fifth of the width before the left edge to a fifth beyond the right. The
  // curve runs between midpoints, so it still starts and ends a tenth outside.
  const steps = 5;
  const points = Array.from({ length: steps + 3 }, (_, step) => [
    ((step - 1) * width) / steps,
    height * (y - rise * random()),
  ]) as [number, number][];
  const between = (a: [number, number], b: [number, number]) =>
    `${((a[0] + b[0]) / 2).toFixed(1)} ${((a[1] + b[1]) / 2).toFixed(1)}`;
  // Each point only pulls the curve, which passes through the midpoints between neighbors; that is
  // what avoids corners. `at` counts from the slice, so the following point is `at + 2`.
  const curve = points
    .slice(1, -1)
    .map(
      (point, at) =>
        `Q${point.map((value) => value.toFixed(1)).join(" ")} ${between(point, points[at + 2] ?? point)}`,
    );
  const [first, second] = points as [[number, number], [number, number]];
  return `<path d="M${between(first, second)}${curve.join("")}V${height}H${-width}Z" fill="${color}"/>`;
}

function hills(sketch: Sketch): string {
  const { width, height, palette, random } = sketch;
  // From far to near the ridges sit lower and get flatter: 0.56 with a rise of 0.2 for the first,
  // 0.95 with 0.11 for the last. Later ones cover the feet of earlier ones.
  const ridges = palette.layers.map((color, at) => ridge(sketch, 0.56 + at * 0.13, 0.2 - at * 0.03, color));
  const firs = Array.from({ length: 9 }, () => {
    const [x, y, size] = [
      random() * width,
      height * (0.93 + random() * 0.06),
      height * (0.07 + random() * 0.08),
    ];
    // A triangle from its tip down half a `size`. The three tiers overlap, since each next tip
    // lies above the base of the one before.
    const tier = (from: number, wide: number) =>
      `M${x} ${y - size * from}l${size * wide} ${size * 0.5}h${-2 * size * wide}z`;
    return tier(1.2, 0.17) + tier(0.9, 0.24) + tier(0.55, 0.3);
  });
  const trees = `<path d="${firs.join("")}" fill="${blend(palette.layers[3], "#000000", 0.25)}"/>`;
  return sky(sketch) + sun(sketch) + ridges.join("") + trees;
}

function sea(sketch: Sketch): string {
  const { width, height, palette, random } = sketch;
  const horizon = height * 0.58;
  const water = `<rect y="${horizon}" width="${width}" height="${height}" fill="${palette.layers[1]}"/>`;
  const waves = Array.from({ length: 38 }, () => {
    // 0 at the horizon, 1 at the bottom edge. Nearer waves are longer, thicker and more opaque:
    // from 3 to 17 percent of the width.
    const depth = random();
    const [y, length] = [horizon + (height - horizon) * depth, width * (0.03 + depth * 0.14)];
    // The water has layer 1, so waves take the sun's color or layers 0 and 2 to stand out.
    return `<rect x="${random() * width - length / 2}" y="${y}" width="${length}" height="${2 + depth * height * 0.006}"
      rx="3" fill="${random() < 0.35 ? palette.sun : palette.layers[depth < 0.5 ? 0 : 2]}" opacity="${0.35 + depth * 0.4}"/>`;
  });
  const [x, y, size] = [
    width * (0.3 + random() * 0.4),
    horizon + height * 0.12,
    Math.min(width, height) * 0.16,
  ];
  const boat = `<path d="M${x} ${y - size * 1.5}v${size * 1.3}h${size * 0.75}z" fill="${palette.sky[1]}"/>
    <path d="M${x - size * 0.08} ${y - size * 1.2}v${size}h${-size * 0.5}z" fill="${palette.sun}"/>
    <path d="M${x - size * 0.75} ${y - size * 0.12}h${size * 1.6}l${-size * 0.3} ${size * 0.3}h${-size}z" fill="${palette.layers[3]}"/>`;
  // The water must follow the ridge, whose fill reaches down to the bottom and would hide it.
  return (
    sky(sketch) + sun(sketch) + ridge(sketch, 0.6, 0.1, palette.layers[0]) + water + waves.join("") + boat
  );
}

function city(sketch: Sketch): string {
  const { width, height, palette, random } = sketch;
  // `low` and `high` bound a house's height as shares of the picture's.
  const row = (color: string, low: number, high: number, hasWindows: boolean) => {
    let houses = "";
    // Starts a little outside the left edge; `x` moves on at the end of the body, by the house's
    // own width.
    for (let x = -width * 0.02; x < width; ) {
      const [wide, tall] = [width * (0.06 + random() * 0.07), height * (low + random() * (high - low))];
      // One pixel wider than its step, so no seam shows between neighbors.
      houses += `<rect x="${x}" y="${height - tall}" width="${wide + 1}" height="${tall}" fill="${color}"/>`;
      const pane = width * 0.011;
      // Without windows the loop never starts and takes no random numbers.
      for (let top = height - tall + pane * 2; hasWindows && top < height; top += pane * 2.6) {
        for (let left = x + pane; left < x + wide - pane * 1.6; left += pane * 2.1) {
          if (random() < 0.45)
            houses += `<rect x="${left}" y="${top}" width="${pane}" height="${pane * 1.4}" fill="${palette.sun}" opacity=".8"/>`;
        }
      }
      x += wide + (random() < 0.2 ? width * 0.02 : 0);
    }
    return houses;
  };
  const { layers } = palette;
  return (
    sky(sketch) +
    sun(sketch, 0.28) +
    row(layers[0], 0.35, 0.62, false) +
    row(layers[1], 0.25, 0.5, false) +
    row(layers[3], 0.12, 0.38, true)
  );
}

function stillLife(sketch: Sketch): string {
  const { width, height, palette, random } = sketch;
  // A tenth of the shorter side measures the mug, so it keeps its proportions in any format.
  const unit = Math.min(width, height) / 10;
  // The middle of the mug's foot. At 0.78 it stands below the table's edge at 0.7, so on the
  // table.
  const [x, y] = [width / 2, height * 0.78];
  const wall = `<rect width="${width}" height="${height}" fill="${palette.sky[1]}"/>
    <circle cx="${x + unit * (random() * 2 - 1)}" cy="${height * 0.42}" r="${unit * 3.2}" fill="${palette.sun}" opacity=".55"/>`;
  const table = `<rect y="${height * 0.7}" width="${width}" height="${height}" fill="${palette.layers[1]}"/>
    <ellipse cx="${x + unit * 0.9}" cy="${y}" rx="${unit * 2.6}" ry="${unit * 0.45}" fill="${palette.layers[3]}" opacity=".35"/>`;
  // The handle comes first, so that the body covers its open ends.
  const mug = `<path d="M${x + unit * 1.3} ${y - unit * 2.3}h${unit * 0.5}a${unit * 0.8} ${unit * 0.8} 0 0 1 0 ${unit * 1.6}h${-unit * 0.5}"
      fill="none" stroke="${palette.layers[2]}" stroke-width="${unit * 0.35}"/>
    <path d="M${x - unit * 1.4} ${y - unit * 3}h${unit * 2.8}v${unit * 2.3}a${unit * 0.7} ${unit * 0.7} 0 0 1 ${-unit * 0.7} ${unit * 0.7}h${-unit * 1.4}a${unit * 0.7} ${unit * 0.7} 0 0 1 ${-unit * 0.7} ${-unit * 0.7}z" fill="${palette.layers[2]}"/>
    <ellipse cx="${x}" cy="${y - unit * 3}" rx="${unit * 1.4}" ry="${unit * 0.3}" fill="${palette.layers[3]}"/>
    <path d="M${x - unit * 1.05} ${y - unit * 2.4}v${unit * 1.6}" stroke="#fff" stroke-width="${unit * 0.16}" stroke-linecap="round" opacity=".45"/>`;
  // Each wisp starts 0.6 units above the rim; `t` mirrors the first bend, which gives an S.
  const steam = [-0.5, 0.1, 0.7].map(
    (
      shift,
    ) => `<path d="M${x + unit * shift} ${y - unit * 3.6}q${unit * 0.5} ${-unit * 0.6} 0 ${-unit * 1.2}t0 ${-unit * 1.2}"
      fill="none" stroke="#fff" stroke-width="${unit * 0.14}" stroke-linecap="round" opacity=".7"/>`,
  );
  return wall + table + mug + steam.join("");
}

/** Letters drawn as lines: a computer without fonts would leave a text out. Each is 4 wide and 7 high, with its advance. */
const LETTERS: Record<string, [path: string, advance: number]> = {
  P: ["M0 7V0H2.2Q4 0 4 1.9T2.2 3.8H0", 6],
  R: ["M0 7V0H2.2Q4 0 4 1.9T2.2 3.8H0M2 3.8L4 7", 6],
  A: ["M0 7L2 0L4 7M.8 4.6H3.2", 6],
  C: ["M4 1.3Q3.4 0 2.1 0Q0 0 0 3.5T2.1 7Q3.4 7 4 5.7", 6],
  T: ["M0 0H4M2 0V7", 6],
  I: ["M0 0V7", 2],
  E: ["M3.6 0H0V7H3.6M0 3.4H3", 5.6],
  U: ["M0 0V4.8Q0 7 2 7T4 4.8V0", 6],
  " ": ["", 3],
};

/** Nobody should take it for a model's work. */
function label({ width, height }: Size): string {
  // Drawn at its own measure when the shorter side is 420 pixels; at 840 it is twice as large.
  const scale = Math.min(width, height) / 420;
  let at = 0;
  const letters = [..."PRACTICE PICTURE"].map((letter) => {
    const [path, advance] = LETTERS[letter] ?? ["", 0];
    const drawn = `<path transform="translate(${at})" d="${path}"/>`;
    // After the last letter this is the text's whole width, from which the plate below gets its
    // own.
    at += advance;
    return drawn;
  });
  // The plate is 15 high and starts 27 above the bottom, which leaves 12 below it, as much as on
  // its left.
  return `<g transform="translate(${scale * 12} ${height - scale * 27}) scale(${scale})">
    <rect width="${at + 12}" height="15" rx="7.5" fill="#000" opacity=".6"/>
    <g transform="translate(7 4)" fill="none" stroke="#fff" stroke-width="1" stroke-linecap="round"
      stroke-linejoin="round">${letters.join("")}</g></g>`;
}
