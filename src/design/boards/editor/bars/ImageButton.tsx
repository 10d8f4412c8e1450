/*
 * Lets the user choose one of their own images and adds it to the board as a new layer at the end
 * of the list. The images are fetched anew each time the dialog is opened. Size and position are
 * worked out by a function that knows nothing of the session, from the asset and the board's
 * measures alone.
 */
import { useState } from "react";
import { IconButton } from "../../../../app/controls/Button.tsx";
import { Modal } from "../../../../app/controls/Modal.tsx";
import { randomId } from "../../../../lib/design/layers/index.ts";
import type { BoardLayer, DesignAsset } from "../../../../lib/design/records.ts";
import { AssetGrid } from "../../../library/AssetGrid.tsx";
import { isImageAsset, listDesignAssets } from "../../../library/client.ts";
import { useBoardSession } from "../SessionContext.ts";

/** Puts a picture of the library onto the board. */
export function ImageButton() {
  const { attempt, document, selection, record } = useBoardSession();
  const [images, setImages] = useState<DesignAsset[] | null>(null);
  const open = () =>
    attempt(async () => {
      const assets = await listDesignAssets("mine");
      // An image without a file is left out because the layer refers to its picture by `file_id`.
      setImages(assets.filter((asset) => isImageAsset(asset) && asset.file_id && asset.status === "clean"));
    });
  const place = (asset: DesignAsset) => {
    const layer = placeImageAsset(asset, record.get());
    // The new layer is selected only if the document took the change; the dialog closes either
    // way.
    if (document.commit([...document.layers(), layer])) selection.set([layer.id]);
    setImages(null);
  };
  return (
    <>
      <IconButton icon="image" label="Image" onClick={open} />
      {images && (
        <Modal title="Add one of your images" name="Add an image" width={640} onClose={() => setImages(null)}>
          {images.length > 0 ? (
            <AssetGrid assets={images} onChoose={place} />
          ) : (
            <p className="suite-hint">No images yet — create some on the Images tab first.</p>
          )}
        </Modal>
      )}
    </>
  );
}

/** The most of the board that a new picture takes. */
const SHARE = 0.6;
/**
 * In characters; a longer prompt is cut, and an empty one leaves the layer without a name.
 */
const NAME_LENGTH = 40;

/** In the middle, in its own proportions; a picture whose size nobody knows is taken for a square. */
export function placeImageAsset(
  { file_id, prompt, size }: Pick<DesignAsset, "file_id" | "prompt" | "size">,
  board: { width: number; height: number },
): BoardLayer {
  // "1024x512" gives 1024 and 512. A missing size gives 0 and text that isn't a number gives NaN;
  // neither is above 0, so the square is used.
  const [width = 0, height = 0] = (size ?? "").split("x").map(Number);
  const [w, h] = width > 0 && height > 0 ? [width, height] : [1024, 1024];
  // The tighter side decides, and 1 as the upper limit keeps small pictures from being enlarged.
  // On a board of 1000 by 1000, a picture of 1024 by 512 is scaled by 600 / 1024, becomes 600 by
  // 300 and lies at 200, 350.
  const scale = Math.min(1, (SHARE * board.width) / w, (SHARE * board.height) / h);
  const name = (prompt ?? "").slice(0, NAME_LENGTH);
  return {
    id: randomId(),
    type: "image",
    ...(name && { name }),
    file_id,
    w: Math.round(w * scale),
    h: Math.round(h * scale),
    x: Math.round((board.width - w * scale) / 2),
    y: Math.round((board.height - h * scale) / 2),
  };
}
