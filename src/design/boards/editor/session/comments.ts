import { createState } from "../../../../lib/createState.ts";
import { layerLabel } from "../../../../lib/design/layers/index.ts";
import type { DesignComment } from "../../../../lib/design/records.ts";
import type { CommentPin } from "../../../comments/client.ts";
import type { BoardDocument } from "./boardDocument.ts";
import type { Point } from "./viewport.ts";

/** What the canvas and the comments beside it tell each other. */
export function createBoardComments(document: BoardDocument) {
  const state = createState<{
    isShown: boolean;
    /** The next press on the canvas gives a comment its place. */
    isPlacing: boolean;
    pin: CommentPin | null;
    loaded: readonly DesignComment[];
    /** Grows when others have changed them. */
    refresh: number;
  }>({ isShown: false, isPlacing: false, pin: null, loaded: [], refresh: 0 });

  return {
    subscribe: state.subscribe,
    get: state.get,
    togglePlacing: () => state.set(({ isPlacing }) => ({ isPlacing: !isPlacing, isShown: true })),
    toggle: () => state.set(({ isShown }) => ({ isShown: !isShown })),
    show: () => state.set({ isShown: true }),
    clearPin: () => state.set({ pin: null }),
    onLoaded: (loaded: readonly DesignComment[]) => state.set({ loaded }),
    refresh: () => state.set(({ refresh }) => ({ refresh: refresh + 1 })),
    /** Answers whether a comment waited for this press. */
    place({ x, y }: Point, layerId: string | undefined): boolean {
      if (!state.get().isPlacing) return false;
      const label = (layerId && layerLabel(document.layers(), layerId)) || "this spot";
      const pin = { label, x: Math.round(x), y: Math.round(y), ...(layerId && { anchor: layerId }) };
      state.set({ pin, isPlacing: false, isShown: true });
      return true;
    },
  };
}

export type BoardComments = ReturnType<typeof createBoardComments>;

export const openThreads = (comments: readonly DesignComment[]): DesignComment[] =>
  comments.filter(({ parent_id, resolved }) => parent_id === null && !resolved);
