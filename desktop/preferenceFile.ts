import { readFileSync } from "node:fs";
import { writeFileAtomic } from "../system/atomicFile.ts";
import { createSerial } from "../system/serial.ts";

/** One member of a small JSON file in the user-data folder; undefined when there is none. */
export function readPreference(file: string, member: string): unknown {
  try {
    const stored: unknown = JSON.parse(readFileSync(file, "utf8"));
    return (stored as Record<string, unknown> | null)?.[member];
  } catch {
    return undefined;
  }
}

const inOrder = createSerial();

/** Replaces the file. A preference that cannot be stored still holds for this run. */
export function writePreference(file: string, member: string, value: unknown): Promise<void> {
  return inOrder(file, () => writeFileAtomic(file, JSON.stringify({ [member]: value })).catch(() => {}));
}
