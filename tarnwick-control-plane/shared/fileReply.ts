import { Readable } from "node:stream";
import type { HonoRequest } from "hono";

export interface Piece {
  start: number;
  /** The last byte itself. */
  end: number;
}

/** A file of any size, or the piece of it that a player asks for. */
export function fileReply(
  request: HonoRequest,
  size: number,
  open: (piece?: Piece) => Readable,
  headers: Record<string, string> = {},
): Response {
  const piece = askedPiece(request.header("range"), size);
  if (piece === "outside") {
    return new Response(null, { status: 416, headers: { "content-range": `bytes */${size}` } });
  }
  const length = piece ? piece.end - piece.start + 1 : size;
  const body = request.method === "HEAD" ? null : (Readable.toWeb(open(piece)) as ReadableStream);
  return new Response(body, {
    status: piece ? 206 : 200,
    headers: {
      ...headers,
      "accept-ranges": "bytes",
      "content-length": String(length),
      ...(piece && { "content-range": `bytes ${piece.start}-${piece.end}/${size}` }),
    },
  });
}

/** Several pieces at once may be answered with the whole file. */
function askedPiece(range: string | undefined, size: number): Piece | "outside" | undefined {
  const [, first = "", last = ""] = /^bytes=(\d*)-(\d*)$/.exec(range ?? "") ?? [];
  if (!first && !last) return undefined;
  // "-500" asks for the last 500 bytes.
  const start = first ? Number(first) : Math.max(0, size - Number(last));
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1;
  if (first && last && Number(last) < start) return undefined;
  return start > end ? "outside" : { start, end };
}
