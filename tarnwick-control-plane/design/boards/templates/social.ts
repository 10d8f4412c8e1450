/*
 * Draws designs for posts, stories, banners and flyers. Each drawing sets shapes first and then a
 * `message`, whose headline, extra lines and button stack up and move down when a text gets
 * longer. Footers lie outside that stack at a fixed height, so the space between the two is what
 * longer texts can use. The colors come in pairs that `styleOf` has matched, such as `onAccent` on
 * `accent`.
 */
import { button, ellipse, line, message, rect, type Style, text } from "./parts.ts";
import type { Template } from "./templates.ts";

/**
 * The texts lie on the accent itself, so the button swaps the pair: `onAccent` as its fill and
 * `accent` for its label. An accent fill would vanish here. The large circle has the color of the
 * texts, and its opacity of 0.1 keeps them readable where they cross it.
 */
const square = (style: Style) => {
  const { accent, onAccent, ink, body } = style;
  // Fields given with a line win over the message's own, so the details are 780 wide instead of
  // 912.
  const texts = {
    eyebrow: ["NEW THIS WEEK", 32, { opacity: 0.85 }],
    headline: ["Say one thing, and say it big", 132],
    details: ["Then add the one detail that people need to know.", 42, { w: 780 }],
  } as const;
  return {
    background: accent,
    nodes: [
      ellipse("large-circle", { x: 640, y: -260, w: 700, h: 700, fill: onAccent, opacity: 0.1 }),
      ellipse("small-circle", { x: 860, y: 760, w: 420, h: 420, fill: ink, opacity: 0.16 }),
      ...message(
        style,
        { x: 84, y: 150, w: 912, gap: 34, color: onAccent, ...texts },
        button("action", "Find out more", 36, { fill: onAccent, color: accent, font: body }),
      ),
      footer("yourcompany.com", 30, { x: 84, y: 970, w: 700, fill: onAccent, font_family: body }),
    ],
  };
};

/**
 * The panel ends at y 620 and the message starts at 740, on the ink background. Paper can be read
 * there because `styleOf` takes no ink with a contrast below 4.5 to white. The moon comes after
 * the sun in the list and has the color of the background, so it seems to cut into it.
 */
const story = (style: Style) => {
  const { ink, paper, accent, onAccent, body } = style;
  const texts = {
    eyebrow: ["THIS WEEKEND ONLY", 38, { opacity: 0.7 }],
    headline: ["A story in a few words", 148],
    details: ["Three seconds are enough to read this line.", 50, { w: 840 }],
  } as const;
  return {
    background: ink,
    nodes: [
      rect("panel", { x: 0, y: 0, w: 1080, h: 620, fill: accent }),
      ellipse("sun", { x: 560, y: 130, w: 360, h: 360, fill: onAccent, opacity: 0.9 }),
      ellipse("moon", { x: 400, y: 250, w: 240, h: 240, fill: ink }),
      ...message(
        style,
        { x: 90, y: 740, w: 900, gap: 44, color: paper, ...texts },
        button("action", "Learn more", 44, { fill: accent, color: onAccent, font: body }),
      ),
      footer("@yourcompany", 38, { x: 90, y: 1770, w: 900, fill: paper, font_family: body, opacity: 0.7 }),
    ],
  };
};

/**
 * The name is passed after the rule instead of as `details`, which `message` would put right under
 * the headline, above the rule. Its id can be "details" because the message then makes no such
 * layer itself. The low line height keeps the large mark short: 420 × 0.55 = 231, so from y 30 it
 * ends at 261, above the words at 330.
 */
const quote = (style: Style) => {
  const { ink, accent, tint, muted, heading, body } = style;
  const words = "Good design is as little design as possible, and as much as it takes.";
  return {
    background: tint,
    nodes: [
      rect("edge", { x: 0, y: 0, w: 28, h: 1080, fill: accent }),
      text("mark", "“", 420, {
        x: 100,
        y: 30,
        w: 260,
        fill: accent,
        font_family: heading,
        font_weight: "800",
        line_height: 0.55,
      }),
      ...message(
        style,
        {
          x: 112,
          y: 330,
          w: 850,
          gap: 56,
          color: ink,
          headline: [words, 74, { font_weight: "700", line_height: 1.2 }],
        },
        line("rule", { w: 120, stroke: accent, stroke_width: 6 }),
        text("details", "Name of the person, what they do", 36, { w: 850, fill: muted, font_family: body }),
      ),
    ],
  };
};

/**
 * The texts end at 80 + 900 = 980, and the circles begin at 1040. With a height of 500, there are
 * 430 below the top of the message for two texts, a button and two gaps.
 */
const banner = (style: Style) => {
  const { ink, paper, accent, onAccent, soft, body } = style;
  const texts = {
    headline: ["The headline of your campaign", 76],
    details: ["One line on why it is worth a click.", 32],
  } as const;
  return {
    background: ink,
    nodes: [
      ellipse("back-circle", { x: 1040, y: -120, w: 640, h: 640, fill: accent }),
      ellipse("front-circle", { x: 1230, y: 190, w: 420, h: 420, fill: soft }),
      ...message(
        style,
        { x: 80, y: 70, w: 900, gap: 22, color: paper, ...texts },
        button("action", "Get started", 28, { fill: accent, color: onAccent, font: body }),
      ),
    ],
  };
};

/**
 * The text of the badge is 260 wide from x 720, so its middle is 850, like that of the circle (700
 * + 150). The badge ends at y 370, before the message at 400. The details follow the rule here
 * too, so they are passed as a layer.
 */
const flyer = (style: Style) => {
  const { ink, paper, accent, onAccent, soft, tint, heading, body } = style;
  const details = "Until Sunday, in all shops and online.";
  return {
    background: tint,
    nodes: [
      ellipse("badge", { x: 700, y: 70, w: 300, h: 300, fill: accent }),
      text("badge-text", "−30%", 84, {
        x: 720,
        y: 168,
        w: 260,
        fill: onAccent,
        font_family: heading,
        font_weight: "800",
        align: "center",
      }),
      ...message(
        style,
        {
          x: 80,
          y: 400,
          w: 920,
          gap: 32,
          color: ink,
          headline: ["Everything must go, in good company", 116],
        },
        line("rule", { w: 920, stroke: soft, stroke_width: 4 }),
        text("details", details, 42, { w: 920, fill: ink, font_family: body, line_height: 1.35 }),
        button("action", "Shop the sale", 38, { fill: ink, color: paper, font: body }),
      ),
      footer("yourcompany.com/sale", 32, { x: 80, y: 1250, w: 920, fill: ink, font_family: body }),
    ],
  };
};

/**
 * Heavier than the 400 that `text` starts with, unless `fields` name a weight, as they are spread
 * last. The drawings above can use it because they run after the module has loaded.
 */
const footer = (content: string, size: number, fields: Parameters<typeof text>[3]) =>
  text("footer", content, size, { font_weight: "600", ...fields });

export const socialTemplates: readonly Template[] = [
  { id: "social-square", name: "Social post", width: 1080, height: 1080, draw: square },
  { id: "story", name: "Story", width: 1080, height: 1920, draw: story },
  { id: "quote", name: "Quote", width: 1080, height: 1080, draw: quote },
  { id: "banner", name: "Web banner", width: 1500, height: 500, draw: banner },
  { id: "flyer", name: "Sale flyer", width: 1080, height: 1350, draw: flyer },
];
