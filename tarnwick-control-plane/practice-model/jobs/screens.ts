/** Size of a PNG, JPEG or GIF, read from its first bytes. */
function imageSize(bytes: Buffer): string | null {
  // The header keeps width and height as big-endian numbers at bytes 16 and 20.
  if (bytes.subarray(1, 4).toString() === "PNG") return `${bytes.readUInt32BE(16)}×${bytes.readUInt32BE(20)}`;
  // GIF stores both numbers little-endian, unlike the other two formats.
  if (bytes.subarray(0, 3).toString() === "GIF") return `${bytes.readUInt16LE(6)}×${bytes.readUInt16LE(8)}`;
  // Walks the JPEG segments. A segment's length counts its own two bytes but not the two of the
  // marker: a length of 16 at byte 2 leads to byte 20. The bound keeps the reads below inside the
  // buffer.
  for (let at = 2; bytes[0] === 0xff && at + 9 < bytes.length; at += 2 + bytes.readUInt16BE(at + 2)) {
    const marker = bytes[at + 1] ?? 0;
    // Markers C0 to CF start a frame, except these three, which have other uses and hold no size.
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    // Height comes before width here.
    if (isFrame) return `${bytes.readUInt16BE(at + 7)}×${bytes.readUInt16BE(at + 5)}`;
  }
  return null;
}

export function describeImages(images: readonly { url: string }[]): string {
  const lines = images.map(({ url }, index) => {
    // An address that isn't base64 data leaves no bytes, so it is reported as "image" with 0 KB
    // and no size.
    const [, type = "image", data = ""] = /^data:([^;]+);base64,(.*)$/s.exec(url) ?? [];
    const bytes = Buffer.from(data, "base64");
    const size = imageSize(bytes);
    return `Image ${index + 1}: ${type}${size ? `, ${size} pixels` : ""}, ${Math.ceil(bytes.length / 1024)} KB.`;
  });
  return `${lines.join("\n")}\nThe practice model can't see what an image shows. Connect a model that reads images for that.`;
}

/**
 * The first match wins: web addresses must stand before apps, since the second pattern would take
 * them as well.
 */
const ACTIONS: [RegExp, (match: string[]) => object][] = [
  [/^open (https?:\/\/\S+)/i, ([, url]) => ({ action: "open_url", url })],
  [/^open (.+)/i, ([, name]) => ({ action: "open_app", name })],
  [
    /^(double[- ]|right[- ])?click (?:at )?(\d+)\s*,\s*(\d+)/i,
    ([, kind = "", x, y]) => ({
      action: `${kind.toLowerCase().replace(/[- ]/, "_")}click`,
      x: Number(x),
      y: Number(y),
    }),
  ],
  [
    /^scroll (up|down)/i,
    ([, way]) => ({ action: "scroll", x: 200, y: 200, dy: way?.toLowerCase() === "up" ? -600 : 600 }),
  ],
  [/^type (.+)/i, ([, text = ""]) => ({ action: "type", text: text.replace(/^["“](.*)["”]$/, "$1") })],
  [/^press (\S+)/i, ([, keys]) => ({ action: "key", keys })],
  [/^wait (\d+)/i, ([, seconds]) => ({ action: "wait", seconds: Number(seconds) })],
  [/^ask (.+)/i, ([, question]) => ({ action: "ask", question })],
];

/** One action of a task such as "open Mail then press cmd+n", by how many were done before. */
export function nextScreenAction(task: string, done: number): string {
  const steps = task
    .replace(/^Task:\s*/, "")
    .split(/,?\s+(?:and )?then\s+|\n/)
    .map((step) => step.trim());
  // Nothing is remembered between calls, so the caller must pass the same task with a growing
  // count. For "open Mail then press cmd+n", 0 opens Mail, 1 presses the keys and 2 reports that
  // it is done.
  const step = steps[done];
  if (step === undefined)
    return JSON.stringify({ action: "done", summary: "Followed the instructions, step by step." });
  for (const [pattern, build] of ACTIONS) {
    const match = pattern.exec(step);
    if (match) return JSON.stringify({ ...build(match), why: step, risk: "low" });
  }
  // A step that fits no pattern becomes a question, so it isn't skipped silently.
  const question = `I'm the practice model and can't do “${step}”. Try “open Mail then press cmd+n”.`;
  return JSON.stringify({ action: "ask", question, why: "Not understood", risk: "low" });
}
