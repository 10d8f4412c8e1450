/** What is done to pictures here, without a model. */
import sharp, { type Sharp } from "sharp";
import type { Size } from "../../models/media/mediaServer.ts";
import { failure } from "../../shared/errors.ts";

/** A picture of ten times that would take all memory. */
const MOST_PIXELS = 100_000_000;

/** Upright, however the camera was held. */
export const openPicture = (bytes: Uint8Array): Sharp =>
  sharp(bytes, { limitInputPixels: MOST_PIXELS }).autoOrient();

/** Drawings in code would be drawn here, whatever they ask for. */
const FORMATS = ["png", "jpeg", "webp"];

/** Fails for what `openPicture` can't or shouldn't open. */
export async function sizeOf(bytes: Uint8Array): Promise<Size> {
  const head = await sharp(bytes, { limitInputPixels: false })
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

export const sizeText = ({ width, height }: Size): string => `${width}x${height}`;

/** "16:9" as a size of the right shape. */
export function readAspect(aspect: string): Size {
  const [width = 1, height = 1] = aspect.split(":").map(Number);
  return width > 0 && height > 0 ? { width, height } : { width: 1, height: 1 };
}

/** The largest part of that shape. `isFromModel`: composed for a shape like it, so that the middle is right. */
export async function cropTo(bytes: Uint8Array, shape: Size, isFromModel = false): Promise<Buffer> {
  const { width, height } = await sizeOf(bytes);
  const scale = Math.min(width / shape.width, height / shape.height);
  const size = {
    width: Math.max(1, Math.round(shape.width * scale)),
    height: Math.max(1, Math.round(shape.height * scale)),
  };
  const position = isFromModel ? "centre" : sharp.strategy.attention;
  return openPicture(bytes)
    .resize({ ...size, position })
    .png()
    .toBuffer();
}
