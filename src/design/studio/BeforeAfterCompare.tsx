/*
 * Stacks two pictures and shows the left part of one and the rest of the other, split where the
 * user puts the edge. A single percentage drives the clipping, the edge and the slider, so the
 * three can't disagree.
 */
import { useState } from "react";
import type { DesignAsset } from "../../lib/design/records.ts";
import { AssetMedia } from "../library/AssetMedia.tsx";
import "./compare.css";

/** Two pictures in one frame, with an edge between them that the user moves. */
export function BeforeAfterCompare({ before, after }: { before: DesignAsset; after: DesignAsset }) {
  // Percent of the width, counted from the left. At 30 the "before" layer is clipped by 70% from
  // the right, so its left 30% covers the other picture.
  const [share, setShare] = useState(50);
  return (
    <div className="compare">
      <AssetMedia asset={after} />
      <div className="compare-before" style={{ clipPath: `inset(0 ${100 - share}% 0 0)` }}>
        <AssetMedia asset={before} />
      </div>
      <i style={{ left: `${share}%` }} />
      <span>Before</span>
      <span>After</span>
      <input
        type="range"
        aria-label="Compare before and after"
        min={0}
        max={100}
        value={share}
        onChange={({ target }) => setShare(target.valueAsNumber)}
      />
    </div>
  );
}
