import { statSync } from "node:fs";
import path from "node:path";
import { createThread, type Thread } from "../../../shared/thread.ts";
import type { TelemetryStore } from "./store.ts";

/** Unpacks, stores and searches what the team's services send. */
export type Telemetry = Thread<TelemetryStore>;

const fileIn = (dataFolder: string) => path.join(dataFolder, "telemetry.sqlite");

/** `dataFolder` null: in memory. */
export const createTelemetry = (dataFolder: string | null): Telemetry =>
  createThread("telemetry", new URL("./thread.ts", import.meta.url), dataFolder && fileIn(dataFolder));

/** What it takes of the disk. */
export const telemetrySize = (dataFolder: string | null): number =>
  (dataFolder && statSync(fileIn(dataFolder), { throwIfNoEntry: false })?.size) || 0;
