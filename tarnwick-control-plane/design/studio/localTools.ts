/** The tools that need no model. */
import type { Size } from "../../models/media/mediaServer.ts";
import { failure } from "../../shared/errors.ts";
import { openPicture, sharp, sizeOf } from "../../shared/pictures.ts";
import { cropTo } from "./pictures.ts";
import { makeRelief } from "./relief.ts";

/**
 * Limit in pixels for the result of `enlarge`, not for the picture that comes in.
 */
const LONGEST_SIDE = 8192;

/** What a tool makes of a picture by itself, and the type of the file. */
export const LOCAL_TOOLS: Record<
  string,
  { contentType: string; run(bytes: Uint8Array, shape: Size): Promise<Buffer> }
> = {
  crop: { contentType: "image/png", run: cropTo },
  enlarge: {
    contentType: "image/png",
    async run(bytes) {
      const { width, height } = await sizeOf(bytes);
      // A side of 4096 becomes 8192 and passes; 4097 would become 8194 and is refused before any
      // pixels are resized.
      if (Math.max(width, height) * 2 > LONGEST_SIDE) {
        throw failure(422, `This picture is ${width} × ${height} pixels already: twice that is too large.`);
      }
      return openPicture(bytes)
        .resize({ width: width * 2, height: height * 2, kernel: "lanczos3" })
        .sharpen({ sigma: 0.8 })
        .png()
        .toBuffer();
    },
  },
  shrink: {
    contentType: "image/png",
    async run(bytes) {
      const { width } = await sizeOf(bytes);
      // Only the width is given, so the height follows in proportion. A width of 5 gives 2.5,
      // which is rounded to 3.
      return openPicture(bytes)
        .resize({ width: Math.max(1, Math.round(width / 2)) })
        .png()
        .toBuffer();
    },
  },
  relief: { contentType: "model/gltf-binary", run: makeRelief },
  outline: { contentType: "image/png", run: drawOutline },
  to_jpeg: {
    contentType: "image/jpeg",
    // JPEG has no transparency, so white is laid under the picture first.
    run: (bytes) => openPicture(bytes).flatten({ background: "#ffffff" }).jpeg({ quality: 88 }).toBuffer(),
  },
  to_png: { contentType: "image/png", run: (bytes) => openPicture(bytes).png().toBuffer() },
};

/** Dark lines where brightness changes, on white. */
async function drawOutline(bytes: Uint8Array): Promise<Buffer> {
  // Transparent parts count as white, and the blur keeps fine grain from turning into lines.
  const gray = await openPicture(bytes)
    .flatten({ background: "#ffffff" })
    .grayscale()
    .blur(1.2)
    .png()
    .toBuffer();
  // The weights add up to 0, so an even area gives 0. With `scale: 1` the sum isn't divided: a
  // step from 0 to 50 gives (1 + 2 + 1) × 50 = 200 in one direction and nothing in the opposite
  // one.
  const slope = (kernel: number[]) =>
    sharp(gray).convolve({ width: 3, height: 3, kernel, scale: 1 }).png().toBuffer();
  // Each kernel sees only one direction, as what is below zero is lost.
  const [right, left, down, up] = await Promise.all([
    slope([-1, 0, 1, -2, 0, 2, -1, 0, 1]),
    slope([1, 0, -1, 2, 0, -2, 1, 0, -1]),
    slope([-1, -2, -1, 0, 0, 0, 1, 2, 1]),
    slope([1, 2, 1, 0, 0, 0, -1, -2, -1]),
  ]);
  // "lighten" keeps the strongest of the four slopes at each pixel.
  const edges = await sharp(right)
    .composite([left, down, up].map((input) => ({ input, blend: "lighten" as const })))
    .png()
    .toBuffer();
  // Turns light lines on black into dark ones on white. A slope of 0 gives 273, which is cut to
  // 255; up to about 11 stays white, and from 171 on it is black.
  return sharp(edges).grayscale().linear(-1.6, 273).png().toBuffer();
}
