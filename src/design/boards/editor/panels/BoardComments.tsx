import { useEffect } from "react";
import { useSelected } from "../../../../app/useSelected.ts";
import { layerLabel } from "../../../../lib/design/layers/index.ts";
import { CommentsPanel } from "../../../comments/CommentsPanel.tsx";
import { listComments } from "../../../comments/client.ts";
import { useBoardSession } from "../SessionContext.ts";

/** The comments beside the canvas, which shows where they belong. */
export function BoardComments() {
  const { id, comments, document, selection } = useBoardSession();
  const { isShown, pin, refresh } = useSelected(comments, (state) => state);
  const layers = useSelected(document, ({ history }) => history.present);
  // biome-ignore lint/correctness/useExhaustiveDependencies: others have changed them when "refresh" has
  useEffect(() => {
    // Their places on the board are seen without the list, too.
    if (!isShown) listComments("boards", id).then(comments.onLoaded, () => {});
  }, [isShown, refresh, id, comments]);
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
