import { downloadFile } from "../../../services/downloadTextFile.ts";
import { embedFonts } from "./embedFonts.ts";
import { embedPictures } from "./embedPictures.ts";
import { buildSinglePagePdf } from "./pdf.ts";
import { rasterizeSvg } from "./rasterize.ts";
import { type BoardToSvg, boardToSvg } from "./svg.ts";

export const EXPORT_FORMATS = ["png", "svg", "pdf"] as const;
export type ExportFormat = (typeof EXPORT_FORMATS)[number];

export const exportFileName = (title: string, extension: string): string =>
  `${title.replace(/[^\w -]/g, "").trim() || "board"}.${extension}`;

/** Answers how many layers stayed without their picture. */
export async function exportBoard(
  board: BoardToSvg & { title: string },
  pictureUrls: Readonly<Record<string, string>>,
  format: ExportFormat,
): Promise<number> {
  const { width, height, nodes, title } = board;
  const [{ pictures, failures }, styles] = await Promise.all([
    embedPictures(nodes, pictureUrls),
    embedFonts(nodes),
  ]);
  const svg = boardToSvg(board, pictures, styles);
  downloadFile(exportFileName(title, format), await encode(svg, width, height, format));
  return failures;
}

async function encode(svg: string, width: number, height: number, format: ExportFormat): Promise<Blob> {
  if (format === "svg") return new Blob([svg], { type: "image/svg+xml" });
  if (format === "png") return rasterizeSvg(svg, width, height, "image/png");
  const jpeg = await rasterizeSvg(svg, width, height, "image/jpeg");
  const pdf = buildSinglePagePdf(new Uint8Array(await jpeg.arrayBuffer()), width, height);
  return new Blob([pdf], { type: "application/pdf" });
}
