/**
 * Models make pictures in a few sizes only. To change part of a picture of any size, it is laid into the nearest one,
 * and what comes back is cut out and put over the original where the user has painted: all else stays as it was.
 */
import type { Size } from "../../models/media/mediaServer.ts";
import { openPicture, sharp, sizeOf } from "../../shared/pictures.ts";

export interface Retouch {
  /** For the model: PNG in its size, and where it may change the picture, if not everywhere. */
  image: Buffer;
  mask: Buffer | undefined;
  finish(made: Buffer): Promise<Buffer>;
}

/** `painted`: white where the picture may change, in one channel and in the picture's size. */
export async function prepareRetouch(
  picture: Uint8Array,
  painted: Buffer | null,
  frame: Size,
): Promise<Retouch> {
  const original = await openPicture(picture).ensureAlpha().png().toBuffer();
  const size = await sizeOf(original);
  const scale = Math.min(frame.width / size.width, frame.height / size.height);
  const inner = { width: Math.round(size.width * scale), height: Math.round(size.height * scale) };
  const left = Math.floor((frame.width - inner.width) / 2);
  const top = Math.floor((frame.height - inner.height) / 2);
  const borders = {
    left,
    top,
    right: frame.width - inner.width - left,
    bottom: frame.height - inner.height - top,
  };
  const layIn = (image: Buffer) => sharp(image).resize({ ...inner, fit: "fill" });
  const cutOut = async (made: Buffer) => {
    // Not every server keeps to the size that it was asked for.
    const framed = await sharp(made)
      .resize({ ...frame, fit: "fill" })
      .png()
      .toBuffer();
    return sharp(framed).extract({ left, top, ...inner });
  };
  return {
    image: await layIn(original)
      .extend({ ...borders, extendWith: "copy" })
      .png()
      .toBuffer(),
    mask: painted ? await transparentWhere(await layIn(painted).png().toBuffer(), borders, frame) : undefined,
    async finish(made) {
      const result = await cutOut(made);
      if (!painted) return result.png().toBuffer();
      const soft = await sharp(painted)
        .blur(Math.max(1, Math.min(size.width, size.height) / 250))
        .toColorspace("b-w")
        .raw()
        .toBuffer();
      const opaque = await result
        .resize({ ...size, fit: "fill" })
        .removeAlpha()
        .png()
        .toBuffer();
      const patch = await sharp(opaque)
        .joinChannel(soft, { raw: { ...size, channels: 1 } })
        .png()
        .toBuffer();
      return sharp(original)
        .composite([{ input: patch }])
        .png()
        .toBuffer();
    },
  };
}

/** The mask as models read it: black, and transparent where they may paint. */
async function transparentWhere(
  painted: Buffer,
  borders: { left: number; top: number; right: number; bottom: number },
  frame: Size,
): Promise<Buffer> {
  // Within one chain sharp has an order of its own.
  const framed = await sharp(painted)
    .extend({ ...borders, background: "#000000" })
    .png()
    .toBuffer();
  const kept = await sharp(framed).negate().toColorspace("b-w").raw().toBuffer();
  return sharp({ create: { ...frame, channels: 3, background: "#000000" } })
    .joinChannel(kept, { raw: { ...frame, channels: 1 } })
    .png()
    .toBuffer();
}

/** From either kind of mask, transparent or white where it was painted, to one channel in the picture's size. */
export async function readMask(mask: Uint8Array, size: Size): Promise<Buffer> {
  await sizeOf(mask);
  const { isOpaque } = await openPicture(mask).stats();
  const channel = await (isOpaque ? openPicture(mask).grayscale() : openPicture(mask).extractChannel("alpha"))
    .png()
    .toBuffer();
  return sharp(channel)
    .negate(!isOpaque)
    .resize({ ...size, fit: "fill" })
    .toColorspace("b-w")
    .png()
    .toBuffer();
}

/** The picture on a larger sheet, which is painted where there is nothing yet. */
export async function growPicture(
  bytes: Uint8Array,
  margins: { left: number; right: number; top: number; bottom: number },
): Promise<{ picture: Buffer; painted: Buffer }> {
  const { width, height } = await sizeOf(bytes);
  const picture = await openPicture(bytes)
    .extend({ ...margins, extendWith: "copy" })
    .png()
    .toBuffer();
  const painted = await sharp({ create: { width, height, channels: 3, background: "#000000" } })
    .extend({ ...margins, background: "#ffffff" })
    .toColorspace("b-w")
    .png()
    .toBuffer();
  return { picture, painted };
}
