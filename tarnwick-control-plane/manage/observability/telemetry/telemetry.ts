import path from "node:path";
import { Worker } from "node:worker_threads";
import type { TelemetryStore } from "./store.ts";

export interface Order {
  id: number;
  name: keyof TelemetryStore;
  input: unknown[];
}
export type Answer = { id: number; result: unknown } | { id: number; problem: string; isBusy: boolean };

export class TelemetryError extends Error {
  /** The same order may succeed later. */
  readonly isBusy: boolean;
  constructor(message: string, isBusy: boolean) {
    super(message);
    this.isBusy = isBusy;
  }
}

/**
 * Unpacking, storing and searching telemetry takes a processor of its own: in this thread, each delivery would make
 * every running chat stand still.
 */
export interface Telemetry {
  ask<Name extends keyof TelemetryStore>(
    name: Name,
    ...input: Parameters<TelemetryStore[Name]>
  ): Promise<ReturnType<TelemetryStore[Name]>>;
  /** How many orders wait. */
  waiting(): number;
  close(): Promise<void>;
}

/** The thread starts with the first order. `dataFolder` null: in memory. */
export function createTelemetry(dataFolder: string | null): Telemetry {
  const waiting = new Map<number, { done(result: unknown): void; fail(error: Error): void }>();
  let lastId = 0;
  let thread: Worker | undefined;

  const start = () => {
    const started = new Worker(new URL("./thread.ts", import.meta.url), {
      workerData: dataFolder && path.join(dataFolder, "telemetry.sqlite"),
    });
    started.unref();
    started.on("message", (answer: Answer) => {
      const order = waiting.get(answer.id);
      waiting.delete(answer.id);
      if ("problem" in answer) order?.fail(new TelemetryError(answer.problem, answer.isBusy));
      else order?.done(answer.result);
    });
    started.on("error", (error) => console.error("[control-plane] telemetry:", error));
    started.on("exit", () => {
      thread = undefined;
      for (const { fail } of waiting.values())
        fail(new TelemetryError("The telemetry store has ended.", true));
      waiting.clear();
    });
    return started;
  };

  return {
    ask: (name, ...input) =>
      new Promise((done, fail) => {
        thread ??= start();
        const id = ++lastId;
        waiting.set(id, { done: done as (result: unknown) => void, fail });
        thread.postMessage({ id, name, input } satisfies Order);
      }),
    waiting: () => waiting.size,
    async close() {
      await thread?.terminate();
    },
  };
}
