/*
 * Draws one asset as a list item with its media, prompt, usage rights and buttons. Changes go
 * through act, which the parent hands in, so the card keeps no state and shows new values only
 * once it is given a new asset. An asset of the user's own can be relicensed, shared or deleted;
 * for another's, the rights are plain text and downloading is the one action left.
 */
import { Dropdown } from "../../app/controls/Dropdown.tsx";
import { type Choice, toOptions } from "../../app/controls/options.ts";
import { confirmAction } from "../../app/notices/notices.ts";
import type { DesignAsset } from "../../lib/design/records.ts";
import { AssetMedia } from "./AssetMedia.tsx";
import { deleteDesignAsset, setAssetLicense, setAssetVisibility } from "./client.ts";
import { downloadAsset } from "./downloadAsset.ts";

/**
 * Pairs of stored value and label. The dropdown offers them all, and the plain text looks its
 * label up here, so a license without a pair would leave that text empty.
 */
const ASSET_LICENSES: Choice[] = [
  ["internal", "Internal use"],
  ["commercial", "Commercial use"],
  ["editorial", "Editorial only"],
  ["restricted", "Ask before using"],
];

interface AssetCardProps {
  asset: DesignAsset;
  /** Makes a change and shows the list anew. */
  act(change: () => Promise<unknown>): Promise<void>;
}

export function AssetCard({ asset, act }: AssetCardProps) {
  // The defaults stand in for undefined only, not for null. An asset without is_own counts as the
  // user's own and gets the full set of controls.
  const { id, prompt, model, served_by, license = "internal", visibility, file_id, is_own = true } = asset;
  // Any visibility other than "private", a missing one included, gives the "Make private" button.
  const isPrivate = visibility === "private";
  return (
    <li>
      <AssetMedia
        asset={asset}
        waitingText={(status) => (status === "scanning" || status === "clean" ? "Checking…" : status)}
      />
      <p data-tip={model ? `${model} via ${served_by}` : undefined}>{prompt}</p>
      {is_own ? (
        <Dropdown
          label="Usage rights"
          title="How this image may be used"
          groups={toOptions(ASSET_LICENSES)}
          value={license}
          onChange={(next) => void act(() => setAssetLicense(id, next as DesignAsset["license"]))}
        />
      ) : (
        <span className="library-rights" data-tip="How this image may be used">
          {ASSET_LICENSES.find(([value]) => value === license)?.[1]}
        </span>
      )}
      <footer>
        {file_id && (
          <button type="button" onClick={() => void act(() => downloadAsset(asset))}>
            Download
          </button>
        )}
        {is_own && (
          <>
            <button
              type="button"
              onClick={() => void act(() => setAssetVisibility(id, isPrivate ? "workspace" : "private"))}
            >
              {isPrivate ? "Share" : "Make private"}
            </button>
            <button
              type="button"
              onClick={async () => {
                // The deletion is sent only after the user has confirmed; any other answer leaves
                // the asset and the list untouched.
                const question = { title: "Delete this image?", confirmLabel: "Delete", danger: true };
                if (await confirmAction(question)) await act(() => deleteDesignAsset(id));
              }}
            >
              Delete
            </button>
          </>
        )}
      </footer>
    </li>
  );
}
