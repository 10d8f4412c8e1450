import type { Readable } from "node:stream";
import type { CommandResult } from "../../src/lib/orchestratorApi.ts";
import { RequestError } from "../requestError.ts";
import type { Coding } from "./files.ts";
import type { ShellCommand } from "./shell.ts";

/** A reply is one text in memory. */
const MAX_OUTPUT_BYTES = 200 * 1024 * 1024;

function collect(stream: Readable, onTooMuch: () => void): () => Buffer {
  const chunks: Buffer[] = [];
  let size = 0;
  stream.on("data", (chunk: Buffer) => {
    size += chunk.length;
    if (size > MAX_OUTPUT_BYTES) onTooMuch();
    else chunks.push(chunk);
  });
  // Decoded as a whole: a character may be split between two chunks.
  return () => Buffer.concat(chunks);
}

/** Waits for a command's end, however long it takes, or until the caller is gone. */
export async function execCommand(
  command: ShellCommand,
  signal: AbortSignal,
  coding?: Coding,
): Promise<CommandResult> {
  let tooMuch = false;
  const stop = () => {
    tooMuch = true;
    command.end();
  };
  const stdout = collect(command.stdout, stop);
  const stderr = collect(command.stderr, stop);
  signal.addEventListener("abort", command.end, { once: true });
  if (signal.aborted) command.end();
  try {
    const code = await command.finished;
    if (tooMuch) throw new RequestError(413, "The command was stopped: it wrote more than 200 MB.");
    const printed = stdout();
    return {
      code,
      stdout: coding ? await coding.decode(printed) : printed.toString(),
      stderr: stderr().toString(),
    };
  } finally {
    signal.removeEventListener("abort", command.end);
  }
}

const DESTRUCTIVE_GIT = /\bgit\b[^\n;&|]*\s(reset\s+(\S+\s+)*--hard|clean|restore|checkout|rm|read-tree)\b/;

/** Commands for "the open folder" that were sent without one would otherwise clean out the user's home. */
export function needsNamedRoot(text: string): boolean {
  return DESTRUCTIVE_GIT.test(text);
}
