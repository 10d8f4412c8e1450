import { createState } from "../../../../lib/createState.ts";
import { indexLayers, type Layers, selectLayer } from "../../../../lib/design/layers/index.ts";
import type { LayerType } from "../../../../lib/design/records.ts";

export type BoardTool = "select" | Exclude<LayerType, "image">;

/** What the next press on the canvas does, and what the keys and the panel are about. */
export function createSelection(layers: () => Layers) {
  const state = createState<{
    ids: readonly string[];
    tool: BoardTool;
    /** A text layer whose text the user wants to type now. */
    typing: string | null;
  }>({ ids: [], tool: "select", typing: null });
  return {
    subscribe: state.subscribe,
    get: state.get,
    ids: () => state.get().ids,
    set: (ids: readonly string[]) => state.set({ ids }),
    clear: () => state.set({ ids: [] }),
    /** Lets go of layers that are no longer there. */
    keepExisting() {
      const { ids } = state.get();
      if (ids.length === 0) return;
      const existing = indexLayers(layers());
      const left = ids.filter((id) => existing.has(id));
      if (left.length < ids.length) state.set({ ids: left });
    },
    /** Selects the layer with its whole group, and with `extend` keeps the others selected. */
    press: (id: string, extend: boolean) =>
      state.set(({ ids }) => ({ ids: selectLayer(layers(), ids, id, extend) })),
    type: (typing: string | null) => state.set({ typing }),
    use: (tool: BoardTool) => state.set({ tool }),
  };
}

export type Selection = ReturnType<typeof createSelection>;
