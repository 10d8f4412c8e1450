import { AssetMedia } from "../library/AssetMedia.tsx";
import { useFlowAsset } from "./assets.ts";

/** What a node shows or has made. Nothing while it isn't known, or isn't this user's to see. */
export function AssetThumb({ id }: { id: string }) {
  const asset = useFlowAsset(id);
  return asset && <AssetMedia asset={asset} className="flow-thumb" />;
}
