import path from "node:path";
import { createThread, type Thread } from "../../../shared/thread.ts";
import type { TelemetryStore } from "./store.ts";

/** Unpacks, stores and searches what the team's services send. */
export type Telemetry = Thread<TelemetryStore>;

/** `dataFolder` null: in memory. */
export const createTelemetry = (dataFolder: string | null): Telemetry =>
  createThread(
    "telemetry",
    new URL("./thread.ts", import.meta.url),
    dataFolder && path.join(dataFolder, "telemetry.sqlite"),
  );
