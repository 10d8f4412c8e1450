/*
 * Turns a board into a file and downloads it. Pictures and fonts are gathered side by side, then
 * encode puts them into an SVG, draws them into a PNG, or wraps a JPEG of the board in a PDF. A
 * picture that fails only adds to the returned count, while a font fetch that rejects ends the
 * export before any download.
 */
import { downloadFile } from "../../../services/downloadTextFile.ts";
import { type EmbeddedFont, embedFonts } from "./embedFonts.ts";
import { embedPictures } from "./embedPictures.ts";
import { buildSinglePagePdf } from "./pdf.ts";
import { rasterizeBoard } from "./rasterize.ts";
import { type BoardToSvg, boardToSvg } from "./svg.ts";

export const EXPORT_FORMATS = ["png", "svg", "pdf"] as const;
export type ExportFormat = (typeof EXPORT_FORMATS)[number];

/**
 * Without the u flag, \w covers ASCII letters, digits and the underscore only: "Été 24" becomes "t
 * 24".
 */
export const exportFileName = (title: string, extension: string): string =>
  `${title.replace(/[^\w -]/g, "").trim() || "board"}.${extension}`;

/** Answers how many layers stayed without their picture. */
export async function exportBoard(
  board: BoardToSvg & { title: string },
  pictureUrls: Readonly<Record<string, string>>,
  format: ExportFormat,
): Promise<number> {
  const [{ pictures, failures }, fonts] = await Promise.all([
    embedPictures(board.nodes, pictureUrls),
    embedFonts(board.nodes),
  ]);
  downloadFile(exportFileName(board.title, format), await encode(board, pictures, fonts, format));
  return failures;
}

async function encode(
  board: BoardToSvg,
  pictures: ReadonlyMap<string, string>,
  fonts: readonly EmbeddedFont[],
  format: ExportFormat,
): Promise<Blob> {
  if (format === "svg") {
    const svg = boardToSvg(board, pictures, fonts.map(({ rule }) => rule).join(""));
    return new Blob([svg], { type: "image/svg+xml" });
  }
  if (format === "png") return rasterizeBoard(board, pictures, fonts, "image/png");
  // The PDF takes the JPEG's bytes unchanged, with the board's size beside them.
  const jpeg = await rasterizeBoard(board, pictures, fonts, "image/jpeg");
  const pdf = buildSinglePagePdf(new Uint8Array(await jpeg.arrayBuffer()), board.width, board.height);
  return new Blob([pdf], { type: "application/pdf" });
}
