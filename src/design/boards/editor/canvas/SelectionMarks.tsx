import { useSelected } from "../../../../app/useSelected.ts";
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
  const single = ids.length === 1 && !selected[0]?.locked ? selected[0] : undefined;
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
