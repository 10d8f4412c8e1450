/*
 * Shows what the studio has made, with a note while something is pending and a hint while there is
 * nothing at all. Each result offers the actions that suit it, such as comparing it with the
 * picture it came from or using it as the next input. Results and the pending count come from the
 * studio object, and reuse and download errors go back to it; only the choice of the compared
 * result is kept here.
 */
import { useState } from "react";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { Tag } from "../../app/controls/Tag.tsx";
import type { DesignAsset, StudioCatalog } from "../../lib/design/records.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { AssetMedia } from "../library/AssetMedia.tsx";
import { isImageAsset } from "../library/client.ts";
import { downloadAsset } from "../library/downloadAsset.ts";
import { BeforeAfterCompare } from "./BeforeAfterCompare.tsx";
import type { Studio } from "./useStudio.ts";
import "./studioResults.css";

/**
 * Keyed by the id of the chosen tool. Tools that aren't listed get the plain "Creating…", which is
 * why a lookup may give undefined.
 */
const WAITING: Record<string, string | undefined> = {
  video: "Rendering video — this can take a minute…",
  music: "Creating — this can take up to a minute…",
  model3d: "Creating — this can take up to a minute…",
};

/** What was made in this visit, the newest first. */
export function StudioResults({ catalog, studio }: { catalog: StudioCatalog; studio: Studio }) {
  const { results, pending, known, tool } = studio;
  // The id of the one result that is shown as a comparison. As there is only one, opening a second
  // closes the first.
  const [compared, setCompared] = useState<string | null>(null);
  // Without a video tool in the catalog, "Animate" would lead nowhere, so the button is left out.
  const canAnimate = catalog.tools.some(({ id }) => id === "video");
  // A failure ends up in the studio's error, which the form displays. Since it is caught here, the
  // click handler can drop the promise.
  const download = (asset: DesignAsset) =>
    downloadAsset(asset).catch((error: unknown) => studio.setError(messageOf(error)));
  return (
    <section className="studio-results" aria-label="Results">
      {pending > 0 && (
        <div className="asset-media is-waiting studio-pending" role="status">
          {WAITING[tool?.id ?? ""] ?? "Creating…"}
        </div>
      )}
      {results.map((asset) => {
        // Undefined for results that aren't images, have no parent, or whose parent isn't among
        // the known assets; then there is no compare button either.
        const parent = isImageAsset(asset) && asset.parent_id ? known.get(asset.parent_id) : undefined;
        // Testing the parent as well tells TypeScript that it is defined wherever this is true, so
        // it can be passed as `before`.
        const isCompared = parent !== undefined && compared === asset.id;
        return (
          <figure key={asset.id}>
            {isCompared ? <BeforeAfterCompare before={parent} after={asset} /> : <AssetMedia asset={asset} />}
            <figcaption>
              <Tag>{asset.tool || "generate"}</Tag>
              <span className="studio-model" data-tip={asset.prompt || undefined}>
                {asset.model}
              </span>
              {parent && (
                <button type="button" onClick={() => setCompared(isCompared ? null : asset.id)}>
                  {isCompared ? "Hide compare" : "Compare"}
                </button>
              )}
              {isImageAsset(asset) && (
                <button type="button" onClick={() => studio.goOnWith(asset)}>
                  Use as input
                </button>
              )}
              {isImageAsset(asset) && canAnimate && (
                <button type="button" onClick={() => studio.goOnWith(asset, "video")}>
                  Animate
                </button>
              )}
              {asset.file_id && (
                <button type="button" onClick={() => void download(asset)}>
                  Download
                </button>
              )}
            </figcaption>
          </figure>
        );
      })}
      {results.length === 0 && pending === 0 && (
        <EmptyState icon="sparkles" title="Your results appear here">
          Pick a tool on the left. Every result is saved to your library with the image it came from, so you
          can compare, keep editing or animate it.
        </EmptyState>
      )}
    </section>
  );
}
