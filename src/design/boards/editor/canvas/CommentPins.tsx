import { useSelected } from "../../../../app/useSelected.ts";
import type { ItemComment } from "../../../../lib/comments.ts";
import type { Layers } from "../../../../lib/design/layers/index.ts";
import { openThreads } from "../../../comments/commenting.ts";
import { useBoardSession } from "../SessionContext.ts";
import type { Point } from "../session/viewport.ts";

/** Numbered as in the list of comments. A press on one shows that list. */
export function CommentPins() {
  const { document, comments, viewport } = useBoardSession();
  const loaded = useSelected(comments, (state) => state.loaded);
  const layers = useSelected(document, ({ history }) => history.present);
  const zoom = useSelected(viewport, (view) => view.zoom);
  return openThreads(loaded).map((comment, index) => {
    const place = placeOf(comment, layers);
    return (
      place && (
        <g
          key={comment.id}
          className="board-pin"
          transform={`translate(${place.x} ${place.y}) scale(${1 / zoom})`}
          onPointerDown={(event) => {
            event.stopPropagation();
            comments.show();
          }}
        >
          <circle r={11} />
          <text dy="0.36em">{index + 1}</text>
        </g>
      )
    );
  });
}

function placeOf({ x, y, anchor }: ItemComment, layers: Layers): Point | undefined {
  if (x !== null && y !== null) return { x, y };
  const layer = layers.find(({ id }) => id === anchor);
  return layer && { x: layer.x + layer.w, y: layer.y };
}
