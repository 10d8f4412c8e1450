/*
 * Gives the model an image file as base64 with its media type, beside a short text. The type is
 * chosen by the file's ending alone; its content isn't looked at.
 */
import { extname } from "node:path";
import { z } from "zod";
import { readBytes } from "../../workspace/files.ts";
import { defineTool, ToolError } from "../tool.ts";

const TYPES: Record<string, string> = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
};
const MAX_BYTES = 8 * 1024 * 1024;

export const viewImageTool = defineTool({
  name: "view_image",
  access: "read",
  description: "Shows you an image file (PNG, JPEG, GIF or WebP).",
  parameters: z.object({ path: z.string().describe("Path relative to the workspace folder") }),
  async run({ path }, { folders, ask }) {
    const { absolute, shown } = await folders.open(path, "read", ask);
    // Lower case lets ".PNG" through as well. Another ending gives undefined and is refused before
    // the file is read.
    const media_type = TYPES[extname(absolute).toLowerCase()];
    if (!media_type) throw new ToolError("Only PNG, JPEG, GIF and WebP files can be shown.");
    const bytes = await readBytes(absolute, shown);
    // Measures the file itself: 8,388,608 bytes still pass, and as base64 they become about 11.2
    // million characters.
    if (bytes.length > MAX_BYTES)
      throw new ToolError("The image is larger than 8 MB. Make a smaller copy first.");
    return { output: `Showing ${shown}.`, images: [{ media_type, data: bytes.toString("base64") }] };
  },
});
