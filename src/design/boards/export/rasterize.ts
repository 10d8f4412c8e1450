import { decodeImage } from "../../../services/images.ts";

const QUALITY = 0.92;

/** Draws an SVG that stands alone. A JPEG gets a white ground, for it has nothing transparent. */
export async function rasterizeSvg(
  svg: string,
  width: number,
  height: number,
  type: "image/png" | "image/jpeg",
): Promise<Blob> {
  const address = URL.createObjectURL(new Blob([svg], { type: "image/svg+xml" }));
  try {
    const image = await decodeImage(address);
    const canvas = document.createElement("canvas");
    canvas.width = width;
    canvas.height = height;
    const context = canvas.getContext("2d");
    if (context && type === "image/jpeg") {
      context.fillStyle = "#FFFFFF";
      context.fillRect(0, 0, width, height);
    }
    context?.drawImage(image, 0, 0, width, height);
    const picture = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, type, QUALITY));
    if (!picture) throw new Error("export failed");
    return picture;
  } finally {
    URL.revokeObjectURL(address);
  }
}
