/*
 * Draws two slides and an app screen from a style. Headings, lists and footers are placed by
 * absolute numbers for the canvas sizes in the table at the end, and frames arrange what repeats
 * inside them, such as cards and rows. The widths add up to the space between the margins, so a
 * change to a pad, gap or text width has to be balanced elsewhere.
 */
import { button, ellipse, frame, line, message, rect, type Style, text } from "./parts.ts";
import type { Template } from "./templates.ts";

/**
 * The message ends at 120 + 980 = 1100, before the circle at 1160, so its texts stay on paper. It
 * grows down from y 280, while the footer is fixed at 950.
 */
const title = (style: Style) => {
  const { ink, paper, accent, strong, soft, muted, body } = style;
  const texts = {
    eyebrow: ["TEAM OR OCCASION", 30, { fill: strong }],
    headline: ["The title of your presentation", 124],
    details: ["What people will know at the end", 42, { fill: muted }],
  } as const;
  return {
    background: paper,
    nodes: [
      rect("side", { x: 1380, y: 0, w: 540, h: 1080, fill: accent }),
      ellipse("circle", { x: 1160, y: 320, w: 440, h: 440, fill: soft }),
      ...message(style, { x: 120, y: 280, w: 980, gap: 40, color: ink, ...texts }),
      text("footer", "Speaker, date", 30, { x: 120, y: 950, w: 980, fill: muted, font_family: body }),
    ],
  };
};

const points = ({ ink, paper, accent, onAccent, tint, muted, heading, body }: Style) => {
  // A card is 424 + 2 × 48 = 520 wide. Three cards and two gaps of 60 make 1680, as wide as the
  // headline, with 120 left on both sides of 1920. The trailing underscore in `heading_` keeps the
  // font `heading` in reach, which the texts below use.
  const card = (number: number, heading_: string, content: string) =>
    frame(
      `card-${number}`,
      { fill: tint, radius: 28, layout: { gap: 28, pad: 48 } },
      frame(
        `card-${number}-badge`,
        { fill: accent, radius: 20, layout: { dir: "row", pad: 18 } },
        text(`card-${number}-number`, String(number), 36, {
          fill: onAccent,
          font_family: heading,
          font_weight: "800",
        }),
      ),
      text(`card-${number}-title`, heading_, 44, {
        w: 424,
        fill: ink,
        font_family: heading,
        font_weight: "700",
      }),
      text(`card-${number}-text`, content, 30, { w: 424, fill: muted, font_family: body, line_height: 1.45 }),
    );
  // The cards start at y 360 and grow with their texts. They have to end before the footer, which
  // stays at 980.
  return {
    background: paper,
    nodes: [
      text("headline", "Three things to remember", 84, {
        x: 120,
        y: 130,
        w: 1680,
        h: 101,
        fill: ink,
        font_family: heading,
        font_weight: "800",
      }),
      ...frame(
        "cards",
        { x: 120, y: 360, layout: { dir: "row", gap: 60 } },
        card(1, "First point", "What it is, and why it matters to the people in this room."),
        card(2, "Second point", "A number or an example makes it stay in mind for longer."),
        card(3, "Third point", "What happens next, who does it, and until when it is done."),
      ),
      text("footer", "Source or date", 26, {
        x: 120,
        y: 980,
        w: 1680,
        h: 32,
        fill: muted,
        font_family: body,
      }),
    ],
  };
};

/**
 * List, button and tab bar have fixed places. A row is at least 48 + 2 × 14 = 76 high, so four
 * rows with three gaps of 12 take 340 and end at 516, before the button at 610. A fifth would end
 * at 604 and all but touch it.
 */
const app = (style: Style) => {
  const { ink, paper, accent, onAccent, tint, soft, muted, body } = style;
  const texts = {
    headline: ["Good morning", 32],
    details: ["Here is what needs you today.", 16, { fill: muted }],
  } as const;
  // Pads, picture, gap and texts add up to 14 + 48 + 14 + 252 + 14 = 342, the width of the
  // message, which leaves 24 on both sides of 390.
  const row = (number: number, name: string, note: string) =>
    frame(
      `row-${number}`,
      { fill: paper, stroke: soft, radius: 16, layout: { dir: "row", gap: 14, pad: 14, align: "center" } },
      ellipse(`row-${number}-picture`, { w: 48, h: 48, fill: soft }),
      frame(
        `row-${number}-texts`,
        { layout: { gap: 4 } },
        text(`row-${number}-name`, name, 17, {
          w: 252,
          fill: ink,
          font_family: body,
          font_weight: "600",
        }),
        text(`row-${number}-note`, note, 14, { w: 252, fill: muted, font_family: body }),
      ),
    );
  // The button lies in a frame of its own because `button` takes no position. The tabs start at x
  // 75, 183 and 291, and the last ends at 315, so 75 stays free on both sides.
  return {
    background: tint,
    nodes: [
      ...message(style, { x: 24, y: 64, w: 342, gap: 8, color: ink, ...texts }),
      ...frame(
        "list",
        { x: 24, y: 176, layout: { gap: 12 } },
        row(1, "First item", "Today, 9:00"),
        row(2, "Second item", "Today, 11:30"),
        row(3, "Third item", "Tomorrow"),
        row(4, "Fourth item", "Next week"),
      ),
      ...frame(
        "action-place",
        { x: 24, y: 610, layout: { pad: 0 } },
        button("action", "Add an item", 18, { fill: accent, color: onAccent, font: body }),
      ),
      rect("tab-bar", { x: 0, y: 764, w: 390, h: 80, fill: paper }),
      line("tab-bar-edge", { x: 0, y: 764, w: 390, stroke: soft, stroke_width: 1 }),
      ...[0, 1, 2].map((index) =>
        ellipse(`tab-${index + 1}`, {
          x: 75 + index * 108,
          y: 784,
          w: 24,
          h: 24,
          fill: index === 0 ? accent : soft,
        }),
      ),
    ],
  };
};

export const screenTemplates: readonly Template[] = [
  { id: "slide-title", name: "Title slide", width: 1920, height: 1080, draw: title },
  { id: "slide-points", name: "Three points slide", width: 1920, height: 1080, draw: points },
  { id: "app-screen", name: "App screen", width: 390, height: 844, draw: app },
];
