/** What a command has written, piece by piece, as far as it is kept. */
export interface TerminalChunk {
  text: string;
  stream: "stdout" | "stderr";
  /** Stands for output that was left out. */
  elided?: boolean;
}

const TERMINAL_CHUNK_CAP = 2000;
/** Where the output is cut once the list is full: its beginning and its newest part stay. */
const TERMINAL_TRIM_INDEX = 200;

const TRIM_MARKER: TerminalChunk = {
  text: "\n… earlier output trimmed …\n",
  stream: "stdout",
  elided: true,
};

/** Changes the list. */
export function appendTerminalChunk(chunks: TerminalChunk[], chunk: TerminalChunk): void {
  if (chunks.length >= TERMINAL_CHUNK_CAP) {
    if (!chunks[TERMINAL_TRIM_INDEX]?.elided) chunks[TERMINAL_TRIM_INDEX] = TRIM_MARKER;
    chunks.splice(TERMINAL_TRIM_INDEX + 1, 1);
  }
  chunks.push(chunk);
}
