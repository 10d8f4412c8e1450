import type { PreviewSize } from "../../lib/filePreviews.ts";
import { AssetMedia } from "../library/AssetMedia.tsx";
import { useFlowAsset } from "./assets.ts";

/** What a node shows or has made. Nothing while it isn't known, or isn't this user's to see. */
export function AssetThumb({ id, size }: { id: string; size?: PreviewSize }) {
  const asset = useFlowAsset(id);
  return asset && <AssetMedia asset={asset} className="flow-thumb" size={size} />;
}
