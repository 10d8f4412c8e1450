/*
 * Shows each attached image as a thumbnail that can be enlarged or removed. The list belongs to
 * the caller and changes only through setImages; the component itself remembers just which image
 * is enlarged.
 */
import { useState } from "react";
import { Icon } from "../../app/icons/Icon.tsx";
import type { ImageAttachment } from "../../services/images.ts";
import { ImageLightbox } from "../images/ImageLightbox.tsx";
import type { Attachments } from "./input/useAttachments.ts";

/** The images that will go with the message. */
export function AttachedImages({ images, setImages }: Pick<Attachments, "images" | "setImages">) {
  // Must stay above the early return, because React needs the same hooks in the same order at each
  // render. It holds the image itself, so the enlarged view has both source and name; null closes
  // it.
  const [shown, setShown] = useState<ImageAttachment | null>(null);
  if (images.length === 0) return null;
  return (
    <div className="composer-images">
      {images.map((image) => (
        <span key={image.id} className="composer-image">
          <button type="button" aria-label={`Enlarge ${image.name}`} onClick={() => setShown(image)}>
            <img src={image.dataUrl} alt="" />
          </button>
          <button
            type="button"
            className="composer-remove"
            data-tip="Remove image"
            aria-label={`Remove image ${image.name}`}
            onClick={() => setImages(images.filter((other) => other !== image))}
          >
            <Icon name="x" size={11} />
          </button>
        </span>
      ))}
      {shown && <ImageLightbox src={shown.dataUrl} name={shown.name} onClose={() => setShown(null)} />}
    </div>
  );
}
