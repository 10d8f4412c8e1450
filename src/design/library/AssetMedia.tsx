import { Icon } from "../../app/icons/Icon.tsx";
import type { DesignAsset } from "../../lib/design/records.ts";
import type { PreviewSize } from "../../lib/filePreviews.ts";
import { previewUrl } from "../../services/controlPlane/files.ts";
import { ModelViewer3D } from "./ModelViewer3D.tsx";
import { useAssetFile } from "./useAssetFile.ts";
import "./assetMedia.css";

/** For long lists: each asks where its file lies. */
export const MEDIA_AT_ONCE = 200;

interface AssetMediaProps {
  asset: Pick<DesignAsset, "kind" | "prompt" | "file_id" | "status">;
  className?: string;
  /** Of a picture. */
  size?: PreviewSize;
  /** Said until the file can be shown; a function is told how far the check is. */
  waitingText?: string | ((status: string) => string);
}

/** A picture, or a player for what is no picture. */
export function AssetMedia(props: AssetMediaProps) {
  const { asset, className = "", size = "card", waitingText = "Preparing…" } = props;
  const { url, status } = useAssetFile(asset);
  const classes = `asset-media ${className}`;
  if (!url)
    return (
      <div className={`${classes} is-waiting`} aria-busy="true">
        {typeof waitingText === "string" ? waitingText : waitingText(status)}
      </div>
    );
  switch (asset.kind) {
    case "audio":
      return (
        <div className={`${classes} is-audio`}>
          <Icon name="mic" size={28} />
          {/* biome-ignore lint/a11y/useMediaCaption: there is no text track; what is said stands beside it */}
          <audio src={url} controls preload="metadata" />
        </div>
      );
    case "model3d":
      return <ModelViewer3D url={url} className={classes} />;
    case "video":
      // biome-ignore lint/a11y/useMediaCaption: made without a word
      return <video className={classes} src={url} controls loop playsInline />;
    default:
      return (
        <img
          className={classes}
          src={previewUrl(url, size)}
          alt={asset.prompt}
          draggable={false}
          loading="lazy"
          decoding="async"
        />
      );
  }
}
