import { useSelected } from "../../../../app/useSelected.ts";
import { layerLabel } from "../../../../lib/design/layers/index.ts";
import { CommentsPanel } from "../../../comments/CommentsPanel.tsx";
import { useBoardSession } from "../SessionContext.ts";

/** The comments beside the canvas, which shows where they belong. */
export function BoardComments() {
  const { id, comments, document, selection } = useBoardSession();
  const { isShown, pin, refresh } = useSelected(comments, (state) => state);
  const layers = useSelected(document, ({ history }) => history.present);
  if (!isShown) return null;
  return (
    <CommentsPanel
      kind="boards"
      id={id}
      pin={pin}
      onClearPin={comments.clearPin}
      refresh={refresh}
      labelFor={(anchor) => layerLabel(layers, anchor)}
      onFocus={({ anchor }) => {
        if (anchor && layerLabel(layers, anchor) !== undefined) selection.set([anchor]);
      }}
      onLoaded={comments.onLoaded}
    />
  );
}
