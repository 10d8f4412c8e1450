import { button, ellipse, frame, line, rect, type Style, text } from "./parts.ts";
import type { Template } from "./templates.ts";

const poster = ({ ink, paper, accent, onAccent, soft, heading, body }: Style) => ({
  background: paper,
  nodes: [
    rect("ground", { x: 0, y: 0, w: 1240, h: 1180, fill: accent }),
    ellipse("circle", { x: 700, y: 700, w: 760, h: 760, fill: soft }),
    ellipse("dot", { x: 180, y: 990, w: 300, h: 300, fill: ink }),
    ...frame(
      "message",
      { x: 90, y: 100, layout: { gap: 36 } },
      text("eyebrow", "YOU ARE INVITED", 36, {
        w: 1060,
        fill: onAccent,
        font_family: body,
        font_weight: "700",
      }),
      text("headline", "The name of the evening", 168, {
        w: 1060,
        fill: onAccent,
        font_family: heading,
        font_weight: "800",
        line_height: 1,
      }),
    ),
    ...frame(
      "facts",
      { x: 90, y: 1420, layout: { gap: 14 } },
      text("date", "Friday, 12 June, 7 pm", 56, {
        w: 1060,
        fill: ink,
        font_family: heading,
        font_weight: "700",
      }),
      text("details", "Where it is, what to bring, and how to say yes", 36, {
        w: 1060,
        fill: ink,
        font_family: body,
        line_height: 1.35,
      }),
    ),
  ],
});

const onePager = ({ ink, paper, accent, strong, onAccent, tint, muted, heading, body }: Style) => {
  const point = (number: number, title: string, content: string) =>
    frame(
      `point-${number}`,
      { layout: { gap: 12 } },
      text(`point-${number}-title`, title, 44, {
        w: 500,
        fill: ink,
        font_family: heading,
        font_weight: "700",
      }),
      text(`point-${number}-text`, content, 32, {
        w: 500,
        fill: muted,
        font_family: body,
        line_height: 1.45,
      }),
    );
  return {
    background: paper,
    nodes: [
      rect("ground", { x: 0, y: 0, w: 1240, h: 720, fill: tint }),
      ...frame(
        "message",
        { x: 90, y: 110, layout: { gap: 32 } },
        text("eyebrow", "PRODUCT NAME", 28, {
          w: 1060,
          fill: strong,
          font_family: body,
          font_weight: "700",
        }),
        text("headline", "What it does for people, in one line", 96, {
          w: 1060,
          fill: ink,
          font_family: heading,
          font_weight: "800",
          line_height: 1.08,
        }),
        text("details", "Two sentences on who it is for. And on what becomes easier for them.", 34, {
          w: 900,
          fill: muted,
          font_family: body,
          line_height: 1.4,
        }),
      ),
      ...frame(
        "points",
        { x: 90, y: 810, layout: { dir: "row", gap: 60 } },
        frame(
          "left",
          { layout: { gap: 60 } },
          point(1, "First reason", "Say what changes, with a number where there is one."),
          point(2, "Second reason", "Short sentences are read. Long ones are skipped."),
        ),
        frame(
          "right",
          { layout: { gap: 60 } },
          point(3, "Third reason", "Write about the reader, not about the product."),
          point(4, "Fourth reason", "End with what people ask you most."),
        ),
      ),
      rect("band", { x: 0, y: 1514, w: 1240, h: 240, fill: accent }),
      text("footer", "Questions? hello@yourcompany.com", 40, {
        x: 90,
        y: 1608,
        w: 1060,
        h: 48,
        fill: onAccent,
        font_family: heading,
        font_weight: "700",
      }),
    ],
  };
};

const businessCard = ({ ink, paper, accent, muted, heading, body }: Style) => ({
  background: paper,
  nodes: [
    rect("side", { x: 790, y: 0, w: 260, h: 600, fill: accent }),
    ellipse("mark", { x: 700, y: 210, w: 180, h: 180, fill: ink }),
    ...frame(
      "person",
      { x: 70, y: 80, layout: { gap: 10 } },
      text("headline", "Your Name", 60, { w: 600, fill: ink, font_family: heading, font_weight: "800" }),
      text("details", "What you do", 28, { w: 600, fill: muted, font_family: body }),
    ),
    ...frame(
      "contact",
      { x: 70, y: 400, layout: { gap: 8 } },
      text("phone", "+1 555 0100", 24, { w: 600, fill: ink, font_family: body }),
      text("email", "name@yourcompany.com", 24, { w: 600, fill: ink, font_family: body }),
      text("website", "yourcompany.com", 24, { w: 600, fill: ink, font_family: body, font_weight: "600" }),
    ),
  ],
});

const flyer = ({ ink, paper, accent, onAccent, soft, tint, heading, body }: Style) => ({
  background: tint,
  nodes: [
    ellipse("badge", { x: 700, y: 70, w: 300, h: 300, fill: accent }),
    text("badge-text", "−30%", 84, {
      x: 720,
      y: 168,
      w: 260,
      h: 101,
      fill: onAccent,
      font_family: heading,
      font_weight: "800",
      align: "center",
    }),
    ...frame(
      "message",
      { x: 80, y: 400, layout: { gap: 32 } },
      text("headline", "Everything must go, in good company", 116, {
        w: 920,
        fill: ink,
        font_family: heading,
        font_weight: "800",
        line_height: 1.04,
      }),
      line("rule", { w: 920, stroke: soft, stroke_width: 4 }),
      text("details", "Until Sunday, in all shops and online.", 42, {
        w: 920,
        fill: ink,
        font_family: body,
        line_height: 1.35,
      }),
      button("action", "Shop the sale", 38, { fill: ink, color: paper, font: body }),
    ),
    text("footer", "yourcompany.com/sale", 32, {
      x: 80,
      y: 1250,
      w: 920,
      h: 39,
      fill: ink,
      font_family: body,
      font_weight: "600",
    }),
  ],
});

export const printTemplates: readonly Template[] = [
  { id: "flyer", name: "Sale flyer", width: 1080, height: 1350, draw: flyer },
  { id: "poster", name: "Event poster", width: 1240, height: 1754, draw: poster },
  { id: "one-pager", name: "Product sheet", width: 1240, height: 1754, draw: onePager },
  { id: "business-card", name: "Business card", width: 1050, height: 600, draw: businessCard },
];
