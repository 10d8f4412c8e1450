/*
 * Carries MCP messages to and from a child process over its stdin and stdout, while its stderr
 * goes to `onComplaint` as text. `start()` must come before `send()`, which throws once the child
 * has closed or `close()` has begun. Incoming bytes gather in one buffer until they make whole
 * lines, and each parsed message goes to `onmessage`. The child is ended as a process group, so
 * that what it started goes too.
 */
import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { once } from "node:events";
import { setTimeout as pause } from "node:timers/promises";
import { ReadBuffer, serializeMessage } from "@modelcontextprotocol/sdk/shared/stdio.js";
import type { Transport } from "@modelcontextprotocol/sdk/shared/transport.js";
import type { JSONRPCMessage } from "@modelcontextprotocol/sdk/types.js";
import { endGroup, guardGroup } from "../workspace/processGroups.ts";

/** How long a server may take to end by itself. */
const PATIENCE_MS = 2000;

interface Program {
  command: string;
  args: string[];
  env: NodeJS.ProcessEnv;
  cwd: string;
  onComplaint(text: string): void;
}

/**
 * A server that runs here. Most are started by another program, such as npx, which goes without them: so they end as
 * the group that they are.
 */
export class ProgramTransport implements Transport {
  onclose?: () => void;
  onerror?: (error: Error) => void;
  onmessage?: (message: JSONRPCMessage) => void;
  readonly #program: Program;
  readonly #received = new ReadBuffer();
  #child: ChildProcessWithoutNullStreams | null = null;

  constructor(program: Program) {
    this.#program = program;
  }

  start(): Promise<void> {
    const { command, args, env, cwd, onComplaint } = this.#program;
    // On POSIX, `detached` makes the child the leader of a new group, so its pid also names the
    // group for `guardGroup` and `endGroup`.
    const child = spawn(command, args, { env, cwd, detached: true });
    this.#child = child;
    if (child.pid) guardGroup(child.pid);
    child.stderr.on("data", (chunk: Buffer) => onComplaint(String(chunk)));
    child.stdout.on("data", (chunk: Buffer) => this.#read(chunk));
    for (const stream of [child.stdin, child.stdout, child.stderr])
      stream.on("error", (error) => this.onerror?.(error));
    // Comes only when the process has ended and its output streams are closed, so the last output
    // has been read by then.
    child.on("close", () => {
      if (child.pid) endGroup(child.pid);
      this.#child = null;
      this.onclose?.();
    });
    return new Promise((resolve, reject) => {
      child.on("spawn", resolve);
      child.on("error", reject);
    });
  }

  #read(chunk: Buffer): void {
    try {
      this.#received.append(chunk);
    } catch (error) {
      this.onerror?.(error as Error);
      void this.close();
      return;
    }
    // A chunk may hold several messages or part of one: with one and a half, the first is
    // delivered and the rest waits for the next chunk. A bad line has already left the buffer when
    // parsing throws, so the loop goes on after it.
    while (true) {
      try {
        const message = this.#received.readMessage();
        if (!message) return;
        this.onmessage?.(message);
      } catch (error) {
        // A line that is no message: some servers also write their log there.
        this.onerror?.(error as Error);
      }
    }
  }

  async send(message: JSONRPCMessage): Promise<void> {
    const input = this.#child?.stdin;
    if (!input) throw new Error("Not connected");
    // False means that the message is queued but the pipe is full.
    if (!input.write(serializeMessage(message))) await new Promise((resolve) => input.once("drain", resolve));
  }

  async close(): Promise<void> {
    const child = this.#child;
    // Cleared before the first wait, so a second `close()` returns at once.
    this.#child = null;
    if (!child?.pid) return;
    const ended = once(child, "close");
    // Used twice, so closing takes about four seconds at most: two after the input ends, two after
    // `endGroup`.
    const endedInTime = () => Promise.race([ended, pause(PATIENCE_MS, undefined, { ref: false })]);
    child.stdin.end();
    await endedInTime();
    endGroup(child.pid);
    await endedInTime();
  }
}
