/** Archives that are the same to the last byte whenever the same files are packed, and made while somebody waits. */
import { spawn } from "node:child_process";
import { once } from "node:events";
import type { Writable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { promisify } from "node:util";
import { gzip } from "node:zlib";

const PIECE_BYTES = 8 * 1024 * 1024;
const PIECES_AT_ONCE = 4;

/** Several pieces are compressed at once. Behind each other they are one archive. */
async function* compress(content: AsyncIterable<Buffer>): AsyncGenerator<Buffer> {
  const pieces: Promise<Buffer>[] = [];
  let chunks: Buffer[] = [];
  let size = 0;
  const endPiece = () => {
    pieces.push(promisify(gzip)(Buffer.concat(chunks)));
    chunks = [];
    size = 0;
  };
  for await (const chunk of content) {
    // Pieces of one size give the same bytes however the pipe has cut them.
    for (let rest = chunk; rest.length > 0; ) {
      const part = rest.subarray(0, PIECE_BYTES - size);
      chunks.push(part);
      size += part.length;
      rest = rest.subarray(part.length);
      if (size === PIECE_BYTES) endPiece();
      if (pieces.length === PIECES_AT_ONCE) yield (await pieces.shift()) as Buffer;
    }
  }
  endPiece();
  for (const piece of pieces) yield await piece;
}

export interface ArchiveContent {
  /** What tar is told to pack. */
  args: readonly string[];
  /** One name a line. */
  names?: string;
  /** The time that all files get. */
  modified: Date;
}

export async function writeArchive(
  target: Writable,
  { args, names = "", modified }: ArchiveContent,
): Promise<void> {
  // Only GNU's tar can leave out who packs, and when.
  const alike =
    process.platform === "linux"
      ? [
          "--sort=name",
          "--owner=0",
          "--group=0",
          "--numeric-owner",
          "--mode=u=rwX,go=rX",
          `--mtime=@${Math.floor(modified.getTime() / 1000)}`,
        ]
      : [];
  const tar = spawn("tar", [...alike, "-cf", "-", ...args], { stdio: ["pipe", "pipe", "inherit"] });
  const ended = once(tar, "close");
  tar.stdin.end(names);
  await pipeline(tar.stdout, compress, target);
  const [code] = await ended;
  if (code !== 0) throw new Error(`tar has ended with ${code}.`);
}
