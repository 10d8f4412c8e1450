/*
 * Shows the image chosen for a node and opens a picker to change it. The choice isn't kept here;
 * it goes to the parent as an asset id and returns in the node's data.
 */
import { useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import type { FlowNode } from "../../lib/design/records.ts";
import { ImagePicker } from "../library/ImagePicker.tsx";
import { AssetThumb } from "./AssetThumb.tsx";
import { rememberAssets } from "./assets.ts";

interface ImageFieldProps {
  node: FlowNode;
  /** Gets the id of the asset. */
  onPick(id: string | undefined): void;
}

/** The picture that a flow starts from. */
export function ImageField({ node, onPick }: ImageFieldProps) {
  const [isPicking, setIsPicking] = useState(false);
  const { label, asset_id } = node.data;
  return (
    <div className="field flow-image">
      <span className="field-label">{label || "Image"}</span>
      {asset_id && <AssetThumb id={asset_id} />}
      <Button onClick={() => setIsPicking(true)}>{asset_id ? "Change image" : "Choose image"}</Button>
      {isPicking && (
        <ImagePicker
          max={1}
          onPick={(assets) => {
            // Done before `onPick`, so that the thumbnail for the new id has its asset without a
            // lookup.
            rememberAssets(assets);
            // Undefined when the picker hands over an empty list.
            onPick(assets[0]?.id);
            setIsPicking(false);
          }}
          onClose={() => setIsPicking(false)}
        />
      )}
    </div>
  );
}
