import type { BoardLayer } from "../../../lib/design/records.ts";
import { wait } from "../../../lib/wait.ts";
import { decodeImage } from "../../../services/images.ts";
import type { EmbeddedFont } from "./embedFonts.ts";
import { type BoardToSvg, boardToSvg } from "./svg.ts";

const QUALITY = 0.92;
/** Side of the place for a font's sample. */
const CELL = 48;
const FONT_MS = 5000;

/** The board as a picture, pixel for pixel. A JPEG gets a white ground, for it has nothing transparent. */
export async function rasterizeBoard(
  board: BoardToSvg,
  pictures: ReadonlyMap<string, string>,
  fonts: readonly EmbeddedFont[],
  type: "image/png" | "image/jpeg",
): Promise<Blob> {
  const { width, height, nodes } = board;
  const drawn = { ...board, height: height + CELL, nodes: [...nodes, ...samplesOf(fonts, board)] };
  const svg = boardToSvg(drawn, pictures, fonts.map(({ rule }) => rule).join(""));
  const address = URL.createObjectURL(new Blob([svg], { type: "image/svg+xml" }));
  try {
    const image = await decodeImage(address);
    await fontsToBeDrawn(image, fonts.length, board);
    const canvas = document.createElement("canvas");
    canvas.width = width;
    canvas.height = height;
    const context = canvas.getContext("2d");
    if (context && type === "image/jpeg") {
      context.fillStyle = "#FFFFFF";
      context.fillRect(0, 0, width, height);
    }
    context?.drawImage(image, 0, 0, width, height, 0, 0, width, height);
    const picture = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, type, QUALITY));
    if (!picture) throw new Error("export failed");
    return picture;
  } finally {
    URL.revokeObjectURL(address);
  }
}

/**
 * The browser draws an SVG before its fonts are ready, leaves out their texts, and doesn't say when they are there.
 * So a strip below the board shows a character of each.
 */
function samplesOf(fonts: readonly EmbeddedFont[], { width, height }: BoardToSvg): BoardLayer[] {
  const place = { y: height, h: CELL };
  return [
    { id: "strip", type: "rect", x: 0, w: width, fill: "#FFFFFF", ...place },
    ...fonts.map(({ sample }, index): BoardLayer => {
      const x = (index * width) / fonts.length;
      return {
        id: `sample-${index}`,
        type: "text",
        x,
        w: CELL,
        font_size: CELL * 0.7,
        fill: "#000000",
        ...place,
        ...sample,
      };
    }),
  ];
}

async function fontsToBeDrawn(
  image: HTMLImageElement,
  count: number,
  { width, height }: BoardToSvg,
): Promise<void> {
  const strip = document.createElement("canvas");
  strip.width = width;
  strip.height = CELL;
  const context = strip.getContext("2d", { willReadFrequently: true });
  if (!context || count === 0) return;
  const share = width / count;
  const isDrawn = (index: number) => {
    const { data } = context.getImageData(Math.floor(index * share), 0, Math.max(1, Math.floor(share)), CELL);
    return data.some((value, at) => at % 4 === 0 && value < 128);
  };
  for (const deadline = Date.now() + FONT_MS; Date.now() < deadline; await wait(20)) {
    context.drawImage(image, 0, height, width, CELL, 0, 0, width, CELL);
    if (Array.from({ length: count }, (_, index) => index).every(isDrawn)) return;
  }
}
