/** What is done to pictures here, without a model. */
import type { Size } from "../../models/media/mediaServer.ts";
import { openPicture, sizeOf } from "../../shared/pictures.ts";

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
  const position = isFromModel ? "centre" : "attention";
  return openPicture(bytes)
    .resize({ ...size, position })
    .png()
    .toBuffer();
}
