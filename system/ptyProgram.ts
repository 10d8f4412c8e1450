import { readSync } from "node:fs";
import type { ReadStream } from "node:tty";
import { type IPty, type IPtyForkOptions, spawn } from "@lydell/node-pty";

/** More than any system keeps for a terminal: what follows, a program has written that outlives the one started here. */
const MOST_LEFT = 64 * 1024;

/**
 * Starts a program on a pseudo-terminal whose `onExit` comes after all of its output, read late or not. By itself the
 * library closes the output 200 ms after the program's end, and what nobody has read by then is lost.
 */
export function startOnPty(program: string, args: string[], options: IPtyForkOptions): IPty {
  const pty = spawn(program, args, options);
  const { _socket: output, fd } = pty as unknown as { _socket: ReadStream; fd: number };
  const close = output.destroy.bind(output);
  output.destroy = (error) => {
    output.destroy = close;
    readLeft(fd, (data) => output.push(data));
    // Also hands over what a pause has kept.
    while (output.read() !== null);
    return close(error);
  };
  return pty;
}

function readLeft(fd: number, take: (data: Buffer) => void): void {
  const buffer = Buffer.alloc(MOST_LEFT);
  try {
    for (let size = 0; size < MOST_LEFT; ) {
      const count = readSync(fd, buffer);
      if (!count) return;
      take(buffer.subarray(0, count));
      size += count;
    }
  } catch {
    // Nothing is left, which a terminal tells by an error.
  }
}
