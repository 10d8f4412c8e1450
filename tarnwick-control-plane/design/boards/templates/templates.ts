/*
 * Gathers the templates of all groups into one list and turns one of them, with a brand kit or
 * none, into the content of a new board. Drawing comes first and `fitTexts` second, because the
 * drawings leave text heights and places within frames open.
 */
import type { Board, BoardTemplate, BrandKit } from "../../../../src/lib/design/records.ts";
import { fitTexts } from "../layout/fitTexts.ts";
import { type Style, styleOf } from "./parts.ts";
import { printTemplates } from "./print.ts";
import { screenTemplates } from "./screens.ts";
import { socialTemplates } from "./social.ts";

export interface Template extends BoardTemplate {
  draw(style: Style): Pick<Board, "background" | "nodes">;
}

export const BLANK = "blank";

export const TEMPLATES: readonly Template[] = [
  {
    id: BLANK,
    name: "Blank",
    width: 1080,
    height: 1080,
    draw: ({ paper }) => ({ background: paper, nodes: [] }),
  },
  ...socialTemplates,
  ...printTemplates,
  ...screenTemplates,
];

/** What a new board begins with. */
export type BoardStart = Pick<Board, "title" | "width" | "height" | "background" | "nodes">;

/**
 * Without a kit, `styleOf` supplies its default colors and font. The title is the template's name.
 */
export function drawTemplate({ name, width, height, draw }: Template, kit: BrandKit | null): BoardStart {
  const { background, nodes } = draw(styleOf(kit));
  return {
    title: name,
    width,
    height,
    background,
    nodes: [...fitTexts({ width, height }, nodes, () => true)],
  };
}
