/*
 * Shows one picture at a time, with zoom buttons. The file chooser, a drop on the stage, the
 * registered drop zone and a paste all end in `show`, which takes the first image among the files
 * and makes an object URL for it. That URL belongs to the `image` state and is released when the
 * state changes. The `shown` prop decides only whether pastes are listened for; the picture and
 * the zoom are kept while the panel is hidden but mounted.
 */
import { type DragEvent, useEffect, useRef, useState } from "react";
import { Button, IconButton } from "../../app/controls/Button.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { useLatest } from "../../app/popup/dismiss.ts";
import { registerDropZone } from "../../services/dragAndDrop/index.ts";
import { isImageFile } from "../../services/images.ts";
import { type ImageZoom, zoomBy } from "./imageZoom.ts";
import "./dockImageViewer.css";

/** Shows a picture of the user's: chosen, dropped or pasted. */
export function DockImageViewer({ shown }: { shown: boolean }) {
  const [image, setImage] = useState<{ name: string; url: string } | null>(null);
  // Either "fit" or a factor, where 1 stands for 100%.
  const [zoom, setZoom] = useState<ImageZoom>("fit");
  const [isOver, setOver] = useState(false);
  const chooser = useRef<HTMLInputElement>(null);
  const stage = useRef<HTMLDivElement>(null);
  // The cleanup sees the image it was made for, so the old URL is released when another takes its
  // place or the viewer goes away. Otherwise the browser would hold the file's data for as long as
  // the page lives.
  useEffect(() => () => URL.revokeObjectURL(image?.url ?? ""), [image]);

  const show = (files: Iterable<File>) => {
    // Files that aren't images are skipped. When none is left, the present picture stays and the
    // answer is false, which the paste handler relies on.
    const file = [...files].find(isImageFile);
    if (!file) return false;
    setImage({ name: file.name, url: URL.createObjectURL(file) });
    setZoom("fit");
    return true;
  };
  const take = (files: Iterable<File>) => {
    // A drop isn't followed by a "dragleave", so the highlight has to be taken away here.
    setOver(false);
    return show(files);
  };
  // The paste listener and the drop zone call through this, so they needn't be registered again at
  // each render.
  const latest = useLatest(take);
  useEffect(() => {
    // A hidden viewer must not catch pastes that are meant for the rest of the window.
    if (!shown) return;
    const onPaste = (event: ClipboardEvent) => {
      // A composer takes the images that are pasted into it.
      if (event.defaultPrevented || (event.target as Element).closest?.("textarea, [contenteditable]"))
        return;
      // Only a paste that held an image is used up; any other goes on as usual.
      if (latest.current(event.clipboardData?.files ?? [])) event.preventDefault();
    };
    window.addEventListener("paste", onPaste);
    return () => window.removeEventListener("paste", onPaste);
  }, [shown, latest]);

  // The file input itself is hidden; both buttons open its dialog through this click.
  const choose = () => chooser.current?.click();
  const onDrop = (event: DragEvent) => {
    // Without this the browser may open the dropped file in place of the application.
    event.preventDefault();
    take(event.dataTransfer.files);
  };
  // In the desktop application a drop goes to a zone, or to the window as a whole.
  useEffect(
    () =>
      stage.current
        ? registerDropZone(stage.current, (_paths, files) => latest.current(files ?? []))
        : undefined,
    [latest],
  );
  // A factor of 1.5 becomes a width of "150%", with the limits lifted so the picture can outgrow
  // the stage. For "fit" no inline style is set, and the style sheet decides.
  const scale = zoom === "fit" ? undefined : { width: `${zoom * 100}%`, maxWidth: "none", maxHeight: "none" };
  return (
    <section className="image-viewer" aria-label="Image">
      <div className="image-viewer-bar">
        <Button variant="quiet" data-tip="Open an image" onClick={choose}>
          Open
        </Button>
        <span className="image-viewer-name" data-tip={image?.name}>
          {image?.name ?? "No image"}
        </span>
        <IconButton
          icon="minus"
          label="Zoom out"
          disabled={!image}
          onClick={() => setZoom(zoomBy(zoom, -1))}
        />
        <Button
          variant="quiet"
          className={zoom === "fit" ? "is-on" : ""}
          data-tip="Fit to panel"
          disabled={!image}
          onClick={() => setZoom("fit")}
        >
          Fit
        </Button>
        <Button variant="quiet" data-tip="Actual size (100%)" disabled={!image} onClick={() => setZoom(1)}>
          {zoom === "fit" ? "100%" : `${Math.round(zoom * 100)}%`}
        </Button>
        <IconButton icon="plus" label="Zoom in" disabled={!image} onClick={() => setZoom(zoomBy(zoom, 1))} />
      </div>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the buttons do the same for the keyboard */}
      <div
        ref={stage}
        className={`image-viewer-stage ${isOver ? "is-over" : ""} ${zoom === "fit" ? "is-fit" : ""}`}
        onDragOver={(event) => {
          // Browsers allow a drop only where "dragover" is cancelled; without this `onDrop` would
          // not run.
          event.preventDefault();
          setOver(true);
        }}
        onDragLeave={() => setOver(false)}
        onDrop={onDrop}
      >
        {image ? (
          <img src={image.url} alt={image.name} style={scale} />
        ) : (
          <EmptyState icon="image" title="Open, drop, or paste an image to view it here.">
            <Button onClick={choose}>Open Image</Button>
          </EmptyState>
        )}
      </div>
      <input
        ref={chooser}
        type="file"
        accept="image/*"
        hidden
        onChange={(event) => {
          show(event.target.files ?? []);
          // Emptied so that choosing the same file again still fires a change. It comes after
          // `show`, which has picked its file by then.
          event.target.value = "";
        }}
      />
    </section>
  );
}
