import { createState } from "../../../../lib/createState.ts";
import type { Layers } from "../../../../lib/design/layers/index.ts";

/** Addresses by file, as far as they are known. */
export type PictureUrls = Readonly<Record<string, string>>;

/** After a failure, so that not every step of a drag asks again. */
const PAUSE_MS = 5000;

/** Finds the address of each picture once; it stays the same, so that nothing is loaded again while the board moves. */
export function createPictures(findUrl: (fileId: string) => Promise<string>) {
  const state = createState<{ urls: PictureUrls }>({ urls: {} });
  /** When a file may be asked for again. */
  const waits = new Map<string, number>();
  return {
    subscribe: state.subscribe,
    get: state.get,
    need(layers: Layers) {
      for (const { file_id } of layers) {
        if (!file_id || Date.now() < (waits.get(file_id) ?? 0)) continue;
        waits.set(file_id, Number.POSITIVE_INFINITY);
        // Without an address the layer stays a grey box.
        findUrl(file_id).then(
          (url) => state.set(({ urls }) => ({ urls: { ...urls, [file_id]: url } })),
          () => waits.set(file_id, Date.now() + PAUSE_MS),
        );
      }
    },
  };
}

export type Pictures = ReturnType<typeof createPictures>;
