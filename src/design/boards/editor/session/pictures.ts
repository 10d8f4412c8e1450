import { createState } from "../../../../lib/createState.ts";
import type { Layers } from "../../../../lib/design/layers/index.ts";

/** Addresses by file, empty until there is one. */
export type PictureUrls = Readonly<Record<string, string>>;

/** Finds the address of each picture once; it stays the same, so that nothing is loaded again while the board moves. */
export function createPictures(findUrl: (fileId: string) => Promise<string>) {
  const state = createState<{ urls: PictureUrls }>({ urls: {} });
  const set = (fileId: string, url: string) =>
    state.set(({ urls }) => ({ urls: { ...urls, [fileId]: url } }));
  return {
    subscribe: state.subscribe,
    get: state.get,
    need(layers: Layers) {
      for (const { file_id } of layers) {
        if (!file_id || file_id in state.get().urls) continue;
        set(file_id, "");
        // Without an address the layer stays a grey box.
        findUrl(file_id).then(
          (url) => set(file_id, url),
          () => {},
        );
      }
    },
  };
}

export type Pictures = ReturnType<typeof createPictures>;
