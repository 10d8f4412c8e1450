import type { SVGProps } from "react";
import type { BoardLayer } from "../../../../lib/design/records.ts";
import { layerPlace } from "../../export/svg.ts";

interface LayerOutlineProps extends SVGProps<SVGRectElement> {
  layer: BoardLayer;
}

/** The layer's box, turned as the layer is. A line may go to the left or up from where it starts. */
export const LayerOutline = ({ layer, ...rest }: LayerOutlineProps) => (
  <rect
    {...rest}
    fill="none"
    transform={layerPlace(layer).transform}
    x={Math.min(0, layer.w)}
    y={Math.min(0, layer.h)}
    width={Math.max(1, Math.abs(layer.w))}
    height={Math.max(1, Math.abs(layer.h))}
  />
);
