/** Images that the user adds to a prompt: read, scaled down for the model, shown as thumbnails. */
import type { ChatContentPart } from "./controlPlane/chat.ts";

export interface ImageAttachment {
  id: string;
  name: string;
  mediaType: string;
  /** Base64 without a data-URL prefix. */
  data: string;
  dataUrl: string;
}
export interface ImageThumbnail {
  name: string;
  /** Data URL. */
  thumb: string;
  /** Size of the source in pixels; absent when no thumbnail could be made. */
  width?: number;
  height?: number;
}

const MAX_SIDE = 1568;
const THUMB_SIDE = 480;
const IMAGE_NAME = /\.(png|jpe?g|gif|webp|bmp|heic|heif)$/i;
let attachmentCount = 0;

export const isImageFile = (file: File): boolean =>
  file.type.startsWith("image/") || IMAGE_NAME.test(file.name);

export const imageFilesFromTransfer = (transfer: DataTransfer | null | undefined): File[] =>
  [...(transfer?.files ?? [])].filter(isImageFile);

/** Fails only when the file can't be read; an image that can't be decoded is kept as it is. */
export async function readImageAttachment(file: File): Promise<ImageAttachment> {
  const original = await readAsDataUrl(file);
  const dataUrl = await scaledForModel(original).catch(() => original);
  attachmentCount += 1;
  return {
    id: `img_${Date.now()}_${attachmentCount}`,
    name: file.name || "image",
    ...splitDataUrl(dataUrl),
    dataUrl,
  };
}

/** In full size for as long as the window is open: a message that didn't arrive is sent with them again. */
const originals = new WeakMap<ImageThumbnail, ImageAttachment>();

export async function makeThumbnail(attachment: ImageAttachment): Promise<ImageThumbnail> {
  const thumbnail = await scaledToThumbnail(attachment);
  originals.set(thumbnail, attachment);
  return thumbnail;
}

/** What a thumbnail was made of, or where that is gone, the thumbnail itself. */
export const attachmentOf = (thumbnail: ImageThumbnail): ImageAttachment =>
  originals.get(thumbnail) ?? {
    id: crypto.randomUUID(),
    name: thumbnail.name,
    ...splitDataUrl(thumbnail.thumb),
    dataUrl: thumbnail.thumb,
  };

async function scaledToThumbnail({ name, dataUrl }: ImageAttachment): Promise<ImageThumbnail> {
  try {
    const image = await decodeImage(dataUrl);
    const { naturalWidth: width, naturalHeight: height } = image;
    const scale = Math.min(1, THUMB_SIDE / (Math.max(width, height) || 1));
    return { name, thumb: drawScaled(image, scale).toDataURL("image/webp", 0.75), width, height };
  } catch {
    return { name, thumb: dataUrl };
  }
}

export const makeThumbnails = (attachments: ImageAttachment[]): Promise<ImageThumbnail[]> =>
  Promise.all(attachments.map(makeThumbnail));

export const imagePart = (image: ImageAttachment): ChatContentPart => ({
  type: "image",
  media_type: image.mediaType,
  data: image.data,
});

export function buildMessageContent(text: string, images: ImageAttachment[]): string | ChatContentPart[] {
  if (!images.length) return text;
  const textParts: ChatContentPart[] = text.trim() ? [{ type: "text", text }] : [];
  return [...textParts, ...images.map(imagePart)];
}

export function isImageAttachment(value: unknown): value is ImageAttachment {
  const image = value as Partial<ImageAttachment> | null;
  return [image?.id, image?.mediaType, image?.data, image?.dataUrl].every(
    (field) => typeof field === "string",
  );
}

export function splitDataUrl(dataUrl: string): { mediaType: string; data: string } {
  const [, mediaType, data] = /^data:([^;,]+);base64,(.*)$/s.exec(dataUrl) ?? [];
  return mediaType && data !== undefined ? { mediaType, data } : { mediaType: "image/png", data: "" };
}

export function readAsDataUrl(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error ?? new Error("read failed"));
    reader.readAsDataURL(file);
  });
}

async function scaledForModel(dataUrl: string): Promise<string> {
  const image = await decodeImage(dataUrl);
  const longerSide = Math.max(image.naturalWidth, image.naturalHeight);
  if (longerSide <= MAX_SIDE) return dataUrl;
  // JPEG has no transparency: without a ground, dark text on a clear one would turn black on black.
  return drawScaled(image, MAX_SIDE / longerSide, "#fff").toDataURL("image/jpeg", 0.85);
}

export async function decodeImage(dataUrl: string): Promise<HTMLImageElement> {
  const image = new Image();
  image.src = dataUrl;
  await image.decode();
  return image;
}

export function drawScaled(image: HTMLImageElement, scale: number, ground?: string): HTMLCanvasElement {
  const canvas = document.createElement("canvas");
  canvas.width = Math.max(1, Math.round(image.naturalWidth * scale));
  canvas.height = Math.max(1, Math.round(image.naturalHeight * scale));
  const context = canvas.getContext("2d");
  if (!context) throw new Error("no 2d context");
  if (ground) {
    context.fillStyle = ground;
    context.fillRect(0, 0, canvas.width, canvas.height);
  }
  context.drawImage(image, 0, 0, canvas.width, canvas.height);
  return canvas;
}
