/*
 * Shows one image and its name in a plain modal; it keeps no state, so the caller opens it by
 * rendering it and takes it away again in `onClose`.
 */
import { IconButton } from "../../app/controls/Button.tsx";
import { Modal } from "../../app/controls/Modal.tsx";
import "./images.css";

/** One image over the whole window. */
export function ImageLightbox({ src, name, onClose }: { src: string; name: string; onClose(): void }) {
  return (
    <Modal plain title={name} width="auto" className="image-lightbox" onClose={onClose}>
      <div className="image-lightbox-bar">
        <span>{name}</span>
        <IconButton icon="x" label="Close (Esc)" onClick={onClose} />
      </div>
      <img src={src} alt={name} />
    </Modal>
  );
}
