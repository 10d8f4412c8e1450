/** Work that takes seconds of a processor gets a thread of its own: in this one, every running chat would stand still. */
import { parentPort, Worker } from "node:worker_threads";
import { messageOf } from "../../src/lib/messageOf.ts";

/** What a thread can be asked to do, by name. */
type Work<Name extends string> = Record<Name, (...input: never[]) => unknown>;

interface Order {
  id: number;
  name: string;
  input: unknown[];
}
type Answer = { id: number; result: unknown } | { id: number; problem: string; isBusy: boolean };

export class ThreadError extends Error {
  /** Whether the same order may succeed later. */
  readonly isBusy: boolean;
  constructor(message: string, isBusy: boolean) {
    super(message);
    this.isBusy = isBusy;
  }
}

export interface Thread<Does extends Work<keyof Does & string>> {
  ask<Name extends keyof Does>(name: Name, ...input: Parameters<Does[Name]>): Promise<ReturnType<Does[Name]>>;
  /** How many orders wait. */
  waiting(): number;
  close(): Promise<void>;
}

/** The thread starts with the first order. `script` calls `serveThread`, and gets `data` as its `workerData`. */
export function createThread<Does extends Work<keyof Does & string>>(
  title: string,
  script: URL,
  data: unknown,
): Thread<Does> {
  const waiting = new Map<number, { done(result: unknown): void; fail(error: Error): void }>();
  let lastId = 0;
  let thread: Worker | undefined;

  const start = () => {
    const started = new Worker(script, { workerData: data });
    started.unref();
    started.on("message", (answer: Answer) => {
      const order = waiting.get(answer.id);
      waiting.delete(answer.id);
      if ("problem" in answer) order?.fail(new ThreadError(answer.problem, answer.isBusy));
      else order?.done(answer.result);
    });
    started.on("error", (error) => console.error(`[control-plane] ${title}:`, error));
    started.on("exit", () => {
      thread = undefined;
      for (const { fail } of waiting.values()) fail(new ThreadError(`The ${title} thread has ended.`, true));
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
        thread.postMessage({ id, name: String(name), input } satisfies Order);
      }),
    waiting: () => waiting.size,
    async close() {
      await thread?.terminate();
    },
  };
}

const CONSTRAINT = 19;

/** In the thread itself. */
export function serveThread<Name extends string>(work: Work<Name>): void {
  parentPort?.on("message", ({ id, name, input }: Order) => {
    let answer: Answer;
    try {
      answer = { id, result: (work[name as Name] as (...input: unknown[]) => unknown)(...input) };
    } catch (error) {
      const { code, errcode } = error as { code?: string; errcode?: number };
      // What can't be read or stored never can; a busy or full disk may pass.
      const isBusy = code === "ERR_SQLITE_ERROR" && errcode !== CONSTRAINT;
      answer = { id, problem: messageOf(error), isBusy };
    }
    parentPort?.postMessage(answer);
  });
}
