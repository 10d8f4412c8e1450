/*
 * Draws the designs for paper: a poster, a product sheet and a business card. Each drawing takes a
 * style and returns a background with a flat list of layers, grounds and shapes before the texts
 * that lie on them. Blocks are placed by absolute numbers that fit the canvas size in the table at
 * the end, while what lies in a frame leaves its place to the frame's layout. Changing a size
 * therefore means changing its drawing too.
 */
import { ellipse, frame, message, rect, type Style, text } from "./parts.ts";
import type { Template } from "./templates.ts";

/**
 * The accent ground ends at y 1180. The message above it is written in `onAccent`, and the facts,
 * which start at 1420 on bare paper, in `ink`. The circle runs off the page on purpose of its
 * numbers: 700 + 760 = 1460, on a width of 1240.
 */
const poster = (style: Style) => {
  const { ink, paper, accent, onAccent, soft, heading, body } = style;
  // Without `as const` these would be arrays of mixed values, not the tuples that `message` takes.
  const texts = { eyebrow: ["YOU ARE INVITED", 36], headline: ["The name of the evening", 168] } as const;
  const details = "Where it is, what to bring, and how to say yes";
  return {
    background: paper,
    nodes: [
      rect("ground", { x: 0, y: 0, w: 1240, h: 1180, fill: accent }),
      ellipse("circle", { x: 700, y: 700, w: 760, h: 760, fill: soft }),
      ellipse("dot", { x: 180, y: 990, w: 300, h: 300, fill: ink }),
      ...message(style, { x: 90, y: 100, w: 1060, gap: 36, color: onAccent, ...texts }),
      ...frame(
        "facts",
        { x: 90, y: 1420, layout: { gap: 14 } },
        text("date", "Friday, 12 June, 7 pm", 56, {
          w: 1060,
          fill: ink,
          font_family: heading,
          font_weight: "700",
        }),
        text("details", details, 36, { w: 1060, fill: ink, font_family: body, line_height: 1.35 }),
      ),
    ],
  };
};

/**
 * Two columns of 500 and a gap of 60 make 1060, the width of the message, which leaves 90 free on
 * both sides of 1240. The points grow down from y 810, but the band stays at 1514, so much longer
 * texts would run into it. The band ends at 1514 + 240 = 1754, the foot of the page.
 */
const onePager = (style: Style) => {
  const { ink, paper, accent, strong, onAccent, tint, muted, heading, body } = style;
  const texts = {
    eyebrow: ["PRODUCT NAME", 28, { fill: strong }],
    headline: ["What it does for people, in one line", 96],
    details: [
      "Two sentences on who it is for. And on what becomes easier for them.",
      34,
      { w: 900, fill: muted },
    ],
  } as const;
  // Returns the frame and its two texts as one flat list. Outer frames only adopt layers without a
  // parent: "point-1-title" keeps "point-1", "point-1" gets "left", and "left" gets "points". The
  // ids build on `id` because they have to be unique in the design.
  const point = (id: string, title: string, content: string) =>
    frame(
      id,
      { layout: { gap: 12 } },
      text(`${id}-title`, title, 44, { w: 500, fill: ink, font_family: heading, font_weight: "700" }),
      text(`${id}-text`, content, 32, { w: 500, fill: muted, font_family: body, line_height: 1.45 }),
    );
  return {
    background: paper,
    nodes: [
      rect("ground", { x: 0, y: 0, w: 1240, h: 720, fill: tint }),
      ...message(style, { x: 90, y: 110, w: 1060, gap: 32, color: ink, ...texts }),
      ...frame(
        "points",
        { x: 90, y: 810, layout: { dir: "row", gap: 60 } },
        frame(
          "left",
          { layout: { gap: 60 } },
          point("point-1", "First reason", "Say what changes, with a number where there is one."),
          point("point-2", "Second reason", "Short sentences are read. Long ones are skipped."),
        ),
        frame(
          "right",
          { layout: { gap: 60 } },
          point("point-3", "Third reason", "Write about the reader, not about the product."),
          point("point-4", "Fourth reason", "End with what people ask you most."),
        ),
      ),
      rect("band", { x: 0, y: 1514, w: 1240, h: 240, fill: accent }),
      text("footer", "Questions? hello@yourcompany.com", 40, {
        x: 90,
        y: 1608,
        w: 1060,
        fill: onAccent,
        font_family: heading,
        font_weight: "700",
      }),
    ],
  };
};

/**
 * Message and contact lines end at 70 + 600 = 670, just before the mark, which begins at 700.
 */
const businessCard = (style: Style) => {
  const { ink, paper, accent, muted, body } = style;
  // Needs no x or y, since the "contact" frame stacks its lines with a gap of 8.
  const contact = (id: string, content: string) =>
    text(id, content, 24, { w: 600, fill: ink, font_family: body });
  const texts = { headline: ["Your Name", 60], details: ["What you do", 28, { fill: muted }] } as const;
  return {
    background: paper,
    nodes: [
      rect("side", { x: 790, y: 0, w: 260, h: 600, fill: accent }),
      ellipse("mark", { x: 700, y: 210, w: 180, h: 180, fill: ink }),
      ...message(style, { x: 70, y: 80, w: 600, gap: 10, color: ink, ...texts }),
      ...frame(
        "contact",
        { x: 70, y: 400, layout: { gap: 8 } },
        contact("phone", "+1 555 0100"),
        contact("email", "name@yourcompany.com"),
        contact("website", "yourcompany.com"),
      ),
    ],
  };
};

export const printTemplates: readonly Template[] = [
  { id: "poster", name: "Event poster", width: 1240, height: 1754, draw: poster },
  { id: "one-pager", name: "Product sheet", width: 1240, height: 1754, draw: onePager },
  { id: "business-card", name: "Business card", width: 1050, height: 600, draw: businessCard },
];
