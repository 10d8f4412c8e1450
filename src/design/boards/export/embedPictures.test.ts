/*
 * Plays one image layer through a failed address lookup, an export made without the address, and a
 * later lookup that works, on fake timers so that the pauses take no real time.
 */
import { afterEach, expect, test, vi } from "vitest";
import { createLayer } from "../../../lib/design/layers/index.ts";
import { createPictures } from "../editor/session/pictures.ts";
import { embedPictures } from "./embedPictures.ts";

afterEach(() => void vi.useRealTimers());

test("a picture whose address can't be found is missing in the export, and is looked for again after a pause", async () => {
  vi.useFakeTimers();
  const layers = [{ ...createLayer("rect", 0, 0), type: "image" as const, file_id: "photo" }];
  const findUrl = vi
    .fn(async () => "https://files.example/photo")
    .mockRejectedValueOnce(new Error("offline"));
  const pictures = createPictures(findUrl);
  const look = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms);
    pictures.need(layers);
    // Advancing by 0 ms lets the promise of findUrl settle before the counts are checked.
    await vi.advanceTimersByTimeAsync(0);
  };
  await look(0);
  await look(100);
  expect(findUrl).toHaveBeenCalledTimes(1);
  expect(await embedPictures(layers, pictures.get().urls)).toMatchObject({ failures: 1 });

  // Two more rounds add just one call, so an address that was found isn't asked for again.
  await look(10_000);
  await look(10_000);
  expect(findUrl).toHaveBeenCalledTimes(2);
  expect(pictures.get().urls).toEqual({ photo: "https://files.example/photo" });
});
