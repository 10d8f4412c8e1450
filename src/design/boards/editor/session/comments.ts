import { layerLabel } from "../../../../lib/design/layers/index.ts";
import { createCommenting } from "../../../comments/commenting.ts";
import type { BoardDocument } from "./boardDocument.ts";
import type { Point } from "./viewport.ts";

/** Comments that can be given a spot on the board. */
export function createBoardComments(document: BoardDocument) {
  const commenting = createCommenting();
  return {
    ...commenting,
    /** Answers whether a comment waited for this press. */
    place({ x, y }: Point, layerId: string | undefined): boolean {
      if (!commenting.get().isPlacing) return false;
      const label = (layerId && layerLabel(document.layers(), layerId)) || "this spot";
      commenting.pinTo({ label, x: Math.round(x), y: Math.round(y), ...(layerId && { anchor: layerId }) });
      return true;
    },
  };
}
