import { memo } from "react";
import { useSelected } from "../../../../app/useSelected.ts";
import type { BoardLayer } from "../../../../lib/design/records.ts";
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
const LayerShape = memo(({ layer, picture }: { layer: BoardLayer; picture: string }) => (
  <g data-layer={layer.id} {...layerPlace(layer)}>
    {/* Thin lines can be grasped, too. */}
    {layer.type === "line" && <line className="board-grip" x2={layer.w} y2={layer.h} />}
    {/* biome-ignore lint/security/noDangerouslySetInnerHtml: made of numbers, checked colours and escaped texts */}
    <g dangerouslySetInnerHTML={{ __html: layerShapeToSvg(layer, picture) }} />
  </g>
));
