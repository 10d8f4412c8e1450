import { readSync, writeSync } from "node:fs";
import { Writable } from "node:stream";
import type { ReadStream } from "node:tty";
import { type IPty, type IPtyForkOptions, spawn } from "@lydell/node-pty";

/** More than any system keeps for a terminal: what follows, a program has written that outlives the one started here. */
const MOST_LEFT = 64 * 1024;
const FULL_MS = 5;

/**
 * Starts a program on a pseudo-terminal whose `onExit` comes after all of its output, read late or not. By itself the
 * library closes the output 200 ms after the program's end, and what nobody has read by then is lost. It also stops this
 * whole process until the program has read what is written to it; here that waits in a queue.
 */
export function startOnPty(program: string, args: string[], options: IPtyForkOptions): IPty {
  const pty = spawn(program, args, options);
  const { _socket: output, fd } = pty as unknown as { _socket: ReadStream; fd: number };
  const input = createInput(fd);
  pty.write = (data) => void input.write(data);
  const close = output.destroy.bind(output);
  output.destroy = (error) => {
    output.destroy = close;
    // The next file that is opened may get the same number.
    input.destroy();
    readLeft(fd, (data) => output.push(data));
    // Also hands over what a pause has kept.
    while (output.read() !== null);
    return close(error);
  };
  return pty;
}

/** A program may read late or never, and many read on only when their own output has been read. */
function createInput(fd: number): Writable {
  let next: NodeJS.Timeout | undefined;
  const send = (data: Buffer, done: () => void) => {
    const count = writeSome(fd, data);
    if (count === data.length) done();
    // Nothing tells when a terminal has room again.
    else next = setTimeout(send, FULL_MS, data.subarray(count), done);
  };
  return new Writable({
    write: (data, _encoding, done) => send(data, done),
    destroy(error, done) {
      clearTimeout(next);
      done(error);
    },
  });
}

/** Returns how much of it is done with. */
function writeSome(fd: number, data: Buffer): number {
  try {
    return writeSync(fd, data);
  } catch (error) {
    // Otherwise no program is left that could read it.
    return (error as NodeJS.ErrnoException).code === "EAGAIN" ? 0 : data.length;
  }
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
