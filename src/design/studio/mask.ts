/** "alpha": transparent where it was painted, else black. "white": white where it was painted, else black. */
export type MaskStyle = "alpha" | "white";

/** What was painted as a PNG in the same size, as a data URL. */
export function maskOf(painted: HTMLCanvasElement, style: MaskStyle): string {
  const { width, height } = painted;
  const mask = document.createElement("canvas");
  mask.width = width;
  mask.height = height;
  const context = mask.getContext("2d");
  const pixels = painted.getContext("2d")?.getImageData(0, 0, width, height);
  if (!context || !pixels) throw new Error("The painted area can't be read.");
  const { data } = pixels;
  for (let at = 0; at < data.length; at += 4) {
    const isPainted = (data[at + 3] ?? 0) > 0;
    const light = isPainted && style === "white" ? 255 : 0;
    data[at] = data[at + 1] = data[at + 2] = light;
    data[at + 3] = isPainted && style === "alpha" ? 0 : 255;
  }
  context.putImageData(pixels, 0, 0);
  return mask.toDataURL("image/png");
}
