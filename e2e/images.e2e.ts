/** Image attachments as a real browser decodes, scales and encodes them. */
import { readFileSync } from "node:fs";
import { stripTypeScriptTypes } from "node:module";
import puppeteer, { type Browser, type Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import type * as Images from "../src/services/images.ts";
import { findBrowser } from "../system/findBrowser.ts";

let browser: Browser;
let page: Page;
beforeAll(async () => {
  browser = await puppeteer.launch({ executablePath: findBrowser(), args: ["--no-sandbox"] });
  page = await browser.newPage();
  // The module stands alone: its imports are types.
  const source = stripTypeScriptTypes(readFileSync("src/services/images.ts", "utf8"));
  // Names in a module script stay inside it, so the added last statement puts the two functions on
  // window, where the tests reach them.
  await page.addScriptTag({
    type: "module",
    content: `${source}; window.images = { readImageAttachment, makeThumbnail };`,
  });
  // A module script runs later than it is added, so the tests wait until its last statement has
  // run.
  await page.waitForFunction(() => "images" in window);
});
afterAll(() => browser.close());

interface Read {
  mediaType: string;
  size: [number, number];
  /** Red, green and blue of the corner. */
  corner: number[];
  thumbnail: string;
}

/** Draws an image with a clear ground in the page and reads it as an attachment. */
const read = (width: number, height: number): Promise<Read> =>
  page.evaluate(
    async (width, height) => {
      // This function is sent to the page as text. It sees only its arguments and what is on
      // window; Images is a type here and leaves nothing behind.
      const { images } = window as unknown as { images: typeof Images };
      // A canvas nobody has drawn on is fully transparent, and toBlob makes a PNG of it unless
      // told otherwise.
      const canvas = Object.assign(document.createElement("canvas"), { width, height });
      const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve));
      const attachment = await images.readImageAttachment(
        new File([blob ?? ""], "a.png", { type: "image/png" }),
      );
      const image = new Image();
      image.src = attachment.dataUrl;
      await image.decode();
      // The probe keeps its default size. Larger images are cut off, which does no harm as only
      // the pixel at 0, 0 is read.
      const probe = document.createElement("canvas").getContext("2d");
      probe?.drawImage(image, 0, 0);
      const thumb = await images.makeThumbnail(attachment);
      const shown = new Image();
      shown.src = thumb.thumb;
      await shown.decode();
      // In "data:image/webp;base64,…" the characters 5 to 14 are "image/webp", which is how the
      // thumbnail tells its type.
      return {
        mediaType: attachment.mediaType,
        size: [image.naturalWidth, image.naturalHeight] as [number, number],
        corner: [...(probe?.getImageData(0, 0, 1, 1).data ?? [])],
        thumbnail: `${thumb.thumb.slice(5, 15)} ${shown.naturalWidth}x${shown.naturalHeight} of ${thumb.width}x${thumb.height}`,
      };
    },
    width,
    height,
  );

it("scales large images down, on white, and leaves others as they are", async () => {
  // The longer side goes from 4000 to 1568, a factor of 0.392, so 1000 becomes 392. JPEG has no
  // transparency, so the clear ground must turn white. The thumbnail is 480 wide, and 392 × 480 /
  // 1568 gives 120.
  expect(await read(4000, 1000)).toEqual({
    mediaType: "image/jpeg",
    size: [1568, 392],
    corner: [255, 255, 255, 255],
    thumbnail: "image/webp 480x120 of 1568x392",
  });
  // Exactly 1568 is still within the limit: the image stays a PNG and its corner stays clear.
  expect(await read(1568, 1568)).toMatchObject({ mediaType: "image/png", corner: [0, 0, 0, 0] });
  // A small image isn't enlarged for its thumbnail, only encoded anew.
  expect((await read(40, 1)).thumbnail).toBe("image/webp 40x1 of 40x1");
});

it("keeps a file that is no readable image as it came", async () => {
  const attachment = await page.evaluate(async () => {
    const { images } = window as unknown as { images: typeof Images };
    const broken = await images.readImageAttachment(new File(["?"], "x.heic", { type: "image/heic" }));
    return { ...broken, thumbnail: await images.makeThumbnail(broken) };
  });
  // "Pw==" is the single byte "?" in base64, so the content came through untouched.
  expect(attachment).toMatchObject({ name: "x.heic", mediaType: "image/heic", data: "Pw==" });
  // Without a decoded image there is no width or height, and the whole file serves as its own
  // thumbnail.
  expect(attachment.thumbnail).toEqual({ name: "x.heic", thumb: attachment.dataUrl });
});
