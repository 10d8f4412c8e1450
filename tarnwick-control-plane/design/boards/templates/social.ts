import { button, ellipse, frame, line, rect, type Style, text } from "./parts.ts";
import type { Template } from "./templates.ts";

const square = ({ accent, onAccent, ink, heading, body }: Style) => ({
  background: accent,
  nodes: [
    ellipse("large-circle", { x: 640, y: -260, w: 700, h: 700, fill: onAccent, opacity: 0.1 }),
    ellipse("small-circle", { x: 860, y: 760, w: 420, h: 420, fill: ink, opacity: 0.16 }),
    ...frame(
      "message",
      { x: 84, y: 150, layout: { gap: 34 } },
      text("eyebrow", "NEW THIS WEEK", 32, {
        w: 912,
        fill: onAccent,
        font_family: body,
        font_weight: "700",
        opacity: 0.85,
      }),
      text("headline", "Say one thing, and say it big", 132, {
        w: 912,
        fill: onAccent,
        font_family: heading,
        font_weight: "800",
        line_height: 1.04,
      }),
      text("details", "Then add the one detail that people need to know.", 42, {
        w: 780,
        fill: onAccent,
        font_family: body,
        line_height: 1.35,
      }),
      button("action", "Find out more", 36, { fill: onAccent, color: accent, font: body }),
    ),
    text("footer", "yourcompany.com", 30, {
      x: 84,
      y: 970,
      w: 700,
      h: 36,
      fill: onAccent,
      font_family: body,
      font_weight: "600",
    }),
  ],
});

const story = ({ ink, paper, accent, onAccent, heading, body }: Style) => ({
  background: ink,
  nodes: [
    rect("panel", { x: 0, y: 0, w: 1080, h: 620, fill: accent }),
    ellipse("sun", { x: 560, y: 130, w: 360, h: 360, fill: onAccent, opacity: 0.9 }),
    ellipse("moon", { x: 400, y: 250, w: 240, h: 240, fill: ink }),
    ...frame(
      "message",
      { x: 90, y: 740, layout: { gap: 44 } },
      text("eyebrow", "THIS WEEKEND ONLY", 38, {
        w: 900,
        fill: paper,
        font_family: body,
        font_weight: "700",
        opacity: 0.7,
      }),
      text("headline", "A story in a few words", 148, {
        w: 900,
        fill: paper,
        font_family: heading,
        font_weight: "800",
        line_height: 1.04,
      }),
      text("details", "Three seconds are enough to read this line.", 50, {
        w: 840,
        fill: paper,
        font_family: body,
        line_height: 1.35,
      }),
      button("action", "Learn more", 44, { fill: accent, color: onAccent, font: body }),
    ),
    text("footer", "@yourcompany", 38, {
      x: 90,
      y: 1770,
      w: 900,
      h: 46,
      fill: paper,
      font_family: body,
      font_weight: "600",
      opacity: 0.7,
    }),
  ],
});

const quote = ({ ink, accent, tint, muted, heading, body }: Style) => ({
  background: tint,
  nodes: [
    rect("edge", { x: 0, y: 0, w: 28, h: 1080, fill: accent }),
    text("mark", "“", 420, {
      x: 100,
      y: 30,
      w: 260,
      h: 230,
      fill: accent,
      font_family: heading,
      font_weight: "800",
      line_height: 0.55,
    }),
    ...frame(
      "message",
      { x: 112, y: 330, layout: { gap: 56 } },
      text("headline", "Good design is as little design as possible, and as much as it takes.", 74, {
        w: 850,
        fill: ink,
        font_family: heading,
        font_weight: "700",
        line_height: 1.2,
      }),
      line("rule", { w: 120, stroke: accent, stroke_width: 6 }),
      text("details", "Name of the person, what they do", 36, {
        w: 850,
        fill: muted,
        font_family: body,
        font_weight: "500",
      }),
    ),
  ],
});

const banner = ({ ink, paper, accent, onAccent, soft, heading, body }: Style) => ({
  background: ink,
  nodes: [
    ellipse("back-circle", { x: 1040, y: -120, w: 640, h: 640, fill: accent }),
    ellipse("front-circle", { x: 1230, y: 190, w: 420, h: 420, fill: soft }),
    ...frame(
      "message",
      { x: 80, y: 70, layout: { gap: 22 } },
      text("headline", "The headline of your campaign", 76, {
        w: 900,
        fill: paper,
        font_family: heading,
        font_weight: "800",
        line_height: 1.08,
      }),
      text("details", "One line on why it is worth a click.", 32, {
        w: 860,
        fill: paper,
        font_family: body,
        line_height: 1.3,
      }),
      button("action", "Get started", 28, { fill: accent, color: onAccent, font: body }),
    ),
  ],
});

export const socialTemplates: readonly Template[] = [
  { id: "social-square", name: "Social post", width: 1080, height: 1080, draw: square },
  { id: "story", name: "Story", width: 1080, height: 1920, draw: story },
  { id: "quote", name: "Quote", width: 1080, height: 1080, draw: quote },
  { id: "banner", name: "Web banner", width: 1500, height: 500, draw: banner },
];
