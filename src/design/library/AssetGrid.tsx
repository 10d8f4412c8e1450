import type { DesignAsset } from "../../lib/design/records.ts";
import { AssetMedia } from "./AssetMedia.tsx";
import "./assetGrid.css";

interface AssetGridProps {
  assets: readonly DesignAsset[];
  /** Ids of the chosen ones. */
  chosen?: readonly string[];
  onChoose(asset: DesignAsset): void;
}

/** Pictures to choose from, each a button. */
export const AssetGrid = ({ assets, chosen = [], onChoose }: AssetGridProps) => (
  <ul className="asset-grid">
    {assets.map((asset) => (
      <li key={asset.id}>
        <button
          type="button"
          aria-pressed={chosen.includes(asset.id)}
          aria-label={asset.prompt || "Picture without a description"}
          data-tip={asset.prompt || undefined}
          onClick={() => onChoose(asset)}
        >
          <AssetMedia asset={asset} />
        </button>
      </li>
    ))}
  </ul>
);
