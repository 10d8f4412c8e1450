/*
 * Marks the selection on the canvas. The selection state holds only ids, so the layers are looked
 * up in the present document, and ids that are gone or hidden draw nothing.
 */
import { useSelected } from "../../../../app/useSelected.ts";
import { followedKeys } from "../../../../lib/design/layers/index.ts";
import { layerPlace } from "../../export/svg.ts";
import { useBoardSession } from "../SessionContext.ts";
import { outlineOf } from "./outline.ts";

const HANDLE_SIDE = 12;

/** Outlines of the selected layers, and the corner by which a single one is resized. */
export function SelectionMarks() {
  const { document, selection, viewport } = useBoardSession();
  const ids = useSelected(selection, (state) => state.ids);
  const layers = useSelected(document, ({ history }) => history.present);
  const zoom = useSelected(viewport, (view) => view.zoom);
  if (ids.length === 0) return null;
  const wanted = new Set(ids);
  const selected = layers.filter(({ id, hidden }) => !hidden && wanted.has(id));
  // The ids are counted, not the visible layers: of two selected layers with one hidden, the other
  // gets no handle.
  const [first] = ids.length === 1 ? selected : [];
  // A width that follows a component can't be resized here.
  const single = first && !first.locked && !followedKeys(layers, first).has("w") ? first : undefined;
  // In board units: at zoom 2 it is 6, which is 12 on screen.
  const side = HANDLE_SIDE / zoom;
  return (
    <>
      <path className="board-outline" d={selected.map(outlineOf).join("")} />
      {single && (
        <g transform={layerPlace(single).transform}>
          <rect
            className="board-handle"
            data-resizes={single.id}
            x={single.w - side / 2}
            y={single.h - side / 2}
            width={side}
            height={side}
          />
        </g>
      )}
    </>
  );
}
