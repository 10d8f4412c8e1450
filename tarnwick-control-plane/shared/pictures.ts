/** Pictures that came from outside, opened within limits. */
import { createRequire } from "node:module";
import type { Sharp, SharpInput, SharpOptions } from "sharp";
import { failure } from "./errors.ts";

type Open = (input: SharpInput | SharpOptions, options?: SharpOptions) => Sharp;
const require = createRequire(import.meta.url);

/** The library itself. It comes with the first picture: loading it is a tenth of a start, and most never need it. */
export const sharp: Open = (input, options) => (require("sharp") as Open)(input, options);

/** A picture of ten times that would take all memory. */
const MOST_PIXELS = 100_000_000;

/** Upright, however the camera was held. `picture`: its bytes, or the path of its file. */
export const openPicture = (picture: Uint8Array | string): Sharp =>
  sharp(picture, { limitInputPixels: MOST_PIXELS }).autoOrient();

/** Drawings in code would be drawn here, whatever they ask for. */
const FORMATS = ["png", "jpeg", "webp"];

/** Fails for what `openPicture` can't or shouldn't open. */
export async function sizeOf(picture: Uint8Array | string): Promise<{ width: number; height: number }> {
  const head = await sharp(picture, { limitInputPixels: false })
    .metadata()
    .catch(() => null);
  if (!head || !FORMATS.includes(head.format)) {
    throw failure(422, "This file holds no picture that can be read.");
  }
  const { width, height } = head.autoOrient;
  if (width * height > MOST_PIXELS) {
    throw failure(422, `This picture is too large: ${width} × ${height} pixels.`);
  }
  return { width, height };
}
