/*
 * Shows assets as a list of toggle buttons and adds more of them as its end is reached. Which ones
 * are chosen is up to the parent: a press only calls onChoose, and the pressed look follows from
 * the ids in chosen.
 */
import { useGrowingCount } from "../../app/useGrowingCount.ts";
import type { DesignAsset } from "../../lib/design/records.ts";
import { AssetMedia, MEDIA_AT_ONCE } from "./AssetMedia.tsx";
import "./assetGrid.css";

interface AssetGridProps {
  assets: readonly DesignAsset[];
  /** Ids of the chosen ones. */
  chosen?: readonly string[];
  onChoose(asset: DesignAsset): void;
}

/** Pictures to choose from, each a button. */
export function AssetGrid({ assets, chosen = [], onChoose }: AssetGridProps) {
  // With 500 assets and a count of 200, the first 200 are drawn and a "…" item carries the end
  // ref; once count reaches the length, that item goes.
  const [count, end] = useGrowingCount(assets.length, MEDIA_AT_ONCE);
  return (
    <ul className="asset-grid">
      {assets.slice(0, count).map((asset) => (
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
      {count < assets.length && <li ref={end}>…</li>}
    </ul>
  );
}
