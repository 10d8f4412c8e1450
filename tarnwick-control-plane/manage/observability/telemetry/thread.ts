/*
 * Opens the telemetry store at the path in the worker data, null meaning in memory, and serves it.
 */
import { workerData } from "node:worker_threads";
import { serveThread } from "../../../shared/thread.ts";
import { openTelemetryStore } from "./store.ts";

serveThread(openTelemetryStore(workerData as string | null));
