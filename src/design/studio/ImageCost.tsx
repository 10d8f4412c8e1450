import type { StudioCatalog } from "../../lib/design/records.ts";
import { formatUsd } from "../../lib/format/money.ts";
import { requestSettings } from "../../services/buses.ts";
import "./imageCost.css";

/** Where new images come from and what they cost, as far as somebody has said so. */
export function ImageCost({ models }: { models: StudioCatalog["image_models"] }) {
  const [model] = models;
  if (model?.id === "practice-pictures")
    return (
      <p className="suite-hint">
        No image model is connected, so these are practice pictures.{" "}
        <button type="button" className="cost-link" onClick={() => requestSettings("models")}>
          Connect one
        </button>
      </p>
    );
  if (!model?.price) return null;
  return <p className="suite-hint">About {formatUsd(model.price)} per image, from your workspace's usage.</p>;
}
