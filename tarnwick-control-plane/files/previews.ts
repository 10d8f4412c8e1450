import { existsSync, rmSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { PREVIEW_SIDES, type PreviewSize } from "../../src/lib/filePreviews.ts";
import { writeFileAtomic } from "../../system/atomicFile.ts";
import { createSerial } from "../../system/serial.ts";
import { openPicture, sizeOf } from "../shared/pictures.ts";

/** A picture of the most pixels may take half a gigabyte while it is made smaller. */
const AT_ONCE = 2;

/** Small copies of pictures, each made when it is first asked for and kept beside its file. */
export function createPreviews(pathOf: (id: string) => string) {
  const serial = createSerial();
  const placeOf = (id: string, size: PreviewSize) => `${pathOf(id)}.${size}.webp`;

  const make = async (id: string, size: PreviewSize): Promise<Buffer> => {
    const side = PREVIEW_SIDES[size];
    await sizeOf(pathOf(id));
    const preview = await openPicture(pathOf(id))
      .resize({ width: side, height: side, fit: "inside", withoutEnlargement: true })
      .webp({ quality: 82 })
      .toBuffer();
    await writeFileAtomic(placeOf(id, size), preview, { mode: 0o600 });
    // The file may have been removed meanwhile.
    if (!existsSync(pathOf(id))) remove(id);
    return preview;
  };
  const remove = (id: string) => {
    for (const size of ["card", "large"] as const) rmSync(placeOf(id, size), { force: true });
  };
  return {
    async read(id: string, size: PreviewSize): Promise<Buffer> {
      const find = () => readFile(placeOf(id, size)).catch(() => null);
      // All that is asked of one file waits in the same line, so that nothing is made twice.
      const line = id.charCodeAt(id.length - 1) % AT_ONCE;
      return (await find()) ?? serial(String(line), async () => (await find()) ?? make(id, size));
    },
    remove,
  };
}
