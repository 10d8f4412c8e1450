/*
 * Draws a numbered pin for each open comment thread that has a place on the board. Threads come
 * from the comments state and places from the current layers, so a pin tied to a layer moves with
 * it. Pins are scaled by the inverse of the zoom and keep their size on screen.
 */
import { useSelected } from "../../../../app/useSelected.ts";
import type { Layers } from "../../../../lib/design/layers/index.ts";
import { openThreads } from "../../../comments/commenting.ts";
import { useBoardSession } from "../SessionContext.ts";
import type { Point } from "../session/viewport.ts";

/** Numbered as in the list of comments, and last the spot of a comment that is being written. */
export function CommentPins() {
  const { document, comments, viewport } = useBoardSession();
  const { loaded, pin, isShown } = useSelected(comments, (state) => state);
  const layers = useSelected(document, ({ history }) => history.present);
  const zoom = useSelected(viewport, (view) => view.zoom);
  const pins = openThreads(loaded).map(({ id, ...comment }) => ({ id, place: placeOf(comment, layers) }));
  // A thread without a place stays in the array as a gap, so the numbers after it don't shift.
  if (pin && isShown) pins.push({ id: "next", place: placeOf(pin, layers) });
  return pins.map(
    ({ id, place }, index) =>
      place && (
        <g
          key={id}
          className={`board-pin ${id === "next" ? "is-next" : ""}`}
          transform={`translate(${place.x} ${place.y}) scale(${1 / zoom})`}
          onPointerDown={(event) => {
            // Otherwise the press would also reach the handlers of the elements around the pin.
            event.stopPropagation();
            comments.show();
          }}
        >
          <circle r={11} />
          <text dy="0.36em">{index + 1}</text>
        </g>
      ),
  );
}

interface Pinned {
  x?: number | null;
  y?: number | null;
  anchor?: string | null;
}

function placeOf({ x, y, anchor }: Pinned, layers: Layers): Point | undefined {
  // Own coordinates win over the anchor, and 0 counts as one.
  if (x != null && y != null) return { x, y };
  const layer = layers.find(({ id }) => id === anchor);
  // The top right corner of the unturned box: x 10, y 20, w 100 gives 110, 20. Undefined once the
  // layer is gone.
  return layer && { x: layer.x + layer.w, y: layer.y };
}
