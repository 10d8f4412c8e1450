/**
 * Work on what came from outside, in a thread of its own: however it was made, it takes no more than its time, and
 * everybody else is served meanwhile.
 */
import { Worker } from "node:worker_threads";
import { createSerial } from "./serial.ts";

const AT_ONCE = 3;
const MAX_MEMORY_MB = 1024;

export interface WorkOrder {
  module: string;
  name: string;
  input: unknown;
}
export type WorkAnswer = { result: unknown } | { problem: string };

/**
 * `name` is the function that the module exports; what it takes and answers is plain data. The promise fails with the
 * function's own message, or with `tooMuch` when it needed more than its time or its memory.
 */
export function createLimitedWork<Input, Result>(
  module: URL,
  name: string,
  { limitMs, tooMuch }: { limitMs: number; tooMuch: string },
): (input: Input) => Promise<Result> {
  const serial = createSerial();
  let turn = 0;

  async function work(input: Input): Promise<Result> {
    const order: WorkOrder = { module: module.href, name, input };
    const thread = new Worker(new URL("./limitedWorkThread.ts", import.meta.url), {
      workerData: order,
      resourceLimits: { maxOldGenerationSizeMb: MAX_MEMORY_MB },
    });
    const { promise, resolve, reject } = Promise.withResolvers<WorkAnswer>();
    const timer = setTimeout(() => reject(new Error(tooMuch)), limitMs);
    thread.once("message", resolve);
    thread.once("error", (cause) => reject(new Error(tooMuch, { cause })));
    try {
      const answer = await promise;
      if ("problem" in answer) throw new Error(answer.problem);
      return answer.result as Result;
    } finally {
      clearTimeout(timer);
      await thread.terminate();
    }
  }
  return (input) => serial(String(turn++ % AT_ONCE), () => work(input));
}
