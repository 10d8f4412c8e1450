import { memo } from "react";
import { useSelected } from "../../../../app/useSelected.ts";
import { layerPlace } from "../../export/svg.ts";
import { useBoardSession } from "../SessionContext.ts";
import { LayerOutline } from "./LayerOutline.tsx";

const HANDLE_SIDE = 12;
const LINE_WIDTH = 1.5;
const Outline = memo(LayerOutline);

/** Outlines of the selected layers, and the corner by which a single one is resized. */
export function SelectionMarks() {
  const { document, selection, viewport } = useBoardSession();
  const ids = useSelected(selection, (state) => state.ids);
  const layers = useSelected(document, ({ history }) => history.present);
  const zoom = useSelected(viewport, (view) => view.zoom);
  if (ids.length === 0) return null;
  const wanted = new Set(ids);
  const selected = layers.filter(({ id, hidden }) => !hidden && wanted.has(id));
  const single = ids.length === 1 && !selected[0]?.locked ? selected[0] : undefined;
  const side = HANDLE_SIDE / zoom;
  return (
    <>
      {/* The browser could keep the width by itself, but takes long for a hundred of them. */}
      <g className="board-outlines" strokeWidth={LINE_WIDTH / zoom}>
        {selected.map((layer) => (
          <Outline key={layer.id} layer={layer} />
        ))}
      </g>
      {single && (
        <g transform={layerPlace(single).transform}>
          <rect
            className="board-handle"
            data-resizes={single.id}
            aria-label="Resize"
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
