/*
 * Gathers images and file paths from paste, the file picker and drops. Picked files go straight to
 * `addImages`; pastes and drops pass through `take`, which reads the images and hands the
 * remaining paths to `addPaths`. A drop arrives either through the zone registered in the effect
 * or through `onDrop`, and both clear the same hover flag.
 */
import {
  type ClipboardEvent,
  type Dispatch,
  type DragEvent,
  type RefObject,
  type SetStateAction,
  useEffect,
  useState,
} from "react";
import { useLatest } from "../../../app/popup/dismiss.ts";
import { lastSegment } from "../../../lib/paths.ts";
import { getDesktopBridge } from "../../../services/desktopBridge.ts";
import { hasDraggedPaths, readDraggedPaths, registerDropZone } from "../../../services/dragAndDrop/index.ts";
import {
  type ImageAttachment,
  imageFilesFromTransfer,
  isImageFile,
  readImageAttachment,
} from "../../../services/images.ts";

export interface Attachments {
  images: ImageAttachment[];
  setImages: Dispatch<SetStateAction<ImageAttachment[]>>;
  /** Lets the user choose image files. */
  pickImages(): void;
  onPaste(event: ClipboardEvent): void;
  /** For the element that things are dropped on. */
  dropTarget: {
    "data-drop-hover": boolean | undefined;
    onDragOver(event: DragEvent): void;
    onDragLeave(event: DragEvent): void;
    onDrop(event: DragEvent): void;
  };
}

interface Options extends Pick<Attachments, "images" | "setImages"> {
  /** Each composer has its own use for the paths of other files. */
  addPaths(paths: string[]): void;
  report(problem: string): void;
}

/** Images and paths that the user pastes, picks or drops on the element. */
export function useAttachments(zone: RefObject<HTMLElement | null>, options: Options): Attachments {
  const { images, setImages, addPaths, report } = options;
  const [hovered, setHovered] = useState(false);

  const addImages = async (files: File[]) => {
    // One unreadable file must not discard the rest. The results keep the order of `files`, which
    // is what lets the failures be matched to names by index below.
    const results = await Promise.allSettled(files.map(readImageAttachment));
    const read = results.flatMap((result) => (result.status === "fulfilled" ? result.value : []));
    // Reading takes time, so the images are added to the list as it is then; those added or
    // removed meanwhile stay so.
    if (read.length > 0) setImages((present) => [...present, ...read]);
    const failed = files.filter((_, index) => results[index]?.status === "rejected");
    if (failed.length > 0) report(`Couldn't read ${failed.map(({ name }) => name).join(", ")}.`);
  };
  const take = (paths: string[], files: File[]) => {
    const imageFiles = files.filter(isImageFile);
    const imageNames = new Set(imageFiles.map(({ name }) => name));
    void addImages(imageFiles);
    // An image can come both as a file and as a path, and is taken once, as a file. With `x.png`
    // among the files, `/a/x.png` and `/a/notes.txt` leave only `/a/notes.txt`.
    const others = paths.filter((path) => !imageNames.has(lastSegment(path)));
    if (others.length > 0) addPaths(others);
  };
  // The zone is registered once for its element, while `take` is new at each render. Going through
  // the ref lets the lasting callback use the present `addPaths` and `report`.
  const latestTake = useLatest(take);
  useEffect(() => {
    if (!zone.current) return;
    return registerDropZone(zone.current, (paths, files = []) => {
      // The element itself hears no drop that its zone takes.
      setHovered(false);
      latestTake.current(paths, files);
    });
  }, [zone, latestTake]);

  return {
    images,
    setImages,
    pickImages: () => {
      const picker = Object.assign(document.createElement("input"), {
        type: "file",
        accept: "image/*",
        multiple: true,
      });
      picker.onchange = () => void addImages([...(picker.files ?? [])]);
      picker.click();
    },
    onPaste: (event) => {
      const files = [...event.clipboardData.files];
      // A paste without files, such as plain text, is left to the browser.
      if (files.length === 0) return;
      event.preventDefault();
      const bridge = getDesktopBridge();
      const others = files.filter((file) => !isImageFile(file));
      // Without a desktop bridge there are no paths. The empty ones are dropped here, and the
      // shorter list then leads to the report below.
      const paths = others.map((file) => bridge?.pathForFile(file) ?? "").filter(Boolean);
      take(paths, files);
      if (paths.length < others.length) report("Drop this file here instead of pasting it.");
    },
    dropTarget: {
      "data-drop-hover": hovered || undefined,
      onDragOver: (event) => {
        if (!hasDraggedPaths(event.dataTransfer)) return;
        // The browser allows a drop only where the drag event's default is prevented.
        event.preventDefault();
        event.dataTransfer.dropEffect = "copy";
        setHovered(true);
      },
      onDragLeave: ({ currentTarget, relatedTarget }) => {
        // Moving onto a child also fires a leave event. The highlight goes only when the pointer
        // has left the whole element.
        if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setHovered(false);
      },
      onDrop: (event) => {
        setHovered(false);
        if (!hasDraggedPaths(event.dataTransfer)) return;
        event.preventDefault();
        take(readDraggedPaths(event.dataTransfer), imageFilesFromTransfer(event.dataTransfer));
      },
    },
  };
}
