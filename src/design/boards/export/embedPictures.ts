import type { BoardLayer } from "../../../lib/design/records.ts";
import { decodeImage, drawScaled, readAsDataUrl } from "../../../services/images.ts";

/** Pixels of a picture for each one of the board, so that it is still sharp when the board is enlarged. */
const DENSITY = 2;
/** What every program that opens an SVG can show. */
const COMMON_TYPES = ["image/png", "image/jpeg"];

export interface EmbeddedPictures {
  /** Data URLs by file. */
  pictures: ReadonlyMap<string, string>;
  /** How many layers stay without their picture. */
  failures: number;
}

/** The pictures of a board as data, no larger than they are shown. `urls`: where the files are, as far as it is known. */
export async function embedPictures(
  layers: readonly BoardLayer[],
  urls: Readonly<Record<string, string>>,
): Promise<EmbeddedPictures> {
  const shown = layers.filter(({ type, hidden, file_id }) => type === "image" && !hidden && file_id);
  const pictures = new Map<string, string>();
  let failures = 0;
  for (const [file, places] of Map.groupBy(shown, ({ file_id = "" }) => file_id)) {
    try {
      pictures.set(file, await embedPicture(urls[file], places));
    } catch {
      failures += places.length;
    }
  }
  return { pictures, failures };
}

async function embedPicture(url: string | undefined, places: readonly BoardLayer[]): Promise<string> {
  if (!url) throw new Error("Nobody knows where this picture is.");
  const reply = await fetch(url);
  if (!reply.ok) throw new Error(`${reply.status}`);
  const blob = await reply.blob();
  const address = URL.createObjectURL(blob);
  try {
    const image = await decodeImage(address);
    const scales = places.map(({ w, h }) => Math.max(w / image.naturalWidth, h / image.naturalHeight));
    const scale = Math.min(1, DENSITY * Math.max(...scales));
    if (scale === 1 && COMMON_TYPES.includes(blob.type)) return await readAsDataUrl(blob);
    // Only a JPEG has surely nothing transparent in it.
    return drawScaled(image, scale).toDataURL(blob.type === "image/jpeg" ? blob.type : "image/png", 0.92);
  } finally {
    URL.revokeObjectURL(address);
  }
}
