/*
 * Runs the ordered function within the worker and posts one answer. Whether it throws at once or
 * rejects later, the failure becomes a `problem`.
 */
import { parentPort, workerData } from "node:worker_threads";
import type { WorkAnswer, WorkOrder } from "./limitedWork.ts";

const { module, name, input } = workerData as WorkOrder;
const { [name]: work } = (await import(module)) as Record<string, (input: unknown) => unknown>;
const answer: WorkAnswer = await Promise.resolve(input)
  .then(work)
  .then(
    (result) => ({ result }),
    (error: unknown) => ({ problem: error instanceof Error ? error.message : String(error) }),
  );
parentPort?.postMessage(answer);
