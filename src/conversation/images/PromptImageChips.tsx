/*
 * Lists a prompt's images as small buttons and opens the pressed one in the lightbox. The chosen
 * image is the only state, with null for closed. The enlarged view uses the same `thumb` source as
 * the chip.
 */
import { useState } from "react";
import type { ImageThumbnail } from "../../services/images.ts";
import { ImageLightbox } from "./ImageLightbox.tsx";
import "./images.css";

/** The images that went with a prompt. */
export function PromptImageChips({ images }: { images?: readonly ImageThumbnail[] | null }) {
  const [shown, setShown] = useState<ImageThumbnail | null>(null);
  // Stands after the hook because hooks must run in the same order on every render. Null, a
  // missing list and an empty one all end here.
  if (!images?.length) return null;
  return (
    <div className="prompt-images">
      {images.map((image, index) => (
        <button
          // biome-ignore lint/suspicious/noArrayIndexKey: the list of a sent prompt never changes
          key={index}
          type="button"
          className="prompt-image"
          data-tip={`${image.name} — click to enlarge`}
          onClick={() => setShown(image)}
        >
          <img src={image.thumb} alt="" />
          <span className="prompt-image-name">{image.name}</span>
          {image.width && image.height ? (
            <span className="prompt-image-size">
              {image.width}×{image.height}
            </span>
          ) : null}
        </button>
      ))}
      {shown && <ImageLightbox src={shown.thumb} name={shown.name} onClose={() => setShown(null)} />}
    </div>
  );
}
