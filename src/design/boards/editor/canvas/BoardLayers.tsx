import { memo } from "react";
import { useSelected } from "../../../../app/useSelected.ts";
import type { BoardLayer } from "../../../../lib/design/records.ts";
import { PREVIEW_SIDES } from "../../../../lib/filePreviews.ts";
import { previewUrl } from "../../../../services/controlPlane/files.ts";
import { layerPlace, layerShapeToSvg } from "../../export/svg.ts";
import { useBoardSession } from "../SessionContext.ts";

export function BoardLayers() {
  const { document, pictures } = useBoardSession();
  const layers = useSelected(document, ({ history }) => history.present);
  const urls = useSelected(pictures, (state) => state.urls);
  return layers.map(
    (layer) =>
      !layer.hidden && <LayerShape key={layer.id} layer={layer} picture={urls[layer.file_id ?? ""] ?? ""} />,
  );
}

/** Layers that haven't changed are the same objects; of one that is moved only the place is written. */
const LayerShape = memo(({ layer, picture }: { layer: BoardLayer; picture: string }) => {
  const shape = layerShapeToSvg(layer, picture && pictureFor(layer, picture));
  return (
    <g
      data-layer={layer.id}
      {...layerPlace(layer)}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: made of numbers, checked colours and escaped texts
      dangerouslySetInnerHTML={{ __html: layer.type === "line" ? gripOf(layer) + shape : shape }}
    />
  );
});

/** The preview as long as it is sharp on a dense screen, too. Exports have the original. */
const pictureFor = ({ w, h }: BoardLayer, url: string): string =>
  Math.max(w, h) * 2 <= PREVIEW_SIDES.large ? previewUrl(url, "large") : url;

/** Thin lines can be grasped, too. */
const gripOf = ({ w, h }: BoardLayer) => `<path class="board-grip" d="M0 0L${Number(w)} ${Number(h)}"/>`;
