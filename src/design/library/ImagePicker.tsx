/*
 * A dialog for choosing up to max images from the library or uploading new ones. Presses in the
 * grid and finished uploads feed the same chosen list, which the parent receives only when the
 * user confirms. An upload passes through four steps per file: send, wait for the scan, import as
 * an asset, reload the list.
 */
import { useRef, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Modal } from "../../app/controls/Modal.tsx";
import { useLatest } from "../../app/popup/dismiss.ts";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { SuiteTabs } from "../../app/suite/SuiteTabs.tsx";
import { useAction } from "../../app/useAction.ts";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import type { DesignAsset } from "../../lib/design/records.ts";
import { uploadFile, waitForFileScan } from "../../services/controlPlane/files.ts";
import { AssetGrid } from "./AssetGrid.tsx";
import { type AssetScope, importStudioFile, isImageAsset, listDesignAssets } from "./client.ts";

interface ImagePickerProps {
  /** The most that may be chosen. */
  max: number;
  /**
   * Gets the assets in the order in which they were chosen, and at least one, as the button is
   * disabled while there are none.
   */
  onPick(assets: DesignAsset[]): void;
  onClose(): void;
}

const SCAN_LOOK_MS = 500;

/** Pictures of the library, or new ones from this computer. */
export function ImagePicker({ max, onPick, onClose }: ImagePickerProps) {
  const [scope, setScope] = useState<AssetScope>("mine");
  // Kept when the tab changes, so it may hold images that the open list doesn't show; the number
  // on the button counts these too.
  const [chosen, setChosen] = useState<DesignAsset[]>([]);
  const assets = useCloudQuery(["design-assets", scope], () => listDesignAssets(scope));
  const upload = useAction();
  const fileInput = useRef<HTMLInputElement>(null);
  // Undefined until the list has loaded, which shows neither the grid nor the hint; an empty array
  // shows the hint.
  const images = assets.data?.filter(isImageAsset);

  // A second press takes an image out. Beyond max the oldest choice gives way: with max 2, adding
  // c to [a, b] leaves [b, c], and with max 1 a press simply swaps the image.
  const choose = (asset: DesignAsset) =>
    setChosen((before) =>
      before.some(({ id }) => id === asset.id)
        ? before.filter(({ id }) => id !== asset.id)
        : [...before, asset].slice(-max),
    );
  // addFiles outlives the render that started it and changes the scope itself; its own assets
  // could still be the query of the former tab.
  const latest = useLatest(assets);
  const addFiles = (files: File[]) =>
    upload.run(async () => {
      // There they appear.
      setScope("mine");
      // Files beyond max are left out: of five with max 3, the first three are uploaded. They go
      // one by one, and an error ends the loop but keeps the earlier files chosen.
      for (const file of files.slice(0, max)) {
        const { id } = await uploadFile(file, { module: "design" });
        const { status } = await waitForFileScan(id, { intervalMs: SCAN_LOOK_MS });
        // Thrown before the import, so a file with any other status never becomes an asset here.
        if (status !== "clean") throw new Error(`${file.name} didn't pass the safety check.`);
        const asset = await importStudioFile(id);
        // The filter comes first so that an asset already chosen moves to the end instead of
        // standing there twice; then the same limit applies as for a press.
        setChosen((before) => [...before.filter((other) => other.id !== asset.id), asset].slice(-max));
        // Inside the loop, so that each image appears as soon as it is ready rather than after the
        // last one.
        await latest.current.reload();
      }
    });

  return (
    <Modal
      title={max > 1 ? `Choose up to ${max} images` : "Choose an image"}
      name="Choose images"
      width={640}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button variant="primary" disabled={chosen.length === 0} onClick={() => onPick(chosen)}>
            {["Use", chosen.length || "", chosen.length === 1 ? "image" : "images"].filter(Boolean).join(" ")}
          </Button>
        </>
      }
    >
      <div className="suite-bar asset-picker-bar">
        <SuiteTabs
          label="Images of"
          tabs={[
            ["mine", "My images"],
            ["workspace", "Workspace"],
          ]}
          value={scope}
          onChange={setScope}
        />
        <Button icon="arrow-up" busy={upload.busy} onClick={() => fileInput.current?.click()}>
          {upload.busy ? "Uploading…" : "Upload"}
        </Button>
        <input
          ref={fileInput}
          type="file"
          aria-label="Images to upload"
          accept="image/png,image/jpeg,image/webp"
          multiple={max > 1}
          hidden
          onChange={({ target }) => {
            // Copied into an array first, because clearing the value below also empties the
            // input's file list.
            const files = [...(target.files ?? [])];
            // Without this, picking the same file again would fire no change event, for instance
            // after a failed upload.
            target.value = "";
            void addFiles(files);
          }}
        />
      </div>
      <SuiteError text={upload.error ?? assets.error} />
      {images && images.length > 0 && (
        <AssetGrid assets={images} chosen={chosen.map(({ id }) => id)} onChoose={choose} />
      )}
      {images?.length === 0 && <p className="suite-hint">No images yet — upload one or generate one.</p>}
    </Modal>
  );
}
