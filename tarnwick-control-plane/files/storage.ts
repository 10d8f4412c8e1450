import type { HonoRequest } from "hono";
import { cors } from "hono/cors";
import { PREVIEW_SIDES, type PreviewSize } from "../../src/lib/filePreviews.ts";
import type { App, Services } from "../group.ts";
import { failure } from "../shared/errors.ts";
import { fileReply, type Piece } from "../shared/fileReply.ts";
import { watchRight } from "../shared/watchRight.ts";
import type { FileStore } from "./fileStore.ts";
import type { StoredFile } from "./records.ts";

/**
 * Shown by the browser itself. Everything else is saved, so that no page of somebody else opens under this name. Of
 * several types with commas between them, browsers take the last.
 */
const SHOWN = /^(image\/(?!svg)|video\/|audio\/|application\/pdf$)[^,]*$/i;

/** No script ever; only what the browser's own viewers for pictures, recordings and PDF need. */
const POLICY = "sandbox; default-src 'none'; media-src 'self'; style-src 'unsafe-inline'";

/**
 * Where the bytes of files go in and out. A secret in the form or in the address stands for the sign-in, since
 * pages and players send none. Mounted before the limits and headers of everything else, which don't fit files.
 */
export function mountStorage(app: App, { files }: Pick<Services, "files">): void {
  app.use("/storage/*", cors({ origin: "*", maxAge: 600 }));

  app.post("/storage", async (c) => {
    await files.receive(c.req.raw);
    return c.body(null, 204);
  });

  app.get("/storage/:id", async (c) => {
    const id = c.req.param("id");
    const { preview = "", ...address } = c.req.query();
    const file = files.findSigned(id, address);
    if (file?.status !== "clean")
      throw failure(404, "This address has expired. Open the file again in Tarnwick.");
    if (isPreviewSize(preview)) {
      const picture = await files.preview(id, preview);
      return c.body(new Uint8Array(picture), 200, { ...headersOf(file), "content-type": "image/webp" });
    }
    return sendFile(c.req, files, file, () => files.isOpenTo(id, address.reader ?? ""));
  });
}

const headersOf = ({ contentType, name }: StoredFile) => ({
  "content-disposition": `${SHOWN.test(contentType) ? "inline" : "attachment"}; filename*=UTF-8''${encodeFileName(name)}`,
  "content-security-policy": POLICY,
  "x-content-type-options": "nosniff",
  "referrer-policy": "no-referrer",
  "cache-control": "private, max-age=86400, immutable",
});

/** Breaks off once `isAllowed` says no. */
export function sendFile(
  request: HonoRequest,
  files: FileStore,
  file: StoredFile,
  isAllowed: () => boolean,
  headers: Record<string, string> = {},
): Response {
  const open = (piece?: Piece) => {
    const content = files.open(file.id, piece);
    const length = piece ? piece.end - piece.start + 1 : file.sizeBytes;
    const end = () => {
      // Of what has gone out whole, only the connection would break off, with what is asked over it next.
      const isSent = content.bytesRead === length && content.readableLength === 0;
      if (!isSent) content.destroy(new Error("This file isn't shared any more."));
    };
    const right = watchRight(isAllowed, end);
    return content.once("close", right.stop);
  };
  return fileReply(request, file.sizeBytes, open, {
    ...headersOf(file),
    "content-type": file.contentType,
    ...headers,
  });
}

const isPreviewSize = (text: string): text is PreviewSize => Object.hasOwn(PREVIEW_SIDES, text);

const encodeFileName = (name: string) =>
  encodeURIComponent(name).replace(/['()*]/g, (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`);
