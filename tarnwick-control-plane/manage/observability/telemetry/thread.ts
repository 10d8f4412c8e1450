import { parentPort, workerData } from "node:worker_threads";
import { messageOf } from "../../../../src/lib/messageOf.ts";
import { openTelemetryStore } from "./store.ts";
import type { Answer, Order } from "./telemetry.ts";

const CONSTRAINT = 19;

const store = openTelemetryStore(workerData as string | null);

parentPort?.on("message", ({ id, name, input }: Order) => {
  let answer: Answer;
  try {
    answer = { id, result: (store[name] as (...input: unknown[]) => unknown)(...input) };
  } catch (error) {
    const { code, errcode } = error as { code?: string; errcode?: number };
    // What can't be read or stored never can; a busy or full disk may pass.
    answer = { id, problem: messageOf(error), isBusy: code === "ERR_SQLITE_ERROR" && errcode !== CONSTRAINT };
  }
  parentPort?.postMessage(answer);
});
