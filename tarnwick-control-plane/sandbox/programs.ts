/** The programs inside a sandbox, as the control plane starts and hears them through the keeper. */
import type { Socket } from "node:net";
import { type FromKeeper, lineReader, sendRecord, type ToKeeper } from "./keeperMessages.ts";

export interface RunOptions {
  cwd?: string;
  environment?: Record<string, string>;
  signal?: AbortSignal;
  onOutput?(text: string, stream: "stdout" | "stderr"): void;
  /** Handed the way to the program's standard input, which is closed without this. */
  onStart?(write: (text: string | null) => void): void;
}

export interface RunResult {
  code: number;
  /** Both streams as they came; only the last megabytes of much. */
  output: string;
  stdout: string;
}

interface Programs {
  /** Of the doors inside, once the keeper is ready. */
  ports: Promise<Record<string, number>>;
  run(
    program: string,
    args: readonly string[],
    options: RunOptions & Required<Pick<RunOptions, "cwd" | "environment">>,
  ): Promise<RunResult>;
  /** Ends them all; whoever waits for one is told why. */
  end(reason: string): void;
}

const ENDED_EARLY = "The run's machine ended unexpectedly. It may have had too little memory.";

/** Whatever arrives may come from a program that has got hold of the channel: it must harm only its own sandbox. */
export function connectPrograms(channel: Socket): Programs {
  const started = Promise.withResolvers<Record<string, number>>();
  /** By the program's number; told null when the sandbox has ended. */
  const listeners = new Map<number, (message: Exclude<FromKeeper, { ports: unknown }> | null) => void>();
  const read = lineReader((line) => {
    const message = JSON.parse(line) as FromKeeper;
    if ("ports" in message) started.resolve(message.ports);
    else listeners.get(message.id)?.(message);
  });
  channel.setEncoding("utf8").on("data", (text: string) => {
    try {
      read(text);
    } catch {
      channel.destroy();
    }
  });
  channel.on("error", () => {});
  channel.on("close", () => {
    for (const tell of [...listeners.values()]) tell(null);
  });
  const send = (message: ToKeeper) => sendRecord(channel, message);
  let count = 0;
  let whyEnded = ENDED_EARLY;

  return {
    ports: started.promise,
    run: (program, args, { cwd, environment, signal, onOutput, onStart }) =>
      new Promise((resolve, reject) => {
        signal?.throwIfAborted();
        if (channel.destroyed) throw new Error("The sandbox is closed.");
        count += 1;
        const id = count;
        const output = createTail();
        const stdout = createTail();
        const end = () => send({ id, end: true });
        const settle = () => {
          listeners.delete(id);
          signal?.removeEventListener("abort", end);
        };
        listeners.set(id, (message) => {
          if (message && "text" in message) {
            output.add(message.text);
            if (message.stream === "stdout") stdout.add(message.text);
            try {
              onOutput?.(message.text, message.stream);
            } catch (error) {
              end();
              settle();
              reject(error);
            }
            return;
          }
          settle();
          if (signal?.aborted) return reject(signal.reason);
          if (!message) return reject(new Error(whyEnded));
          const { code, reason = "" } = message;
          resolve({ code, output: output.text() + reason, stdout: stdout.text() });
        });
        signal?.addEventListener("abort", end, { once: true });
        send({ id, program, args, cwd, environment });
        if (onStart) onStart((text) => send({ id, input: text }));
        else send({ id, input: null });
      }),
    end(reason) {
      whyEnded = reason;
      channel.destroy();
    },
  };
}

const MOST_OUTPUT = 8 * 1024 * 1024;

/** The last part of what a program prints, however much that is. */
function createTail(): { add(text: string): void; text(): string } {
  let before = "";
  let now = "";
  return {
    add(text) {
      now += text;
      if (now.length < MOST_OUTPUT) return;
      before = now;
      now = "";
    },
    text: () => (before + now).slice(-MOST_OUTPUT),
  };
}
