import type { TerminalCard, TerminalChunk } from "./types.ts";

const TERMINAL_CHUNK_CAP = 2000;
/** Where the output is cut once the card is full: its beginning and its newest part stay. */
const TERMINAL_TRIM_INDEX = 200;

const TRIM_MARKER: TerminalChunk = {
  text: "\n… earlier output trimmed …\n",
  stream: "stdout",
  elided: true,
};

/** Changes the card's list. */
export function appendTerminalChunk({ chunks }: Pick<TerminalCard, "chunks">, chunk: TerminalChunk): void {
  if (chunks.length >= TERMINAL_CHUNK_CAP) {
    if (!chunks[TERMINAL_TRIM_INDEX]?.elided) chunks[TERMINAL_TRIM_INDEX] = TRIM_MARKER;
    chunks.splice(TERMINAL_TRIM_INDEX + 1, 1);
  }
  chunks.push(chunk);
}
